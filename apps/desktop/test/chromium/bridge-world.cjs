// Runs in the isolated world, before the bridge script. It is what that script gets for `require('electron')`.

/**
 * @param {{ encode(value: unknown): string, decode: typeof JSON.parse }} wire
 * @param {(message: string) => void} toShell
 */
module.exports = ({ encode, decode }, toShell) => {
  /** @type {Map<number, PromiseWithResolvers<unknown>>} */
  const waiting = new Map()
  let requests = 0
  /** @type {Map<string, (event: object, ...args: unknown[]) => void>} */
  const listeners = new Map()

  /** @type {(type: string, message: object) => void} */
  const toPage = (type, message) => void dispatchEvent(new CustomEvent(type, { detail: encode(message) }))

  const ipcRenderer = {
    on: listeners.set.bind(listeners),
    /** @type {(channel: string, ...args: unknown[]) => void} */
    send: (channel, ...args) => toShell(encode({ channel, args })),
    /** @type {(channel: string, ...args: unknown[]) => Promise<unknown>} */
    invoke(channel, ...args) {
      const answer = Promise.withResolvers()
      waiting.set(++requests, answer)
      toShell(encode({ id: requests, channel, args }))
      return answer.promise
    },
  }

  /** @type {(name: string, api: Record<string, (...args: unknown[]) => unknown>) => void} */
  const exposeInMainWorld = (name, api) => {
    addEventListener('layer:call', (event) => {
      if (!(event instanceof CustomEvent)) return
      const { id, member, args } = decode(event.detail)
      const result = api[member]?.(...args)
      if (!(result instanceof Promise)) return toPage('layer:return', { value: result })
      result.then(
        (value) => toPage('layer:settle', { id, value }),
        (error) => toPage('layer:settle', { id, error: error.message }),
      )
    })
    toPage('layer:expose', { name, members: Object.keys(api) })
  }

  return {
    electron: { ipcRenderer, contextBridge: { exposeInMainWorld }, webUtils: { getPathForFile: () => '' } },
    /** @param {string} message */
    receive(message) {
      const { id, value, error, channel, args } = decode(message)
      if (channel) listeners.get(channel)?.({}, ...args)
      else if (error === undefined) waiting.get(id)?.resolve(value)
      else waiting.get(id)?.reject(new Error(error))
      waiting.delete(id)
    },
  }
}
