import { isCancellation } from '#common/async/cancellation.ts'
import { isRecord } from '#common/json/read.ts'

/** Connections that a laptop loses all day long. */
const networkCodes = new Set([
  'EAI_AGAIN',
  'ECONNABORTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETDOWN',
  'ENETUNREACH',
  'ENOTFOUND',
  'ETIMEDOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_SOCKET',
])

/** Limits of the user's machine, which no change of ours repairs. */
const machineCodes = new Set(['EDQUOT', 'EMFILE', 'ENFILE', 'ENOSPC'])

/** The other end of a pipe or socket went away while nobody was waiting for the write. */
const brokenPipeCodes = new Set(['EPIPE', 'ERR_STREAM_DESTROYED', 'ERR_STREAM_PREMATURE_CLOSE'])

/** Git refuses a merge or a push all day long, and its words are about the person's own code. */
const isGitOutcome = (error: unknown) => error instanceof Error && /^(?:GitError|CancelledRunError)$/.test(error.name)

export const isTransientNetworkError = (error: unknown): boolean => hasCode(error, networkCodes)

/** Whether the failure is part of normal life, and so no matter for a crash report. */
export function isExpectedFailure(error: unknown): boolean {
  return isCancellation(error) || isGitOutcome(error) || isTransientNetworkError(error) || hasCode(error, machineCodes)
}

/** As `isExpectedFailure`, for an error that no caller was left to handle. */
export function isExpectedRejection(error: unknown): boolean {
  return isExpectedFailure(error) || hasCode(error, brokenPipeCodes)
}

/** A failed fetch says what happened only in its cause. */
function hasCode(error: unknown, codes: ReadonlySet<string>): boolean {
  for (let current = error, depth = 0; isRecord(current) && depth < 5; current = current.cause, depth++) {
    if (typeof current.code === 'string' && codes.has(current.code)) return true
  }
  return false
}
