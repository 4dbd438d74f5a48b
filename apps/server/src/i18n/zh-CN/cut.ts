/** At most the first `limit` characters. Counts whole characters, so a title never ends in half an emoji. */
export const cut = (text: string, limit: number) => [...text].slice(0, limit).join('')
