/*
 * Decides before a search or count is sent whether the provider can serve it, and words the
 * refusal as a warning. The check functions at the end return undefined when the request may go
 * ahead. Otherwise they hand the first refusal found to a builder, which picks its text by the
 * reason and lists what is supported instead. Counts pass the same checks as searches and then one
 * more, since several relationships rarely fit into a single number.
 */
import type { IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import type {
  IssueSearchCriteria,
  PullRequestSearchCriteria,
  RepositoriesInput,
} from '#common/providers/search-criteria.ts'
import { providerTable } from '#backend/providers/clients/facade/provider-table.ts'
import { getSupportedFilters } from './capabilities.ts'
import { callerActionWarning, unsupportedWarning, type ReadOrigin } from './read-warnings.ts'
import {
  checkIssueSearchCriteria,
  checkIssueSearchScope,
  checkPullRequestSearchCriteria,
  checkPullRequestSearchScope,
  type CriteriaRefusal,
  type ScopeRefusal,
} from './search-checks.ts'

export interface SearchRequest<Criteria> {
  repos?: RepositoriesInput
  org?: string
  criteria?: Criteria
}

export interface CountScope<Criteria> extends SearchRequest<Criteria> {
  /** A key that is unique within the request. */
  key: string
}

const supportedFlags = (flags: Record<string, boolean>) => Object.keys(flags).filter((flag) => flags[flag])

/**
 * Names both sides, so that the caller can correct the request at once. An empty list of supported
 * words reads as "none".
 */
function criteriaWarning(origin: ReadOrigin, what: string, refused: readonly string[], supported: readonly string[]) {
  const message = `'${origin.providerId}' does not support the requested ${what} (${refused.join(', ')}); supported: ${supported.join(', ') || 'none'}.`
  return unsupportedWarning(origin, message)
}

/** The warning for filters or sorts that a plain list doesn't support. */
export function unsupportedOptionsWarning(
  origin: ReadOrigin,
  what: string,
  asked: readonly string[] | undefined,
  supported: readonly string[],
): IntegrationWarning | undefined {
  // Without any asked words nothing is refused, so the result is undefined.
  const refused = asked?.filter((word) => !supported.includes(word)) ?? []
  return refused.length > 0 ? criteriaWarning(origin, what, refused, supported) : undefined
}

export function issueSearchRefusalWarning(origin: ReadOrigin, refusal: CriteriaRefusal): IntegrationWarning {
  if (refusal.reason === 'unsupported-criteria') {
    // The lists are taken out because they are printed word by word. What remains in `flags` must
    // be booleans, and a newly added one appears in the message by itself.
    const { relationships, states, sorts, ...flags } = getSupportedFilters(origin.providerId).issueSearch
    // `states` is a boolean for issues and is shown as 'state', the name under which
    // `checkIssueSearchCriteria` refuses it.
    return criteriaWarning(origin, 'issue search criteria', refusal.criteria, [
      ...relationships.map((word) => `relationships:${word}`),
      ...supportedFlags({ ...flags, state: states }),
      ...sorts.map((word) => `sort:${word}`),
    ])
  }
  // A missing search is a limit of the provider, whereas a contradiction is the caller's to
  // resolve. Hence the different kinds of warning.
  return refusal.reason === 'unsupported-search'
    ? unsupportedWarning(
        origin,
        `Filtered issue search is not supported by '${origin.providerId}'; use \`listIssuesPage\` for its own issue reads.`,
      )
    : callerActionWarning(
        origin,
        'The relationships `any-assignee` and `unassigned` are contradictory — they partition the scope between them, so no issue satisfies both; pass only one.',
      )
}

export function pullRequestSearchRefusalWarning(origin: ReadOrigin, refusal: CriteriaRefusal): IntegrationWarning {
  // The pull request check doesn't report contradictory relationships, so the other reason left is
  // the unsupported search.
  if (refusal.reason !== 'unsupported-criteria') {
    return unsupportedWarning(
      origin,
      `Filtered pull request search is not supported by '${origin.providerId}'; use \`listPullRequestsPage\` for its own pull request reads.`,
    )
  }
  const { pullRequestSearch } = getSupportedFilters(origin.providerId)
  const { relationships, states, sorts, repositoryScope, organizationScope, ...flags } = pullRequestSearch
  // One entry for each label, with its words joined: 'open' and 'merged' become
  // 'states:open|merged'. An empty list gives no entry.
  const choice = (label: string, words: string[]) => (words.length > 0 ? [`${label}:${words.join('|')}`] : [])
  // The scopes are listed as well, because `scopeRefusalWarning` sends refused scopes through
  // here.
  return criteriaWarning(origin, 'pull request search criteria', refusal.criteria, [
    ...choice('relationships', relationships),
    ...choice('states', states),
    ...supportedFlags({ ...flags, 'repository scope': repositoryScope, 'organization scope': organizationScope }),
    ...choice('sorts', sorts),
  ])
}

export function unusableScopeMessage(what: string, values: readonly string[], prefix?: string): string {
  // Quoting as JSON makes the offending character visible: a tab inside a name appears as \t, and
  // a quote is escaped.
  const names = values.map((value) => JSON.stringify(value)).join(', ')
  return `${prefix ? `${prefix}: ` : ''}The requested ${what} (${names}) cannot be used as given: a scope name cannot contain quotes, or an inner space or control character, which a query would drop or read as a second qualifier — searching a different scope, or none. Pass the scope exactly as the provider names it.`
}

/**
 * Each text ends the sentence about an unscoped search, including its full stop. The one for
 * issues rules out the two words that `checkIssueSearchScope` doesn't accept as a scope.
 */
const scopingAdvice = {
  issue: 'a relationship to the current user. `any-assignee` and `unassigned` are not scopes.',
  pullRequest: 'at least one current-user relationship.',
}

/**
 * The warning for a refused scope. `subject` begins its sentence, such as "Issue search" or "Issue count scope 'mine'".
 */
export function scopeRefusalWarning(
  origin: ReadOrigin,
  kind: keyof typeof scopingAdvice,
  subject: string,
  refusal: ScopeRefusal,
) {
  switch (refusal.reason) {
    case 'repo-ids':
      return callerActionWarning(
        origin,
        `${subject} cannot be scoped by repository id; pass repository descriptors (namespace + name) instead.`,
      )
    case 'unscoped':
      return callerActionWarning(origin, `${subject} is unscoped; pass \`repos\`, \`org\`, or ${scopingAdvice[kind]}`)
    case 'unusable-scope':
      return callerActionWarning(origin, unusableScopeMessage('scopes', refusal.scopes, subject))
    // Leaves the two unsupported scopes, which arise for pull requests only. That is why the pull
    // request wording fits whatever `kind` says.
    default: {
      const word = refusal.reason === 'unsupported-repository-scope' ? 'repositoryScope' : 'organizationScope'
      return pullRequestSearchRefusalWarning(origin, { reason: 'unsupported-criteria', criteria: [word] })
    }
  }
}

/**
 * With 5 assigned and 4 authored issues, 2 of them both, adding separate counts gives 9, though
 * only 7 issues match.
 */
const severalRelationshipsMessage = (subject: string) =>
  `${subject} requests several relationships, which a single count can't express (they are OR-ed, so overlapping matches would be double-counted); pass one scope per relationship.`

/**
 * Criteria are checked before the scope, so with both at fault the caller hears of the criteria.
 * `subject` lets a count name its own scope in the messages about scopes.
 */
export function checkIssueSearch(
  origin: ReadOrigin,
  { repos, org, criteria }: SearchRequest<IssueSearchCriteria>,
  subject = 'Issue search',
) {
  const refusal = checkIssueSearchCriteria(origin.providerId, criteria)
  if (refusal) return issueSearchRefusalWarning(origin, refusal)
  const verdict = checkIssueSearchScope(origin.providerId, repos, org, criteria)
  // An accepted verdict has an undefined `reason`, which becomes the result. The verdict's `repos`
  // are not passed on.
  return verdict.reason && scopeRefusalWarning(origin, 'issue', subject, verdict)
}

export function checkPullRequestSearch(
  origin: ReadOrigin,
  { repos, org, criteria }: SearchRequest<PullRequestSearchCriteria>,
) {
  const refusal = checkPullRequestSearchCriteria(origin.providerId, criteria)
  if (refusal) return pullRequestSearchRefusalWarning(origin, refusal)
  const verdict = checkPullRequestSearchScope(origin.providerId, repos, org, criteria)
  return verdict.reason && scopeRefusalWarning(origin, 'pullRequest', 'Pull request search', verdict)
}

export function checkIssueCountScope(
  origin: ReadOrigin,
  scope: CountScope<IssueSearchCriteria>,
): IntegrationWarning | undefined {
  const subject = `Issue count scope '${scope.key}'`
  // The set ignores repetition: 'assigned' given twice is still one relationship. Missing criteria
  // give an empty set.
  const hasSeveral = new Set(scope.criteria?.relationships).size > 1
  // The limit on relationships comes last, so it is reported only for a scope that would be valid
  // as a search.
  return (
    checkIssueSearch(origin, scope, subject) ??
    (hasSeveral ? callerActionWarning(origin, severalRelationshipsMessage(subject)) : undefined)
  )
}

export function checkPullRequestCountScope(
  origin: ReadOrigin,
  { key, repos, org, criteria }: CountScope<PullRequestSearchCriteria>,
): IntegrationWarning | undefined {
  const subject = `Pull request count scope '${key}'`
  // The scope comes before the criteria here, the reverse of `checkPullRequestSearch`. With both
  // at fault, the caller gets the warning that names the count's key.
  const verdict = checkPullRequestSearchScope(origin.providerId, repos, org, criteria)
  if (verdict.reason) return scopeRefusalWarning(origin, 'pullRequest', subject, verdict)
  const refusal = checkPullRequestSearchCriteria(origin.providerId, criteria)
  if (refusal) return pullRequestSearchRefusalWarning(origin, refusal)
  // None or one relationship can be counted anywhere; several need a provider whose table entry
  // says so.
  const isCountable =
    new Set(criteria?.relationships).size <= 1 || providerTable[origin.providerId].countsSeveralRelationships
  // Reported as unsupported, and not as the caller's mistake as for issues, because it depends on
  // the provider.
  return isCountable ? undefined : unsupportedWarning(origin, severalRelationshipsMessage(subject))
}
