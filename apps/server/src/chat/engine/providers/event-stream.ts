const MAX_LENGTH = 1000

/**
 * `send` for a call that asks for a stream of events. Some providers answer it with status 200 and an error as JSON, and
 * a proxy with a page of its own. Both would read as an empty stream, so the body fails with its own first words.
 */
export function sendForEvents(send: typeof fetch): typeof fetch {
  return async (...request) => {
    const response = await send(...request)
    if (!response.ok || !response.body) return response
    const { status, statusText, headers } = response
    return new Response(response.body.pipeThrough(onlyEvents()), { status, statusText, headers })
  }
}

function onlyEvents(): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder()
  let isStream = false
  let beginning = ''
  const fail = () => new Error(beginning.trim())
  return new TransformStream({
    transform(chunk, stream) {
      if (!isStream) beginning += decoder.decode(chunk, { stream: true })
      // No line of an event stream begins like this.
      isStream ||= /^\s*[^\s{[<]/.test(beginning)
      if (isStream) stream.enqueue(chunk)
      else if (beginning.trim().length >= MAX_LENGTH) stream.error(fail())
    },
    flush(stream) {
      if (!isStream && beginning.trim()) stream.error(fail())
    },
  })
}
