/*
 * Checks which file addresses the window's pages may play: the scheme, host and port must all fit.
 */
import { expect, test } from 'vitest'
import { directPostVideo } from './post-players.ts'

// ":443" passes because `URL` empties a scheme's default port. The bare "xhscdn.com" fails because
// the suffix compared starts with a dot.
test.each([
  ['https://sns-video.xhscdn.com/a.mp4', true],
  ['https://sns-video.xhscdn.com:8443/a.mp4', false],
  ['https://xhscdn.com/a.mp4', false],
  ['https://notxhscdn.com/a.mp4', false],
  ['https://video.twimg.com:443/a.mp4', true],
  ['http://video.twimg.com/a.mp4', false],
  ['https://video.twimg.com.example/a.mp4', false],
])('%s plays directly: %s', (url, direct) => {
  expect(directPostVideo(url)).toBe(direct)
})
