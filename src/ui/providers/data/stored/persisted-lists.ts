/*
 * Keeps the last known issues and pull requests in localStorage, each list under its own key, and
 * reads them back row by row. A parser checks each stored row and copies only the listed fields,
 * so what lies outside the lists is lost on reading, not on writing. The functions at the end act
 * on both lists at once, so that neither outlives the other.
 */
import { isRecord } from '#common/json/read.ts'
import { normalizeIssueState } from '#common/providers/models/issue-state.ts'
import { isGitHubProvider, isProviderId } from '#common/providers/provider-ids.ts'
import type { IssuePage, PullRequestPage } from '#common/providers/read-answers.ts'
import type {
  ProviderIssue,
  ProviderIssueRow,
  ProviderPullRequest,
  ProviderPullRequestRow,
} from '#common/providers/rows.ts'
import { parseStoredIssue, parseStoredPullRequestRow } from '#common/providers/stored-rows.ts'
import { createPersistedListCache } from './persisted-list-cache.ts'

/** Who reviews and what is being checked changes too fast to be shown from an earlier day. */
const issueFields = [
  'capturedAt',
  'captureId',
  'id',
  'url',
  'identifier',
  'title',
  'description',
  'issueType',
  'assignees',
  'repoName',
  'repoOwner',
  'repoHost',
  'descriptionField',
  'providerState',
  'project',
  'syncedWith',
  'milestone',
] as const satisfies (keyof ProviderIssue)[]

/**
 * `headRepoUnknown` has to stay with `headRepo`: without it a pull request whose fork is gone
 * would look like one from the repository itself.
 */
const pullRequestFields = [
  'capturedAt',
  'captureId',
  'id',
  'title',
  'description',
  'url',
  'state',
  'repoName',
  'timestampCreatedAt',
  'number',
  'merged',
  'draft',
  'headRepo',
  'headRepoUnknown',
  'repositoryId',
  'repoOwner',
  'repoHost',
  'headBranch',
  'baseBranch',
  'baseRepoCloneHttps',
  'baseRepoCloneSsh',
  'authoredByMe',
  'milestone',
] as const satisfies (keyof ProviderPullRequest)[]

/**
 * Leaves out names whose value is undefined instead of copying them as empty keys; null, false and
 * '' are kept.
 */
const pick = <Item, Name extends keyof Item>(item: Item, names: readonly Name[]): Pick<Item, Name> =>
  Object.fromEntries(names.flatMap((name) => (item[name] === undefined ? [] : [[name, item[name]]]))) as never

/**
 * An undefined answer drops this one row, and the rest of the stored list is still used.
 */
export function parseIssueRow(value: unknown): ProviderIssueRow | undefined {
  if (!isRecord(value) || !isProviderId(value.providerId)) return undefined
  const issue = parseStoredIssue(value.issue)
  if (!issue) return undefined
  const { providerId } = value
  const { githubIssueNodeId, id, providerState, state = '' } = issue
  // The state is worked out anew from the stored text and the provider's category: no state with
  // the category DONE gives 'closed'. The node id stays only for a GitHub provider and only where
  // it equals `id`; otherwise the spread adds nothing.
  return {
    providerId,
    issue: {
      ...pick(issue, issueFields),
      state: normalizeIssueState(state, providerState?.category),
      ...(isGitHubProvider(providerId) && githubIssueNodeId === id && { githubIssueNodeId }),
    },
  }
}

export function parsePullRequestRow(value: unknown): ProviderPullRequestRow | undefined {
  const row = parseStoredPullRequestRow(value)
  return row && { providerId: row.providerId, pullRequest: pick(row.pullRequest, pullRequestFields) }
}

/**
 * A stored list counts as one complete page: 3 rows give page 1 with 3 items and nothing more to
 * load.
 */
const onePage = (count: number) => ({
  warnings: [],
  page: { currentPage: 1, itemsPerPage: count },
  hasMore: false,
})

export const persistedIssues = createPersistedListCache<ProviderIssueRow, IssuePage>({
  storageKey: 'orvane.providers.issues',
  parseRow: parseIssueRow,
  // `removeProvider` compares the origin of this address to tell one installation from another.
  urlOf: ({ issue }) => issue.url,
  toPage: (issues) => ({ issues, ...onePage(issues.length) }),
})

export const persistedPullRequests = createPersistedListCache<ProviderPullRequestRow, PullRequestPage>({
  storageKey: 'orvane.providers.pullRequests',
  parseRow: parsePullRequestRow,
  urlOf: ({ pullRequest }) => pullRequest.url,
  toPage: (pullRequests) => ({ pullRequests, ...onePage(pullRequests.length) }),
})

const persistedLists = [persistedIssues, persistedPullRequests]

/** Somebody else may have signed in. */
export const clearPersistedLists = (): void => persistedLists.forEach((list) => list.clear())

/** For a provider, or one of its installations, that the person has disconnected. */
export const removePersistedRows = (...rows: Parameters<typeof persistedIssues.removeProvider>): void =>
  persistedLists.forEach((list) => list.removeProvider(...rows))
