import { z } from 'zod'

/** Zero-width characters, bidirectional controls and tag characters: they hide or reorder what a user approves. */
const INVISIBLE = /[\u200B\u202A-\u202E\u2060-\u2064\u2066-\u2069\uFEFF\u{E0000}-\u{E007F}]/gu

/** A text without invisible formatting. Checks chained onto it see the cleaned text. */
export const cleanText = z.string().overwrite((text) => text.replace(INVISIBLE, ''))
