/*
 * Turns the failures, refusals and gaps of a provider read into warnings of one shape. Each
 * builder gets the provider and connection from a `ReadOrigin` and passes them through
 * `warningOf`, which sets the kind. `failureWarning` derives that kind from the error's class and
 * may throw instead of returning. The builders for incomplete reads add an `omission`, which tells
 * the caller in a machine-readable way how the missing rows can be had, if at all.
 */
import { CancellationError, isCancellation } from '#common/async/cancellation.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { providerFailureMessage } from '#common/providers/reads/failure-message.ts'
import type { IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import type { RefusalCause } from '#common/providers/reads/read-metadata.ts'
import { classifyProviderFailure } from '#backend/providers/clients/core/classify-failure.ts'
import {
  ProviderRateLimitError,
  ProviderReadUnsupportedError,
  UnexpectedResponseError,
} from '#backend/providers/clients/core/errors.ts'
import { ForeignCursorError } from '#backend/providers/clients/facade/search-cursors.ts'

/** The provider and connection of a read, which all of its warnings name. */
export interface ReadOrigin {
  providerId: IntegrationId
  domain?: string
  connectionId?: string
}

/**
 * Takes the kind first, so that one call yields a builder for many warnings. `isAuth` is computed
 * from the kind, so the two can't disagree.
 */
const warningOf =
  (kind: IntegrationWarning['kind']) =>
  ({ providerId, domain, connectionId }: ReadOrigin, message: string): IntegrationWarning => ({
    providerId,
    domain,
    connectionId,
    message,
    kind,
    isAuth: kind === 'auth',
  })

/** Makes the warning for something that the provider can't do. */
export const unsupportedWarning = warningOf('unsupported')

/** Makes the warning for a request that the caller must change or narrow. */
export const callerActionWarning = warningOf('other')

export const notConnectedWarning = (origin: ReadOrigin): IntegrationWarning =>
  warningOf('no-connection')(origin, `No usable connection to '${origin.providerId}'; connect it again.`)

export const unsupportedReadWarning = (origin: ReadOrigin, reads: string): IntegrationWarning =>
  unsupportedWarning(origin, `'${origin.providerId}' does not support ${reads}.`)

/**
 * Failure classes that keep a kind of their own. A class without an entry here is reported as
 * 'other'.
 */
const failureKinds = { authentication: 'auth', 'rate-limit': 'rate-limit', 'not-found': 'not-found' } as const

/** Makes the warning for a failed read. An abort or a foreign cursor is thrown on, because the caller caused it. */
export function failureWarning(origin: ReadOrigin, error: unknown): IntegrationWarning {
  // A timeout is also a cancellation, but the caller didn't ask for it. It must become a warning
  // here, while other cancellations are thrown on.
  const hasTimedOut = error instanceof CancellationError && error.reason === 'timeout'
  if ((isCancellation(error) && !hasTimedOut) || error instanceof ForeignCursorError) throw error
  const message = providerFailureMessage(error)
  // Decided before the classification, because the error's type alone settles the kind. Such a
  // warning carries neither a cause nor a reset time.
  if (error instanceof ProviderReadUnsupportedError) return unsupportedWarning(origin, message)

  const failure = classifyProviderFailure(error)
  // The `in` test guards the lookup: 'rate-limit' keeps its name, while 'network' has no entry and
  // becomes 'other'. The cause below then still says 'unreachable'.
  const kind = failure in failureKinds ? failureKinds[failure as keyof typeof failureKinds] : 'other'
  const reason: RefusalCause['reason'] | undefined =
    failure === 'network' ? 'unreachable' : UnexpectedResponseError.is(error) ? 'unexpected-response' : undefined
  // `cause` and `resetAt` are left out, not set to undefined, when nothing is known. A rate limit
  // whose reset time is null gives a warning without `resetAt`.
  return {
    ...warningOf(kind)(origin, message),
    ...(reason && { cause: { reason } }),
    ...(ProviderRateLimitError.is(error) && error.resetAt !== null && { resetAt: error.resetAt }),
  }
}

/**
 * Each text ends the sentence that `readCompletionMessage` begins, so it starts with a verb. The
 * keys also define `ReadCompletion`: a new one needs an entry in `recoveries` too, unless it
 * returns early as 'interrupted' does.
 */
const completions = {
  interrupted: 'did not complete; some results are missing and the read reported a failure.',
  'page-budget': 'stopped at its page budget; more results can be read by raising it.',
  exhausted: 'was truncated and cannot be continued; results may be incomplete.',
  'scope-too-large': 'covers more than one read can return; narrow the scope to read the rest.',
}
export type ReadCompletion = keyof typeof completions

const recoveries = { 'page-budget': 'fetch-more', exhausted: 'none', 'scope-too-large': 'narrow-scope' } as const

export const readCompletionMessage = (label: string, providerId: IntegrationId, completion: ReadCompletion): string =>
  `${label} read for '${providerId}' ${completions[completion]}`

/**
 * The warning for an incomplete read. Only an interrupted read counts as a failure; otherwise something was merely left
 * out.
 */
export function readCompletionWarning(
  origin: ReadOrigin,
  label: string,
  completion: ReadCompletion,
): IntegrationWarning {
  const warning = callerActionWarning(origin, readCompletionMessage(label, origin.providerId, completion))
  // Returning here also narrows `completion` to the keys of `recoveries`, which has none for
  // 'interrupted'.
  if (completion === 'interrupted') return warning
  return { ...warning, omission: { kind: 'pagination-incomplete', recovery: recoveries[completion] } }
}

/**
 * Warns that the provider's cap hides matches. With a limit of 1000, a total of 1200 gives a
 * warning and a total of 1000 gives none. `force` asks for the warning even when the total is
 * unknown or not above the limit, but without a limit there is never one.
 */
export function providerLimitWarning(
  origin: ReadOrigin,
  label: string,
  { limit, totalCount, sort, force }: { limit?: number; totalCount?: number; sort: string; force?: boolean },
): IntegrationWarning | undefined {
  if (limit === undefined) return undefined
  const exceeds = totalCount !== undefined && totalCount > limit
  if (!exceeds && !force) return undefined
  // A forced warning has no total that proves the excess, so it says "more than 1000" and the
  // omission leaves `totalCount` out.
  const matched = exceeds ? totalCount : `more than ${limit}`
  // `sort` has the form 'field:direction' with a shortened direction: 'updated:desc' reads as
  // "updated descending".
  const message = `${label} matched ${matched} results, but '${origin.providerId}' serves at most ${limit}, ordered by ${sort.replace(':', ' ')}ending; narrow the search to read the rest.`
  const omission = { kind: 'provider-limit', recovery: 'none', limit, sort, ...(exceeds && { totalCount }) } as const
  return { ...callerActionWarning(origin, message), omission }
}

/**
 * Plurals for the first sentence of the message. The key itself serves as the singular in "Read
 * one project at a time".
 */
const scopeWords = { repository: 'repositories', project: 'projects', relationship: 'issue relationships' }

export const crossScopeOrderingWarning = (origin: ReadOrigin, sort: string, scope: keyof typeof scopeWords) =>
  unsupportedWarning(
    origin,
    `Cannot order by '${sort}' across several ${scopeWords[scope]}: this read merges their results, and a normalized issue carries no such field to merge on. Read one ${scope} at a time, or order by a date, title, comment or reaction count.`,
  )

/**
 * `org` shows up in the message for a project selector only. The selector is also put on the
 * warning itself, so a caller can tell which one failed without parsing the text.
 */
export function selectorNotFoundWarning(
  origin: ReadOrigin,
  selector: NonNullable<IntegrationWarning['selector']>,
  org?: string,
): IntegrationWarning {
  const provider = `for '${origin.providerId}'`
  const message =
    selector.kind === 'project'
      ? `No project matches '${selector.value}'${org ? ` in '${org}'` : ''} ${provider}; it was removed, renamed or this connection can no longer see it.`
      : `No ${selector.kind === 'org' ? 'organization' : 'Linear Project'} matches '${selector.value}' ${provider}; it was removed or this connection can no longer see it.`
  return { ...warningOf('not-found')(origin, message), selector }
}
