type Send = (path: string, init?: RequestInit) => Promise<Response>

interface BufferedResponse {
  body: ArrayBuffer
  init: { status: number; statusText: string; headers: Headers }
}

interface QmApiFetchOptions {
  /** A number that changes with the signed-in account. Its requests are never shared with those of another one. */
  scope: () => number
  now?: () => number
  cooldownMs?: number
}

const tokenPath = /^v1\/provider-tokens\/tokens\/[^/]+$/
const refreshSuffix = '/refresh'

/**
 * Statuses that mean that the provider has refused the refresh. Other failures come from the account service itself and
 * may pass sooner.
 */
const refusalStatuses = new Set([400, 401, 403, 404, 409, 410, 422])

const copyOf = ({ body, init }: BufferedResponse) => new Response(body.byteLength > 0 ? body.slice(0) : null, init)

/** Sends requests to the token service. Equal ones share one request, and a refused refresh isn't repeated at once. */
export function createQmApiFetch(send: Send, { scope, now = Date.now, cooldownMs = 60_000 }: QmApiFetchOptions) {
  const refusals = new Map<string, { at: number; refresh: BufferedResponse; read?: BufferedResponse }>()
  const inFlight = new Map<string, Promise<BufferedResponse>>()

  function findRefusal(path: string) {
    const refusal = refusals.get(path)
    if (refusal && now() - refusal.at >= cooldownMs) refusals.delete(path)
    return refusals.get(path)
  }

  async function share(key: string, request: () => Promise<Response>, note: (answer: BufferedResponse) => void) {
    const run = async () => {
      const response = await request()
      const { status, statusText, headers } = response
      const answer = { body: await response.arrayBuffer(), init: { status, statusText, headers } }
      note(answer)
      return answer
    }
    return copyOf(await inFlight.getOrInsertComputed(key, () => run().finally(() => inFlight.delete(key))))
  }

  const fetchQmApi: Send = async (givenPath, init) => {
    const path = givenPath.replace(/^\/+|\/+$/g, '')
    const method = init?.method?.toUpperCase() ?? 'GET'
    const request = () => send(givenPath, init)
    if (method === 'GET' && !init?.body && tokenPath.test(path)) {
      const stored = findRefusal(path)?.read
      if (stored) return copyOf(stored)
      return share(`${scope()} ${method} ${path}`, request, (answer) => {
        const refusal = findRefusal(path)
        if (refusal && answer.init.status < 500 && answer.init.status !== 429) refusal.read = answer
      })
    }
    const token = path.slice(0, -refreshSuffix.length)
    if (method !== 'POST' || !path.endsWith(refreshSuffix) || !tokenPath.test(token)) return request()
    const refusal = findRefusal(token)
    if (refusal) return copyOf(refusal.refresh)
    return share(`${scope()} ${method} ${path}`, request, (refresh) => {
      if (refusalStatuses.has(refresh.init.status)) refusals.set(token, { at: now(), refresh })
      else refusals.delete(token)
    })
  }

  return { fetchQmApi, forgetRefusals: () => refusals.clear() }
}
