/*
 * Turns what a read knows of its own completeness into warnings that a person can read.
 * `completenessWarnings` classifies and words each failure, then words each omission, and passes
 * both through `mergeWarning`, so that equal warnings become one entry of the list. A general
 * warning stands in when a read is incomplete but names no reason. Nothing is kept between calls:
 * `mergeWarning` changes only the list it is given.
 */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { IntegrationId } from '../integration-ids.ts'
import { isRateLimitFailure } from '../rate-limit.ts'
import { providerFailureMessage } from './failure-message.ts'
import type {
  CollectionScope,
  ProviderFailureClass,
  ProviderReadFailure,
  ProviderReadMetadata,
  ProviderReadOmission,
  RefusalCause,
} from './read-metadata.ts'

export type ProviderFailureKind = 'auth' | 'rate-limit' | 'not-found' | 'unreadable-items' | 'other'

export type WarningScope = Omit<CollectionScope, 'providerId'>

/** One warning of a read through an integration. */
export interface IntegrationWarning {
  providerId: IntegrationId
  domain?: string
  connectionId?: string
  message: string
  /**
   * `string & {}` admits any other kind while editors still suggest the named ones.
   */
  kind: ProviderFailureKind | 'no-connection' | (string & {})
  /** True exactly for a failure of the credential. */
  isAuth: boolean
  scope?: WarningScope
  cause?: RefusalCause
  /** What the caller named and the read could not find. */
  selector?: { kind: 'org' | 'project' | 'linearProject'; value: string }
  /**
   * The scope is left out here. For an omission, only the message tells where it happened.
   */
  omission?: Omit<ProviderReadOmission, 'scope'>
  unreadableItems?: { keys: string[]; complete: boolean }
  /** The end of a rate limit, in seconds since the epoch. */
  resetAt?: number
  /** The batch targets that the warning concerns. */
  targetKeys?: string[]
}

export interface CompletenessWarnings {
  warnings: IntegrationWarning[]
  /**
   * Also true when the only failures are skipped items, unlike `requestFailed`.
   */
  fetchFailed: boolean
  /** The request itself failed, and not just the mapping of single items. */
  requestFailed: boolean
  /**
   * Follows the stated completeness alone, so `unknown` counts as well as `partial`, and a failure
   * in a read marked `complete` does not set it.
   */
  truncated: boolean
}

/**
 * `provider` and `unknown` have no entry, so for them `classifyReadFailure` goes on to look for a
 * status in the message.
 */
const warningKinds: Partial<Record<ProviderFailureClass, ProviderFailureKind>> = {
  authentication: 'auth',
  'rate-limit': 'rate-limit',
  'not-found': 'not-found',
  network: 'other',
}

/** `(404) Not Found` and `status 404` carry a status. `issue 404` does not. */
const statusInMessage = /\((\d{3})\)|\b(?:status(?: code)?|HTTP|failed):? (\d{3})\b|^(\d{3})\b/i

export function classifyReadFailure({ kind, message, skippedItems }: ProviderReadFailure): ProviderFailureKind {
  // Comes first, so that skipped items are never taken for a failed request, whatever their `kind`
  // says.
  if (skippedItems) return 'unreadable-items'
  const known = warningKinds[kind]
  if (known) return known
  // Only one of the three groups can hold the digits, and `find` picks it. Without a status the
  // result is NaN, which equals no code and ends as `other`.
  const status = Number(statusInMessage.exec(message)?.slice(1).find(Boolean))
  // A 403 can mean a spent rate limit or a refusal, so this must precede the test for `auth`.
  // `status 403: API rate limit exceeded` gives `rate-limit`, a bare `status 403` gives `auth`.
  if (status === 429 || (status === 403 && isRateLimitFailure(status, message))) return 'rate-limit'
  if (status === 401 || status === 403) return 'auth'
  return [404, 410, 422].includes(status) ? 'not-found' : 'other'
}

/**
 * The phrases complete the sentence `Could not read …:`, hence the lower case and the missing full
 * stop. `Partial` makes a lookup possibly undefined, which is what `refusalPhrase` falls back on.
 */
const refusalPhrases: Partial<Record<string, string>> = {
  'oauth-app-not-allowed': 'the organization does not allow third-party OAuth apps',
  'access-denied': 'the account has no access to it',
  'conditional-access': 'a Conditional Access policy blocked the request',
  unreachable: 'the provider server could not be reached',
  'unexpected-response': 'the provider returned an unexpected response',
}

export const refusalPhrase = ({ reason }: { reason: string }): string =>
  refusalPhrases[reason] ?? 'the provider refused the request'

/**
 * Names the narrowest part that is set. A scope with nothing but a provider has no name.
 */
function scopeName({ resourceId, projectId, repositoryId }: WarningScope = {}): string | undefined {
  if (repositoryId) return `repository '${repositoryId}'`
  if (projectId) return `project '${projectId}'`
  return resourceId ? `'${resourceId}'` : undefined
}

