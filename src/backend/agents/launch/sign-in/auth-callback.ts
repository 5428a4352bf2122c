import { stripVTControlCharacters } from 'node:util'
import type { CallbackDelivery } from '#common/agents/sign-in.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

const maxHops = 5
const defaultTimeoutMs = 15_000

const isOnThisComputer = ({ protocol, hostname }: URL) =>
  /^https?:$/.test(protocol) && ['localhost', '127.0.0.1', '[::1]'].includes(hostname)

/**
 * Passes on the address at which a sign-in has ended in a browser on another computer, which cannot reach the sign-in
 * program. It goes only to where the program said that it waits: otherwise any page could have us call any address.
 */
export async function completeCallback(
  pastedUrl: string,
  output: string,
  logger: ScopedLogger,
): Promise<CallbackDelivery> {
  const pasted = URL.parse(pastedUrl.trim())
  if (!pasted || pasted.username || pasted.password) return { outcome: 'rejected', reason: 'invalid-url' }
  const awaited = findCallbacks(output)
  if (awaited.length === 0) return { outcome: 'rejected', reason: 'no-callback' }
  const isAwaited = awaited.some(
    ({ address, state }) =>
      address.origin === pasted.origin &&
      address.pathname === pasted.pathname &&
      (state === null || state === pasted.searchParams.get('state')),
  )
  if (!isAwaited) return { outcome: 'rejected', reason: 'mismatch' }
  const delivery = await deliverCallback(pasted)
  logger.info('sign-in callback handed on', { origin: pasted.origin, ...delivery })
  return delivery
}

function findCallbacks(output: string): { address: URL; state: string | null }[] {
  const printed = stripVTControlCharacters(output).match(/https?:\/\/[^\s"'<>]+/g) ?? []
  return printed.flatMap((text) => {
    const url = URL.parse(text.replace(/[.,;)]+$/, ''))
    const address = URL.parse(url?.searchParams.get('redirect_uri') ?? '') ?? url
    return url && address && isOnThisComputer(address) ? [{ address, state: url.searchParams.get('state') }] : []
  })
}

async function deliverCallback(first: URL, timeoutMs = defaultTimeoutMs): Promise<CallbackDelivery> {
  const signal = AbortSignal.timeout(timeoutMs)
  let status: number | undefined
  let next: URL | null = first
  // The program often ends only when its own page of success has been asked for.
  for (let hop = 0; next?.origin === first.origin && hop <= maxHops; hop++) {
    const request: Promise<Response> = fetch(next, {
      redirect: 'manual',
      credentials: 'omit',
      cache: 'no-store',
      signal,
    })
    const answer = await request.catch(() => undefined)
    if (!answer) break
    await answer.body?.cancel().catch(() => {})
    status ??= answer.status
    const location = answer.status >= 300 && answer.status < 400 ? answer.headers.get('location') : null
    next = location === null ? null : URL.parse(location, next)
  }
  return status === undefined ? { outcome: 'unreachable' } : { outcome: 'delivered', status }
}
