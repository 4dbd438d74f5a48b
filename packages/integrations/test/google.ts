import { GoogleClient } from '../src/google.ts'

interface SeenRequest extends RequestInit {
  url: URL
}

/** A client whose requests `answer` takes. What it yields goes out as JSON, unless it is a response. */
export function clientOver(answer: (request: SeenRequest) => unknown) {
  const requests: SeenRequest[] = []
  const client = new GoogleClient({
    getAccessToken: async () => 'token',
    pausesMs: [0, 0],
    async fetch(url, init) {
      const request = { ...init, url: new URL(String(url)) }
      requests.push(request)
      const answered = answer(request)
      return answered instanceof Response ? answered : Response.json(answered)
    },
  })
  return { client, requests, writes: () => requests.filter(({ method }) => method !== 'GET') }
}

export const headerList = (headers: Record<string, string>) =>
  Object.entries(headers).map(([name, value]) => ({ name, value }))
