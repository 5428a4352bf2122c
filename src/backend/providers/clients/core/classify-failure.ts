/*
 * Judges failed provider calls in two separate ways: whether a retry may help, and which class
 * goes into a read's metadata. Both read the HTTP status through `statusOfFailure`, but the retry
 * test searches all wrapped errors, while the class comes from the error itself and at most the
 * code of its direct cause. The answers can differ: a 503 is worth a retry, yet its class is
 * `provider`, not `network`.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { finiteNumberOf, recordOf, type JsonRecord } from '#common/json/read.ts'
import { isRateLimitFailure } from '#common/providers/rate-limit.ts'
import type { ProviderFailureClass } from '#common/providers/reads/read-metadata.ts'
import { errorMessage } from '#common/text/error-message.ts'
import {
  AuthenticationError,
  ProviderClientError,
  ProviderNotFoundError,
  ProviderRateLimitError,
  UnexpectedResponseBodyError,
  UnexpectedResponseError,
} from './errors.ts'

const networkCodes = new Set<unknown>([
  'EAI_AGAIN',
  'ECONNABORTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTDOWN',
  'EHOSTUNREACH',
  'ENETDOWN',
  'ENETUNREACH',
  'ENOTFOUND',
  'EPIPE',
  'ETIMEDOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_SOCKET',
])
const networkNames = new Set<unknown>(['TimeoutError', 'AbortError', 'NetworkError'])
/**
 * Anchored at both ends, so the whole message has to match. `networkWords` matches anywhere in a
 * message, and serves only to choose a class.
 */
const failedFetch =
  /^(fetch failed|failed to fetch|network request failed|load failed|NetworkError when attempting to fetch resource\.?)$/i
const networkWords = /network|fetch failed|timed out|timeout|econn|enotfound|eai_again/i

/** The HTTP status of a failed request: the error's own, else that of its response. */
export function statusOfFailure(error: unknown): number | undefined {
  const failure = recordOf(error)
  return finiteNumberOf(failure?.status) ?? finiteNumberOf(recordOf(failure?.response)?.status)
}

/** Whether the same request may well succeed later: a network failure, a time-out or a 5xx, however deeply wrapped. */
export function isTransientProviderFailure(error: unknown): boolean {
  // Errors can refer back to each other; without this set such a circle would never end.
  const seen = new Set<JsonRecord>()
  const stack = [error]
  while (stack.length > 0) {
    const failure = recordOf(stack.pop())
    if (!failure || seen.has(failure)) continue
    seen.add(failure)
    // An abort ends the search with false, whatever else is wrapped inside, since the caller
    // wanted the request to stop. A cancellation with another reason is examined like any other
    // error.
    if (isCancellation(failure) && (failure.reason === 'aborted' || failure.reason === 'timeout')) {
      return failure.reason === 'timeout'
    }
    const status = statusOfFailure(failure) ?? 0
    // The first status of 400 or more decides: a 404 caused by an `ECONNRESET` is not retried. A
    // missing or lower status lets the search go on.
    if (status >= 400) return status >= 500 && status <= 599
    if (isNetworkFailure(failure)) return true
    // The last one pushed is examined first, so the entries of `errors` come before the cause, and
    // the cause before the original.
    stack.push(failure.original, failure.cause, ...(Array.isArray(failure.errors) ? failure.errors : []))
  }
  return false
}

function isNetworkFailure({ kind, reason, name, code, message }: JsonRecord): boolean {
  return (
    kind === 'network' ||
    reason === 'unreachable' ||
    networkNames.has(name) ||
    networkCodes.has(code) ||
    (typeof code === 'string' && code.startsWith('ERR_SSL_')) ||
    (typeof message === 'string' && failedFetch.test(message))
  )
}

/** The class of a failure for a read's metadata. It is the same before and after `mapProviderError`. */
export function classifyProviderFailure(error: unknown): ProviderFailureClass {
  if (error instanceof UnexpectedResponseBodyError) return error.bodyKind === 'html' ? 'authentication' : 'provider'
  if (AuthenticationError.is(error)) return 'authentication'
  if (ProviderNotFoundError.is(error)) return 'not-found'
  if (ProviderRateLimitError.is(error)) return 'rate-limit'
  if (ProviderClientError.is(error) || UnexpectedResponseError.is(error)) return 'provider'

  const status = statusOfFailure(error)
  // Tested ahead of the plain statuses because the message counts too; further down, any status
  // other than 401 and 404 would end as `provider`.
  if (isRateLimitFailure(status, errorMessage(error))) return 'rate-limit'
  if (status === 401) return 'authentication'
  if (status === 404) return 'not-found'
  if (status !== undefined) return 'provider'
  const { code, cause } = recordOf(error) ?? {}
  // The cause's code is read only if the error has none of its own.
  const isNetwork = networkCodes.has(code ?? recordOf(cause)?.code) || networkWords.test(errorMessage(error))
  return isNetwork ? 'network' : 'unknown'
}
