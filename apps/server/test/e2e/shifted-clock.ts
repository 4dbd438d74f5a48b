/** Preloaded into a started server, whose clock then runs on from `CLOCK_STARTS_AT`. The embedded engine's follows it. */
const RealDate = Date
const shift = RealDate.parse(String(process.env.CLOCK_STARTS_AT)) - RealDate.now()
const now = () => RealDate.now() + shift

globalThis.Date = new Proxy(RealDate, {
  construct: (target, args, newTarget) => Reflect.construct(target, args.length > 0 ? args : [now()], newTarget),
  get: (target, member) => (member === 'now' ? now : Reflect.get(target, member)),
})
