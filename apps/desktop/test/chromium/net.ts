/** Node's HTTP client, with the quirks of Electron's. */
import { EventEmitter } from 'node:events'
import http from 'node:http'
import https from 'node:https'
import type { Net, NetRequest } from '../../src/framework.ts'

export const net: Net = {
  async fetch(input, init) {
    const response = await fetch(input, init)
    // A new answer has no `url`, and Electron's has none to trust.
    return new Response(response.body, response)
  },
  request: ({ url = '', method }) => new ManualRequest(new URL(url), method),
}

/** Knows only `redirect: 'manual'`: a redirect that isn't followed ends the request with an error. */
class ManualRequest extends EventEmitter implements NetRequest {
  readonly #request: http.ClientRequest

  constructor(url: URL, method = 'GET') {
    super()
    this.#request = (url.protocol === 'https:' ? https : http).request(url, { method })
    this.#request.on('error', (error) => this.emit('error', error))
    this.#request.on('response', (response) => {
      const { statusCode = 0, headers, headersDistinct } = response
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        response.on('error', () => {}).resume()
        this.emit('redirect', statusCode, method, new URL(headers.location, url).href, headersDistinct)
        this.emit('error', new Error('Redirect was cancelled'))
      } else {
        this.emit('response', response)
      }
    })
  }

  setHeader = (name: string, value: string) => void this.#request.setHeader(name, value)
  write = (chunk: string | Buffer) => void this.#request.write(chunk)
  end = () => this.#request.end()
  abort = () => void this.#request.destroy()
}
