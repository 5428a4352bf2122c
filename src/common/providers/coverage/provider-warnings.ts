import type { ProviderId } from '../provider-ids.ts'
import type { IntegrationWarning } from '../reads/integration-warnings.ts'

/** One problem of a provider, as pages are told it. */
export interface ProviderWarning extends Pick<
  IntegrationWarning,
  'message' | 'isAuth' | 'scope' | 'cause' | 'selector' | 'omission'
> {
  providerId: ProviderId
  /** The connection. */
  tokenId?: string
  kind?: string
}

export type ProviderWarningClass =
  | 'incomplete'
  | 'selectorMiss'
  | 'scopeDenied'
  | 'unreachable'
  | 'unexpectedResponse'
  | 'transient'
  | 'auth'
  | 'rateLimit'
  | 'other'

const classesByKind = new Map<string | undefined, ProviderWarningClass>([
  ['auth', 'auth'],
  ['no-connection', 'auth'],
  ['rate-limit', 'rateLimit'],
  ['unreadable-items', 'incomplete'],
  ['not-found', 'other'],
  ['unsupported', 'other'],
])

/** The host was not reached, so nothing was learnt about the credential. */
const networkMarkers = /fetch failed|failed to fetch|network|econn|enotfound|eai_again|etimedout|socket hang up/
const rateLimitMarkers = /rate[ -]?limit|too many requests|abuse detection|throttl/
const serverMarkers =
  /timed out|timeout|bad gateway|service unavailable|internal server error|failed to respond|\(5\d\d\)|status 5\d\d/

export function classifyProviderWarning({
  kind,
  omission,
  selector,
  scope,
  cause,
  isAuth,
  message,
}: ProviderWarning): ProviderWarningClass {
  if (omission) return 'incomplete'
  if (kind === 'not-found' && selector) return 'selectorMiss'
  // A refusal with a scope is one of that organization or repository; the credential itself still works.
  if (kind === 'auth' && (scope?.resourceId ?? scope?.projectId ?? scope?.repositoryId) !== undefined)
    return 'scopeDenied'
  if (kind === 'other' && cause?.reason === 'unreachable') return 'unreachable'
  if (kind === 'other' && cause?.reason === 'unexpected-response') return 'unexpectedResponse'
  const fixed = classesByKind.get(kind)
  if (fixed) return fixed

  const text = message.toLowerCase()
  if (networkMarkers.test(text)) return 'transient'
  if (isAuth) return 'auth'
  if (rateLimitMarkers.test(text) || (/\b403\b/.test(text) && text.includes('forbidden'))) return 'rateLimit'
  return serverMarkers.test(text) ? 'transient' : 'other'
}

/** Two warnings with one key are the same warning. */
export function providerWarningKey({
  providerId,
  tokenId,
  isAuth,
  kind,
  omission,
  scope,
  cause,
  selector,
  message,
}: ProviderWarning): string {
  const where = [scope?.resourceId, scope?.projectId, scope?.repositoryId]
  const why = [cause?.reason, cause?.code, cause?.remedyUrl, selector?.kind, selector?.value]
  return [providerId, tokenId, String(isAuth), kind, omission?.kind, omission?.recovery, ...where, ...why, message]
    .map((value) => value ?? '\u0001')
    .join('\u0000')
}

/** What the newest read of each kind warned of, and all of it in one list. */
export interface ObservedWarnings {
  sources: { source: string; warnings: readonly ProviderWarning[] }[]
  warnings: ProviderWarning[]
}
