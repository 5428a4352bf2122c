import { finiteNumberOf, isRecord, recordOf, textOf } from '#common/json/read.ts'
import { ownMetaKey } from './tool-call-meta.ts'

export type RetryKind = 'rate_limited' | 'quota_exhausted' | 'overloaded' | 'server_error'

/** An agent tries a failed model request again by itself; null when it has stopped doing so. */
export interface RetryNotice {
  retrying: AgentRetry | null
}

export interface AgentRetry {
  kind?: RetryKind
  /** The HTTP status with which the request failed. */
  status?: number
  attempt?: number
  /** Milliseconds. */
  nextRetryAt?: number
  message?: string
}

export function readRetryMeta(meta: unknown): RetryNotice | undefined {
  if (!isRecord(meta)) return undefined
  if ('opencode/retry' in meta) {
    const retry = meta['opencode/retry']
    if (!isRecord(retry)) return { retrying: null }
    const error = recordOf(retry.error)
    return { retrying: agentRetry({ ...retry, status: error?.status, message: error?.message }) }
  }
  const own = recordOf(recordOf(meta[ownMetaKey])?.retry)
  if (own) return { retrying: agentRetry({ ...own, status: own.errorStatus, message: undefined }) }
  const codexError = recordOf(recordOf(meta.codex)?.error)
  if (codexError?.willRetry !== true) return undefined
  const kind = codexRetryKind(codexError.codexErrorInfo)
  return { retrying: { ...(kind && { kind }), ...messageOf(codexError.message) } }
}

/** Codex ends a failed turn like any other one; only the status of its thread tells. Undefined when the update has none. */
export function readTurnFailed(meta: unknown): boolean | undefined {
  const status = textOf(recordOf(recordOf(recordOf(meta)?.codex)?.threadStatus)?.type)
  return status === undefined ? undefined : status === 'systemError'
}

export function agentRetry(raw: Record<string, unknown>): AgentRetry {
  const status = finiteNumberOf(raw.status)
  const kind = status && retryKindOfStatus(status)
  const attempt = finiteNumberOf(raw.attempt)
  const nextRetryAt = timeOf(raw.nextRetryAt)
  return {
    ...(kind && { kind }),
    ...(status && { status }),
    ...(attempt && { attempt }),
    ...(nextRetryAt && { nextRetryAt }),
    ...messageOf(raw.message),
  }
}

/** Which failures of a model request by its HTTP status are worth another try, and under what name they are shown. */
export function retryKindOfStatus(status: number): RetryKind | undefined {
  if (status === 429) return 'rate_limited'
  if (status === 402) return 'quota_exhausted'
  if (status === 503 || status === 529) return 'overloaded'
  return status >= 500 && status <= 599 ? 'server_error' : undefined
}

const codexKinds: Record<string, RetryKind> = {
  usageLimitExceeded: 'quota_exhausted',
  rateLimitExceeded: 'rate_limited',
  serverOverloaded: 'overloaded',
  internalServerError: 'server_error',
}

/** Codex gives a name, or a record of one name that holds the HTTP status. */
export function codexRetryKind(info: unknown): RetryKind | undefined {
  if (typeof info === 'string') return Object.hasOwn(codexKinds, info) ? codexKinds[info] : undefined
  const status = isRecord(info) && finiteNumberOf(recordOf(Object.values(info)[0])?.httpStatusCode)
  return status ? retryKindOfStatus(status) : undefined
}

function messageOf(value: unknown): { message?: string } {
  const message = textOf(value)?.replace(/\s+/g, ' ').trim()
  return message ? { message } : {}
}

function timeOf(value: unknown): number | undefined {
  return finiteNumberOf(typeof value === 'string' ? Date.parse(value) : value)
}
