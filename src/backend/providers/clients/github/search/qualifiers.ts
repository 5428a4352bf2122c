/** Writes search criteria as qualifiers of GitHub's issue search. No value can end its qualifier or add another one. */
import type { PullRequestState } from '#common/providers/models/pull-request.ts'
import {
  defaultSort,
  type IssueRelationship,
  type IssueSearchCriteria,
  type IssueSort,
  type PullRequestRelationship,
  type PullRequestSearchCriteria,
  type PullRequestStateFilter,
} from '#common/providers/search-criteria.ts'
import { ProviderArgumentError } from '#backend/providers/clients/core/errors.ts'

/** One of the searches whose results together answer a read. */
export interface SearchVariant {
  alias: string
  qualifiers: string[]
}

export const sortQualifiers: Partial<Record<IssueSort, string>> = {
  'updated:desc': 'sort:updated',
  'updated:asc': 'sort:updated-asc',
  'created:desc': 'sort:created-desc',
  'created:asc': 'sort:created-asc',
  'comments:desc': 'sort:comments-desc',
  'comments:asc': 'sort:comments-asc',
  'reactions:desc': 'sort:reactions-+1-desc',
  'reactions:asc': 'sort:reactions-+1-asc',
}

export const normalizeSort = (sort: IssueSort | undefined): IssueSort =>
  sort && Object.hasOwn(sortQualifiers, sort) ? sort : defaultSort

export const issueRelationships: Record<IssueRelationship, { alias: string; qualifier: string }> = {
  assigned: { alias: 'assigned', qualifier: 'assignee:@me' },
  authored: { alias: 'authored', qualifier: 'author:@me' },
  mentioned: { alias: 'mentioned', qualifier: 'mentions:@me' },
  'any-assignee': { alias: 'anyAssignee', qualifier: 'assignee:*' },
  unassigned: { alias: 'unassigned', qualifier: 'no:assignee' },
}

const pullRequestRelationships: Record<PullRequestRelationship, { prefix: string; qualifier: string }> = {
  author: { prefix: 'author', qualifier: 'author:@me' },
  assignee: { prefix: 'assignee', qualifier: 'assignee:@me' },
  'review-requested': { prefix: 'reviewRequested', qualifier: 'review-requested:@me' },
  'reviewed-by': { prefix: 'reviewedBy', qualifier: 'reviewed-by:@me' },
  mention: { prefix: 'mention', qualifier: 'mentions:@me' },
}

const pullRequestStates: Record<PullRequestStateFilter, { suffix: string; states: PullRequestState[] }> = {
  open: { suffix: 'Open', states: ['opened'] },
  closed: { suffix: 'Closed', states: ['closed'] },
  merged: { suffix: 'Merged', states: ['merged'] },
  all: { suffix: 'All', states: ['opened', 'closed', 'merged'] },
}

/** The qualifier for states; empty when every state is wanted. */
export function pullRequestStateQualifier(states: readonly PullRequestState[] = []): string {
  const [opened, closed, merged] = (['opened', 'closed', 'merged'] as const).map((state) => states.includes(state))
  if (opened && merged) {
    if (closed) return ''
    throw new Error('GitHub cannot express opened and merged as one search state qualifier')
  }
  if (closed) return opened ? 'is:unmerged' : merged ? 'is:closed' : 'is:closed is:unmerged'
  return merged ? 'is:merged' : 'is:open'
}

