import { recordOf, textOf } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Fetch } from './account-http.ts'

export type TokenVerdict =
  | { verdict: 'ok'; accountId: string | null }
  | { verdict: 'rejected'; status: number }
  | { verdict: 'unknown'; status: number; statusText: string }
  | { verdict: 'unknown'; error: unknown }

export type AccessTokenProbe = (token: string) => Promise<TokenVerdict['verdict']>

export const probeTimeoutMs = 10_000

/** Asks the account service whether it accepts a token. Never fails. */
export async function verifyAccountToken(
  { apiUrl, fetch }: { apiUrl: string; fetch: Fetch },
  token: string,
  timeoutMs: number,
): Promise<TokenVerdict> {
  let response: Response
  try {
    const headers = { authorization: `Bearer ${token}`, accept: 'application/json' }
    response = await fetch(`${apiUrl}/user`, { headers, signal: AbortSignal.timeout(timeoutMs) })
  } catch (error) {
    return { verdict: 'unknown', error }
  }
  const { ok, status, statusText } = response
  const body: unknown = await response.json().catch(() => null)
  if (status === 401 || status === 403) return { verdict: 'rejected', status }
  return ok
    ? { verdict: 'ok', accountId: textOf(recordOf(body)?.id) ?? null }
    : { verdict: 'unknown', status, statusText }
}

export function createAccessTokenProbe({
  logger: parent,
  ...service
}: {
  apiUrl: string
  fetch: Fetch
  logger: ScopedLogger
}): AccessTokenProbe {
  const logger = parent.child('access-token-probe')
  return async (token) => {
    if (!service.apiUrl) return 'unknown'
    const outcome = await verifyAccountToken(service, token, probeTimeoutMs)
    if ('error' in outcome) logger.warn('probe could not reach Quillmere', { err: outcome.error })
    if ('statusText' in outcome)
      logger.warn('probe got an inconclusive status', { status: outcome.status, statusText: outcome.statusText })
    return outcome.verdict
  }
}
