import { createHash, randomUUID } from 'node:crypto'
import { serveOnLoopback } from './mcp-servers.ts'

/** A stand-in for the model gateway. It signs in whoever opens its page, and passes model requests on to `provider`. */
export async function gatewayStandIn(provider?: { url: string }) {
  let challenge: string | null = null
  const gateway = {
    ...(await serveOnLoopback(answer)),
    /** The last one that it gave out. */
    key: '',
    requests: [] as Request[],
    /** Answers in place of the gateway, when it answers. */
    intercept: undefined as (() => Response | undefined | Promise<unknown>) | undefined,
  }

  async function answer(request: Request): Promise<Response> {
    gateway.requests.push(request)
    const intercepted = await gateway.intercept?.()
    if (intercepted instanceof Response) return intercepted
    const { pathname, searchParams } = new URL(request.url)
    if (pathname === '/auth') {
      challenge = searchParams.get('code_challenge')
      return Response.redirect(`${searchParams.get('callback_url')}?code=granted`)
    }
    if (pathname === '/portal/api/v1/auth/keys') {
      const { code, code_verifier } = JSON.parse(await request.text())
      const proven = code === 'granted' && createHash('sha256').update(code_verifier).digest('base64url') === challenge
      if (!proven) return new Response(null, { status: 403 })
      gateway.key = `gateway-${randomUUID()}`
      return Response.json({ key: ` ${gateway.key} ` })
    }
    if (request.headers.get('authorization') !== `Bearer ${gateway.key}`) return new Response(null, { status: 401 })
    if (pathname === '/portal/api/v1/user/balance') return Response.json({ balance: { balance: 1_500_000 } })
    return fetch(pathname.replace('/gateway/v1', provider?.url ?? ''), { method: 'POST', body: await request.text() })
  }
  return gateway
}
