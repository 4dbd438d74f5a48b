/** The state that a Xiaohongshu page is served with, in pieces; none when it is missing or too long. */
export default function captureServedState() {
  const PREFIX = 'window.__INITIAL_STATE__='
  const PIECE = 100_000
  const state = [...document.scripts].find(({ text }) => text.startsWith(PREFIX))?.text.slice(PREFIX.length) ?? ''
  if (state.length > 4_000_000) return []
  return Array.from({ length: Math.ceil(state.length / PIECE) }, (_, n) => state.slice(n * PIECE, (n + 1) * PIECE))
}