/** Makes a value safe for quotes. GitHub's search has no way to write a quote within them, so quotes become blanks. */
const normalizeValue = (value: string) =>
  value
    .replace(/["\\\p{Cc}]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()

/** A qualifier such as `label:"good first issue"`; none when nothing is left of the value after it was made safe. */
export function quotedQualifier(key: string, value: string | undefined): string[] {
  const text = normalizeValue(value ?? '')
  return text ? [`${key}:"${text}"`] : []
}

/**
 * The qualifier for a login, an owner or a repository. An invalid name is refused, because leaving it out would widen
 * the search.
 */
export function nameQualifier(key: string, name: string): string {
  if (!/^@?[\w./[\]-]+$/.test(name)) {
    throw new ProviderArgumentError('github', `GitHub cannot search by the name ${JSON.stringify(name)}`)
  }
  return `${key}:${name}`
}

/** The qualifier for a time. `condition` is the key with its comparison, such as `updated:>=`. */
export function timeQualifier(condition: string, time: string | undefined): string[] {
  // GitHub reads no fractions of a second.
  const text = time?.trim().replace(/\.\d+(?=Z|[+-])/, '') ?? ''
  return /^\d{4}-\d\d-\d\d(T[\d:+Z-]+)?$/.test(text) ? [`${condition}${text}`] : []
}

/** The text to search for. A word that GitHub would read as a qualifier or an operator is quoted. */
function searchText(text: string | undefined): string[] {
  const words = normalizeValue(text ?? '')
    .split(' ')
    .filter(Boolean)
  const quoted = words.map((word) => (/[:()]|^-|^(AND|OR|NOT)$/.test(word) ? `"${word}"` : word))
  return quoted.length > 0 ? [quoted.join(' ')] : []
}

const timeQualifiers = ({ updatedAfter, createdAfter }: { updatedAfter?: string; createdAfter?: string }) => [
  ...timeQualifier('updated:>=', updatedAfter),
  ...timeQualifier('created:>=', createdAfter),
]

/**
 * The qualifiers for where to search. Each of `repos` is an owner, a slash and a name. An item must lie in one of the
 * scopes, so each has a text of its own.
 */
export function scopeQualifiers({ org, repos }: { org?: string; repos?: readonly string[] }): string[] {
  if (repos?.length) return [...new Set(repos)].map((repo) => nameQualifier('repo', repo))
  return org?.trim() ? [nameQualifier('org', org.trim())] : []
}

export function buildIssueSearchQualifiers(criteria: IssueSearchCriteria, sort: IssueSort | undefined): string[] {
  const { state, labels = [] } = criteria
  const sortQualifier = sort && sortQualifiers[sort]
  return [
    'type:issue',
    ...(state === 'all' ? [] : [state === 'closed' ? 'is:closed' : 'is:open']),
    ...(criteria.includeArchived ? [] : ['archived:false']),
    ...labels.flatMap((label) => quotedQualifier('label', label)),
    ...quotedQualifier('milestone', criteria.milestone),
    ...timeQualifiers(criteria),
    ...(criteria.withoutLinkedPullRequest ? ['-linked:pr'] : []),
    ...searchText(criteria.text),
    ...(sortQualifier ? [sortQualifier] : []),
  ]
}

/** One variant for each relationship and state, since GitHub's search has no "or" between them. */
export function buildPullRequestSearchVariants(criteria: PullRequestSearchCriteria): SearchVariant[] {
  const { sort = defaultSort, draft } = criteria
  const sortQualifier = Object.hasOwn(sortQualifiers, sort) ? sortQualifiers[sort] : undefined
  if (!sortQualifier) throw new Error(`GitHub cannot order a pull request search by '${sort}'`)

  const relationships = [...new Set(criteria.relationships)].map((word) => pullRequestRelationships[word])
  const asked = new Set(criteria.states?.length ? criteria.states : (['open'] as const))
  const states = (asked.has('all') ? (['all'] as const) : [...asked]).map((word) => pullRequestStates[word])
  const shared = [
    ...(draft === undefined ? [] : [`draft:${draft}`]),
    ...(criteria.includeArchived ? [] : ['archived:false']),
    ...searchText(criteria.text),
    ...timeQualifiers(criteria),
    sortQualifier,
  ]
  return (relationships.length > 0 ? relationships : [{ prefix: 'scope', qualifier: '' }]).flatMap((relationship) =>
    states.map(({ suffix, states: wanted }) => ({
      alias: `${relationship.prefix}${suffix}`,
      qualifiers: ['is:pr', relationship.qualifier, ...pullRequestStateQualifier(wanted).split(' '), ...shared].filter(
        Boolean,
      ),
    })),
  )
}
