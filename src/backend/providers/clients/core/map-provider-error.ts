import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation, toError } from '#common/async/cancellation.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { isRateLimitFailure } from '#common/providers/rate-limit.ts'
import { isTransientProviderFailure, statusOfFailure } from './classify-failure.ts'
import {
  AuthenticationError,
  AuthenticationErrorReason,
  ProviderClientError,
  ProviderFetchError,
  ProviderGraphQLError,
  ProviderNotFoundError,
  ProviderRateLimitError,
  UnexpectedResponseBodyError,
  UnexpectedResponseError,
} from './errors.ts'
import { readClockLead } from './host-clock.ts'
import { requestOfFailure } from './request.ts'
import type { TokenInfo } from './token.ts'

const missingStatuses = new Set<number | undefined>([404, 410, 422])

/**
 * The status that a word in a GraphQL error stands for. Hosts refuse with status 200 or 400 and one of these words:
 * GitHub as a `type`, Linear as a `code`.
 */
const graphQLRefusals: Record<string, number> = {
  AUTHENTICATION_ERROR: 401,
  FORBIDDEN: 403,
  INSUFFICIENT_SCOPES: 403,
  NOT_FOUND: 404,
  RATE_LIMIT: 429,
  RATE_LIMITED: 429,
  RATELIMITED: 429,
}

/** Throws the typed error that the integrations understand. Network failures, 5xx and cancellations stay what they are. */
export function mapProviderError(token: TokenInfo, thrown: unknown): never {
  const error = toError(thrown)
  throw toTypedError(token, error) ?? error
}

/** The typed error for a failure; undefined when there is none. */
export function toTypedError(token: TokenInfo, error: Error): Error | undefined {
  if (isCancellation(error)) return undefined
  if (isSignInPage(error)) return new AuthenticationError(token, AuthenticationErrorReason.invalidOrExpired, error)

  const status = graphQLRefusalStatus(error) ?? statusOfFailure(error) ?? 0
  if (
    isRateLimitFailure(status, error.message) ||
    (status === 403 && headerOf(error, 'x-ratelimit-remaining') === '0')
  ) {
    return new ProviderRateLimitError(error, token, readRateLimitReset(error))
  }
  if (missingStatuses.has(status)) return new ProviderNotFoundError(error)
  if (status === 401) return new AuthenticationError(token, AuthenticationErrorReason.invalidOrExpired, error)
  if (status === 403) return new AuthenticationError(token, AuthenticationErrorReason.noAccess, error)
  if (status >= 400 && status <= 499) return new ProviderClientError(error)
  if (!isUnreadableAnswer(error)) return undefined

  const unexpected = new UnexpectedResponseError(error)
  Logger.warn(`${token.providerId}: ${String(unexpected)}`)
  return unexpected
}

const isSignInPage = (error: unknown) => error instanceof UnexpectedResponseBodyError && error.bodyKind === 'html'

/** Whether an answer was unreadable: broken JSON, a web page, or a shape on which a mapper failed. */
function isUnreadableAnswer(error: Error): boolean {
  if (error instanceof UnexpectedResponseBodyError || error instanceof SyntaxError) return true
  return error instanceof TypeError && !requestOfFailure(error) && !isTransientProviderFailure(error)
}

const responseOf = (error: unknown) => recordOf(recordOf(error)?.response)

const headerOf = (error: unknown, name: string) => textOf(recordOf(responseOf(error)?.headers)?.[name])

function graphQLRefusalStatus(error: Error): number | undefined {
  const entries = error instanceof ProviderGraphQLError ? error.errors : recordOf(responseOf(error)?.body)?.errors
  if (!Array.isArray(entries)) return undefined
  const { type, extensions } = recordOf(entries[0]) ?? {}
  const word = textOf(type) ?? textOf(recordOf(extensions)?.code) ?? ''
  return Object.hasOwn(graphQLRefusals, word) ? graphQLRefusals[word] : undefined
}

const resetHeaders = ['x-ratelimit-reset', 'ratelimit-reset', 'x-ratelimit-requests-reset']

/**
 * When a rate limit ends, in seconds since the epoch. Hosts give a duration or, by their own clock, a date or an epoch
 * in seconds or milliseconds.
 */
export function readRateLimitReset(error: unknown): number | null {
  const receivedAt = error instanceof ProviderFetchError ? error.receivedAt : Date.now()
  const aheadMs = readClockLead(headerOf(error, 'date'), receivedAt) ?? 0
  for (const name of ['retry-after', ...resetHeaders]) {
    const value = headerOf(error, name)
    if (!value) continue
    const number = Number(value)
    const ms = Number.isNaN(number) ? Date.parse(value) : number > 1e11 ? number : number * 1000
    const isWait = number < 1e9
    if (Number.isFinite(ms)) return Math.ceil((isWait ? receivedAt + ms : ms - aheadMs) / 1000)
  }
  return null
}

/** Whether an unmapped failure says that the item does not exist. */
export function isProviderNotFoundError(providerId: IntegrationId, error: unknown): boolean {
  if (isSignInPage(error)) return false
  if (providerId === 'linear') return /entity not found|could not find referenced/i.test(toError(error).message)
  if (providerId !== 'jira' && providerId !== 'jira-server') return missingStatuses.has(statusOfFailure(error))

  // Jira also answers 404 for a wrong site or context path, but never with its own words about an issue.
  const request = requestOfFailure(error)
  const messages = recordOf(responseOf(error)?.body)?.errorMessages
  return (
    statusOfFailure(error) === 404 &&
    request?.method === 'GET' &&
    /\/rest\/api\/[23]\/issue\/[^/]+$/.test(request.path) &&
    Array.isArray(messages) &&
    messages.length > 0 &&
    messages.every((message) => typeof message === 'string' && message.trim() !== '')
  )
}
