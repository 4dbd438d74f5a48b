/** Loaded into a started server with `--import`: what it sends to Google's hosts goes to `GOOGLE_STAND_IN` instead. */
const realFetch = globalThis.fetch

globalThis.fetch = (input, init) =>
  typeof input === 'string' && new URL(input).hostname.endsWith('.googleapis.com')
    ? realFetch(input.replace('https:/', String(process.env.GOOGLE_STAND_IN)), init)
    : realFetch(input, init)
