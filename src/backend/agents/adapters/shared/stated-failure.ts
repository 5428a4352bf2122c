import { retryKindOfStatus, type RetryKind } from '#common/agents/retry-notice.ts'

/**
 * How programs and their libraries begin the error of a model request. Further on, it may quote a file, a tool or anybody, and
 * its words prove nothing.
 */
const opening = String.raw`^\W*(?:(?:API |HTTP )?\w*error\W+)?`
const status = new RegExp(
  String.raw`${opening}(?:(?:unexpected |request failed with )?status(?: code)?|code|HTTP(?:/[\d.]+)?)?\W*([45]\d\d)\b`,
  'i',
)
/**
 * Recognises that the service was not reached, as after the machine has slept. Agents give up on that within minutes.
 */
const lostNetwork = new RegExp(
  String.raw`${opening}(?:connection error|unable to connect|request timed out|stream disconnected|error sending request|fetch failed|network error|socket hang up|(?:\w+ )?(?:econnreset|econnrefused|enotfound|eai_again|etimedout)\b)`,
  'i',
)

/**
 * Why a request failed, by its message alone, for a program that gives neither a status nor a kind of error beside it.
 */
export function statedRetryKind(message: string): RetryKind | undefined {
  const stated = status.exec(message)?.[1]
  if (stated !== undefined) return retryKindOfStatus(Number(stated))
  return lostNetwork.test(message) ? 'server_error' : undefined
}

const spentPlan =
  /\b(usage|session|weekly|spending|plan|credit)s? limit|\b(hit|reached) your\b.*\blimit\b|\bquota\b|\bcredit balance\b|out of (credits|tokens|(extra )?usage)/i

/**
 * Whether a message speaks of spent usage. Anybody may write such words, so they only decide between two readings of a
 * refusal (no quota left, or too many requests), or where to look.
 */
export const mentionsSpentPlan = (message: string): boolean => spentPlan.test(message)
