import { PRODUCT_SITE } from '@assistant/domain/sites'

/** The User-Agent with which the server fetches other sites' pages and media for the user. */
export const LINK_PREVIEW_AGENT = `OrvanelBot/1.0 (link preview; +${PRODUCT_SITE})`
