/**
 * `now` with its countdowns as they stood in `then`, `passedMs` earlier. A time is a countdown only if it has gone down
 * by no more than has passed: in a list of appointments, the times are all that tells the rows apart. Ages ("5 分钟前"),
 * clocks with seconds and players ("00:12 / 18:22") may also have gone up.
 *
 * Pages get it as text, so it uses no other name of this file.
 */
export function withEarlierTimes(now: string, then: string, passedMs: number): string {
  const clock = String.raw`\d{1,3}(\s*[:：]\s*\d\d){1,2}`
  const larger = String.raw`(\d{1,3}\s*(天|小?时|分钟?|[dhm])\s*){0,3}`
  const words = String.raw`${larger}\d{1,3}\s*(秒|分钟|s(ec\w*)?\b|min\w*)`
  // Elsewhere "3小时" is for how long something is rented, and "5分" a mark.
  const left = String.raw`(?<=剩余?(时间)?[\s:：]*)${larger}\d{1,3}\s*(小时|分)`
  const time = new RegExp(String.raw`(?<![\d.])(?=\d)(${clock}|${words}|${left})(\s*(前|ago))?`, 'g')
  const seconds = new Map(
    Object.entries({ 天: 86400, d: 86400, 小: 3600, 时: 3600, h: 3600, 分: 60, m: 60, 秒: 1, s: 1 }),
  )
  const secondsIn = (text: string) =>
    /[:：]/.test(text)
      ? text.split(/[:：]/).reduce((sum, part) => sum * 60 + Number.parseInt(part, 10), 0)
      : [...text.matchAll(/(\d+)\s*(\D)/g)].reduce(
          (sum, [, n, unit = '']) => sum + Number(n) * (seconds.get(unit) ?? 0),
          0,
        )

  // A page of comments holds hundreds, of few kinds.
  const earlier = [...new Set(then.match(time))]
  return now.replace(time, (shown, ...matched) => {
    const after = now.slice(Number(matched.at(-2)) + shown.length)
    const isPlaying = /^\s*\/\s*\d+:\d\d/.test(after)
    const mayRise = isPlaying || /前|ago|:\d\d:/.test(shown)
    const step = /小时$/.test(shown) ? 3600 : /(分钟?|min\w*)(\s*(前|ago))?$/.test(shown) ? 60 : 1
    const speed = isPlaying ? 3 : 1
    const most = Math.ceil((passedMs * speed) / 1000 / step) * step
    const movedFrom = (text: string) => {
      const fallen = secondsIn(text) - secondsIn(shown)
      return mayRise ? Math.abs(fallen) : fallen
    }
    const possible = earlier.filter((text) => movedFrom(text) >= 0 && movedFrom(text) <= most)
    return possible.toSorted((a, b) => movedFrom(a) - movedFrom(b))[0] ?? shown
  })
}
