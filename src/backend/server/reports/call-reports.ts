import { isRecord } from '#common/json/read.ts'
import { isCodedError } from '#common/server/coded-error.ts'
import type { RequestMethod } from '#contract/requests/calls.ts'
import { InvalidRequestJsonError } from '#contract/requests/http.ts'
import { reportableArguments } from '#backend/foundation/crash-privacy/call-arguments.ts'
import { reportError } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import { isExpectedFailure } from '#backend/foundation/crash-privacy/expected-errors.ts'
import { errorKey } from '#backend/foundation/crash-privacy/fingerprint.ts'

const maxSummaryBytes = 8192
const maxItems = 10
const maxDepth = 3
/**
 * Matches ids, names of states and numbers, which are safe to report. A person's text contains blanks, and paths
 * contain slashes.
 */
const safeText = /^[\w.:-]{1,64}$/
const safeKey = /^[A-Za-z][\w-]{0,40}$/

/**
 * Describes the arguments of a failed call, without what people wrote and without credentials. Undefined without
 * arguments.
 */
export function summarizeCallArguments(method: RequestMethod, args: readonly unknown[]): unknown[] | undefined {
  if (args.length === 0) return undefined
  const named = reportableArguments(method.group, method.method, method.entry, args)
  if (!named) return ['[redacted: sensitive arguments]']
  const summary = Object.values(named).map((value) => summarizeReportValue(value, 0))
  let size: number
  try {
    size = Buffer.byteLength(JSON.stringify(summary, (_key, value) => (typeof value === 'bigint' ? `${value}` : value)))
  } catch {
    return [`[${args.length} unserializable argument(s)]`]
  }
  return size > maxSummaryBytes
    ? [`[${args.length} argument(s), ${size} bytes — omitted to bound event size]`]
    : summary
}

export function summarizeReportValue(value: unknown, depth: number): unknown {
  if (typeof value === 'string') return safeText.test(value) ? value : `[string: ${value.length} chars]`
  if (Array.isArray(value)) {
    const items = value.slice(0, maxItems).map((item) => summarizeReportValue(item, depth))
    return value.length > maxItems ? [...items, `[+${value.length - maxItems} more]`] : items
  }
  if (isRecord(value)) {
    if (depth >= maxDepth) return '[object]'
    const fields = Object.entries(value)
    const kept = fields.filter(([key]) => safeKey.test(key))
    return {
      ...Object.fromEntries(kept.map(([key, member]) => [key, summarizeReportValue(member, depth + 1)])),
      ...(kept.length < fields.length && { '[otherKeys]': fields.length - kept.length }),
    }
  }
  return value === null || ['undefined', 'number', 'boolean', 'bigint'].includes(typeof value)
    ? value
    : `[${typeof value}]`
}

/** Methods for which a time-out of git was reported already. One report of each is enough. */
const reportedTimeouts = new Set<string>()

/** Sends an unexpected failure of a request to the crash reporter. Never throws. */
export function reportApiError(method: RequestMethod, err: unknown, args: readonly unknown[]): void {
  if (isExpectedCallFailure(method, err)) return
  const { group, name } = method
  const callArgs = summarizeCallArguments(method, args)
  let fingerprint = ['api', errorKey(err)]
  if (isGitTimeout(err)) {
    if (reportedTimeouts.has(name)) return
    reportedTimeouts.add(name)
    fingerprint = ['git-timed-out', group, method.method]
  }
  reportError(err, {
    tags: { 'api.group': group, 'api.method': method.method },
    ...(callArgs && { extra: { callArgs } }),
    fingerprint,
  })
}

function isExpectedCallFailure({ name }: RequestMethod, err: unknown): boolean {
  if (isExpectedFailure(err) || err instanceof InvalidRequestJsonError) return true
  if (!(err instanceof Error)) return false
  if (err.name === 'QueuedPromptDroppedError') return true
  // A refusal of a known kind was meant, and the page knows what to do about it.
  if (isCodedError(err) && err.kind) return true
  const isViewCall = name === 'terminal.renewView' || name === 'terminal.attachView'
  return isViewCall && 'code' in err && err.code === 'lease-invalid'
}

const isGitTimeout = (err: unknown) =>
  err instanceof Error && err.name === 'GitCommandError' && 'timedOut' in err && err.timedOut === true
