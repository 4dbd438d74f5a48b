/** The texts of the functions that read a page for its card. */
import { pageFunction } from '@assistant/browser-cu'
import { SITES } from '@assistant/domain/sites'

const CAPTURE = pageFunction(new URL('capture.page.js', import.meta.url))
const HOSTS = { xPictures: SITES.x.pictures, xhsCdn: SITES.xiaohongshu.cdn }

/** Takes the time of reading, and answers the page's metadata. */
export const WEB_CARD_CAPTURE = `(readAt) => (${CAPTURE})(readAt, ${JSON.stringify(HOSTS)})`

export const XHS_STATE_CAPTURE = pageFunction(new URL('xhs-state.page.js', import.meta.url))
