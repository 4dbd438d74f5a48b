// Runs in the page's own world. It builds the object that the bridge script exposes; window events carry the calls.

/** @param {{ encode(value: unknown): string, decode: typeof JSON.parse }} wire */
module.exports = ({ encode, decode }) => {
  /** @type {Map<number, PromiseWithResolvers<unknown>>} */
  const waiting = new Map()
  let calls = 0
  /** @type {{ value: unknown }[]} */
  const returned = []

  /** @type {(type: string, listener: (message: ReturnType<typeof decode>) => void) => void} */
  const on = (type, listener) =>
    addEventListener(type, (event) => event instanceof CustomEvent && listener(decode(event.detail)))

  /** @type {(member: string) => (...args: unknown[]) => unknown} */
  const caller =
    (member) =>
    (...args) => {
      const id = ++calls
      dispatchEvent(new CustomEvent('layer:call', { detail: encode({ id, member, args }) }))
      // Listeners run inside the dispatch, so a member that answers without a promise has done so by now.
      if (returned.length > 0) return returned.pop()?.value
      const answer = Promise.withResolvers()
      waiting.set(id, answer)
      return answer.promise
    }

  on('layer:expose', ({ name, members }) => {
    const entries = Array.from(members, (member) => [member, caller(member)])
    Object.assign(window, { [name]: Object.freeze(Object.fromEntries(entries)) })
  })
  on('layer:return', (result) => returned.push(result))
  on('layer:settle', ({ id, value, error }) => {
    if (error === undefined) waiting.get(id)?.resolve(value)
    else waiting.get(id)?.reject(new Error(error))
    waiting.delete(id)
  })
}