export function omissionMessage({ kind, scope, limit, totalCount }: ProviderReadOmission): string {
  const name = scopeName(scope)
  const where = name ? ` in ${name}` : ''
  switch (kind) {
    case 'provider-limit':
      // The wording depends on which numbers are known. With a limit of 1000 and a total of 2500
      // it says that 2500 matched and at most 1000 are exposed; a total without a limit is not
      // mentioned.
      if (limit === undefined) return `Search${where} exceeded the provider's result limit`
      if (totalCount === undefined) return `Search${where} exceeded the provider limit of ${limit} results`
      return `Search${where} matched ${totalCount} results, but the provider exposes at most ${limit}`
    case 'recovery-budget': {
      const budget = limit === undefined ? '' : ` of ${limit} requests`
      return `Stopped recovering omitted results${where} after reaching the request budget${budget}`
    }
    case 'pagination-incomplete':
      return `More results are available${where} than this read returned`
    default:
      return `Some results were omitted${where}; the read is incomplete`
  }
}

export function completenessWarnings(
  providerId: IntegrationId,
  domain: string | undefined,
  connectionId: string | undefined,
  metadata: ProviderReadMetadata | undefined,
): CompletenessWarnings {
  // A read without metadata counts as complete, so it yields no warnings and all three flags are
  // false.
  const { completeness = 'complete', failures = [], omissions = [] } = metadata ?? {}
  const source = { providerId, domain, connectionId }
  const plain = { ...source, kind: 'other', isAuth: false }
  const warnings: IntegrationWarning[] = []
  for (const failure of failures) mergeWarning(warnings, { ...source, ...describeFailure(failure) })
  for (const omission of omissions) {
    const { scope: _scope, ...details } = omission
    mergeWarning(warnings, { ...plain, message: omissionMessage(omission), omission: details })
  }

  const truncated = completeness !== 'complete'
  // Only fills a gap: once a failure or an omission has explained the incomplete read, a general
  // sentence would add nothing.
  if (truncated && warnings.length === 0) {
    const message =
      completeness === 'partial'
        ? 'Some results were omitted; the read is incomplete'
        : 'Result completeness could not be confirmed'
    warnings.push({ ...plain, message })
  }
  const requestFailed = failures.some(({ skippedItems }) => !skippedItems)
  return { warnings, fetchFailed: failures.length > 0, requestFailed, truncated }
}

function describeFailure(failure: ProviderReadFailure): Omit<IntegrationWarning, 'providerId'> {
  const kind = classifyReadFailure(failure)
  const { skippedItems, credentialRefused, resetAt } = failure
  // A refused credential concerns more than one scope, so its scope is dropped. Failures of
  // several repositories with the same refusal then get the same message and merge into one
  // warning.
  const { providerId: _provider, ...ids } = (!credentialRefused && failure.scope) || { providerId: '' }
  const name = scopeName(ids)
  // A network failure without a cause counts as `unreachable`. For repository `a/b` the message
  // becomes `Could not read repository 'a/b': the provider server could not be reached`.
  const cause = failure.cause ?? (failure.kind === 'network' ? { reason: 'unreachable' as const } : undefined)
  const why = cause
    ? `${refusalPhrase(cause)}${cause.code ? ` (${cause.code})` : ''}`
    : providerFailureMessage(failure.message)
  return {
    message: (name || cause) && !skippedItems ? `Could not read ${name ?? 'the results'}: ${why}` : why,
    kind,
    isAuth: kind === 'auth',
    ...(name && { scope: withoutUndefined(ids) }),
    ...(cause && { cause }),
    ...(resetAt !== undefined && { resetAt }),
    ...(skippedItems && {
      unreadableItems: { keys: [...new Set(skippedItems.keys)], complete: skippedItems.complete },
    }),
  }
}

/**
 * Target keys and unreadable items stay out of the identity because `mergeWarning` joins them.
 * `JSON.stringify` writes an undefined array element as null, so each value keeps its position.
 */
function warningIdentity(warning: IntegrationWarning): string {
  const { providerId, domain, connectionId, message, kind, isAuth, scope, cause, selector, omission } = warning
  return JSON.stringify([
    [providerId, domain, connectionId, message, kind, isAuth],
    [scope?.resourceId, scope?.projectId, scope?.repositoryId],
    [cause?.reason, cause?.code, cause?.remedyUrl, selector?.kind, selector?.value],
    [omission?.kind, omission?.recovery, omission?.limit, omission?.totalCount, omission?.sort],
  ])
}

const union = (a: string[] = [], b: string[] = []) => [...new Set([...a, ...b])]

/** Appends the warning, or joins its target keys and unreadable items to those of an equal one. */
export function mergeWarning(list: IntegrationWarning[], warning: IntegrationWarning): void {
  const identity = warningIdentity(warning)
  // Comparing the messages first avoids serializing listed warnings that cannot be equal.
  const index = list.findIndex((listed) => listed.message === warning.message && warningIdentity(listed) === identity)
  const listed = list[index]
  if (!listed) return void list.push(warning)

  const [a, b] = [listed.unreadableItems, warning.unreadableItems]
  // The joined keys name every unreadable item only if both lists did. If just one warning has
  // such items, they are taken over as they are.
  const unreadableItems = a && b ? { keys: union(a.keys, b.keys), complete: a.complete && b.complete } : (a ?? b)
  const targetKeys = union(listed.targetKeys, warning.targetKeys)
  const isUnchanged =
    targetKeys.length === (listed.targetKeys?.length ?? 0) &&
    unreadableItems?.keys.length === a?.keys.length &&
    unreadableItems?.complete === a?.complete
  if (isUnchanged) return
  // Puts a new object in the same place, so the order of the list holds and the earlier warning
  // object is not changed.
  list[index] = { ...listed, ...(targetKeys.length > 0 && { targetKeys }), ...(unreadableItems && { unreadableItems }) }
}
