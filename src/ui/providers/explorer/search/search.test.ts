/*
 * Checks how the explorer's searches are built, cancelled and judged. Most tests hand plain
 * objects to functions and compare the answers; only the test of cancelling needs a fake client
 * and a promise that it settles itself. Shared fixtures describe a valid starting point, and a
 * test spreads its own change over them, so that the change explains the outcome. The later tests
 * cover failures, what the list shows, and whether a stored choice still fits the connections at
 * hand.
 */
import { expect, test, vi } from 'vitest'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { PullRequestCapabilities } from '#common/providers/read-answers.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { needsConfirmation, scopeConnectionKey } from '../scope/repo-scope.ts'
import { repositoryKey } from '../scope/repository-key.ts'
import { restoreNarrowing, storeNarrowing } from '../scope/stored-project.ts'
import { noNarrowing } from '../scope/tracker-projects.ts'
import { firstReads } from './closed-pull-requests.ts'
import type { ReadPage } from './explorer-read.ts'
import { explorerHealth, failureSummary } from './health.ts'
import { listState } from './list-state.ts'
import { searchPullRequestsCancellable } from './search-queries.ts'
import { buildTextSearchRequest } from './text-search.ts'

/**
 * Describes a host that searches open pull requests by text but knows no repository or
 * organization scope. Cases about closed states or repositories must widen it.
 */
const capabilities: PullRequestCapabilities = {
  relationships: ['authored', 'assigned', 'review-requested'],
  states: ['open'],
  text: true,
  updatedAfter: true,
  createdAfter: true,
  includeArchived: true,
  draft: true,
  repositoryScope: false,
  organizationScope: false,
}
const repos = [{ owner: 'ada', name: 'shop' }]
/**
 * Valid as it stands, so a refusal in the table below comes from the row's change. The stray
 * spaces in the text are there for the test of normalizing.
 */
const search = {
  text: ' cart   wheel ',
  providerId: 'github' as const,
  capabilities,
  visibility: 'mine' as const,
  repos: [],
  requireRepoScope: false,
}

// The rows follow the order of the checks, where the first that fails gives the reason. 257
// characters are one more than the longest text of 256. Repository visibility without repositories
// fails before the host's abilities are asked about; with repositories it gets as far as the
// missing repository scope. The closed case offers closed but not merged, and a closed search
// needs both.
test.each([
  { change: { text: 'https://github.com/ada/shop/pull/1' }, reason: 'the text is empty, a URL, or unsearchable' },
  { change: { text: 'x'.repeat(257) }, reason: 'the text is empty, a URL, or unsearchable' },
  { change: { requireRepoScope: true }, reason: 'the active repository scope has no searchable owner/name' },
  {
    change: { visibility: 'repository' as const },
    reason: 'repository visibility requires a repository or organization scope',
  },
  { change: { visibility: 'repository' as const, repos }, reason: 'the provider cannot express a repository scope' },
  {
    change: { capabilities: { ...capabilities, states: [] } },
    reason: 'the provider cannot express the open state set',
  },
  {
    change: {
      state: 'closed' as const,
      capabilities: { ...capabilities, states: ['open' as const, 'closed' as const] },
    },
    reason: 'the provider cannot express the closed state set',
  },
  {
    change: { capabilities: { ...capabilities, relationships: ['authored' as const] } },
    reason: 'the provider cannot express the visible relationship set',
  },
])('$reason', ({ change, reason }) => {
  expect(buildTextSearchRequest({ ...search, ...change })).toEqual({ unsupported: reason })
})

test('a text is searched for among open pull requests that concern the person', () => {
  // The text is trimmed and its runs of spaces shrink to one. With no repositories given, the
  // request has no repos at all rather than an empty list.
  expect(buildTextSearchRequest(search)).toEqual({
    request: {
      providerId: 'github',
      criteria: { relationships: ['authored', 'assigned', 'review-requested'], states: ['open'], text: 'cart wheel' },
    },
  })
})

test('closed pull requests are searched for where a host can, and else listed for each repository and state', () => {
  const states = ['open', 'closed', 'merged'] as const
  const scope = { providerId: 'bitbucket' as const, repos }
  const offered = { ...capabilities, states: [...states], repositoryScope: true }
  // One search covers both states, because the host offers closed and merged as well as a
  // repository scope.
  expect(firstReads(scope, 'repository', offered)).toMatchObject([
    { search: { repos, criteria: { states: ['closed', 'merged'] } } },
  ])
  const filter = { providerId: 'bitbucket', org: 'ada', repo: 'shop' }
  // Null capabilities rule out a search, so one repository and two states make two lists.
  expect(firstReads(scope, 'mine', null).map(({ list }) => list)).toEqual([
    { filter, state: 'closed', visibility: 'mine' },
    { filter, state: 'merged', visibility: 'mine' },
  ])
  const inProject = { providerId: 'azure' as const, repos: [{ owner: 'acme/Web', name: 'app' }] }
  // For this provider the owner holds two names: acme/Web is split into the organization acme and
  // the project Web.
  expect(firstReads(inProject, 'repository', null)[0]?.list?.filter).toEqual({
    providerId: 'azure',
    org: 'acme',
    project: 'Web',
    repo: 'app',
  })
})

test('a search that nobody waits for is cancelled by its own id', async () => {
  // Stays unsettled until the test resolves it, so the abort arrives while the search is still
  // running.
  const answer = Promise.withResolvers<unknown>()
  const searchPullRequests = vi.fn<(options: { readId: string }) => Promise<unknown>>(() => answer.promise)
  const cancelPullRequestSearch = vi.fn<(readId: string) => Promise<void>>(async () => {})
  const client = { provider: { searchPullRequests, cancelPullRequestSearch } } as never as BackendClient
  const waiting = new AbortController()
  const options = { request: { providerId: 'github' as const } }
  const search = searchPullRequestsCancellable(client, options, waiting.signal)
  // The search was sent before the first await, and abort runs its listeners at once. The cancel
  // call can therefore be checked on the next line without waiting.
  waiting.abort()
  expect(cancelPullRequestSearch).toHaveBeenCalledWith(searchPullRequests.mock.calls[0]![0].readId)
  // Answers the way a cancelled search does, which must become a silent rejection and not an empty
  // page.
  answer.resolve({ cancelled: true, pullRequests: [] })
  await expect(search).rejects.toMatchObject({ silent: true })
  // The signal has aborted by now, so this second search must fail before it reaches the provider.
  // The call count below proves it.
  await expect(searchPullRequestsCancellable(client, options, waiting.signal)).rejects.toThrow('abort')
  expect(searchPullRequests).toHaveBeenCalledOnce()
})

/**
 * The keys of tokens are token ids and the values their installations; an undefined one leaves the
 * installation out. The first key becomes the token that is read with.
 */
const provider = (id: ProviderSummary['id'], tokens: Record<string, string | undefined> = {}): ProviderSummary => ({
  id,
  name: id,
  connected: true,
  connections: Object.entries(tokens).map(([tokenId, installation]) => ({
    tokenId,
    primary: true,
    ...(installation && { installation }),
  })),
  readTokenId: Object.keys(tokens)[0]!,
})

/**
 * Without a scope the warning concerns the provider as a whole, with one only that resource.
 * isAuth stays false throughout, so the cases differ by kind and scope alone.
 */
const warning = (kind: string, scope?: { resourceId: string }) => ({
  providerId: 'github' as const,
  message: '',
  isAuth: false,
  kind,
  ...(scope && { scope }),
})

// The count holds only failures that can be named. A read that was rejected without a warning has
// therefore failed with a count of 0, while a refused search or a scoped warning is no failure.
test.each<{ name: string; page: Partial<ReadPage>; rejected?: boolean; failed: boolean; count: number }>([
  { name: 'a refused token', page: { warnings: [warning('auth')] }, failed: true, count: 1 },
  {
    name: 'what one organization keeps from the person',
    page: { warnings: [warning('auth', { resourceId: 'acme' })] },
    failed: false,
    count: 0,
  },
  { name: 'a search that was refused', page: { refused: true, warnings: [warning('auth')] }, failed: false, count: 0 },
  { name: 'a failure without a name', page: { fetchFailed: true }, rejected: true, failed: true, count: 0 },
  {
    name: 'some items that could not be read',
    page: { warnings: [warning('unreadable-items')] },
    failed: false,
    count: 0,
  },
])('$name: failed $failed', ({ page, rejected = false, failed, count }) => {
  // A rejected read has to be reported twice: in the read itself and to the summary as isFailed.
  const read = { pages: [{ warnings: [], hasMore: false, ...page }], rejected }
  const health = explorerHealth([provider('github')], () => read)
  expect(failureSummary(health, { isFailed: rejected, namesProviders: false })).toEqual({ failed, namedCount: count })
})

test('a host that gives only so many results of a search has not failed', () => {
  // The host gives 1000 of 1500 results, a limit of its own. That makes the read neither failed
  // nor partial, whereas an unreadable item beside it does make it partial.
  const limited = { ...warning('other'), omission: { kind: 'provider-limit' as const, limit: 1000, totalCount: 1500 } }
  const healthOf = (...warnings: ProviderWarning[]) =>
    explorerHealth([provider('github')], () => ({ pages: [{ warnings, hasMore: true }], rejected: false }))
  expect(healthOf(limited)).toMatchObject({ failures: [], partial: [] })
  expect(healthOf(limited, warning('unreadable-items')).partial).toHaveLength(1)
})

test('rows that are there show, whoever has failed', () => {
  // Loading and a failure are both set on purpose: a single row outweighs them. Only without rows,
  // and once loading has ended, does the failure show.
  const facts = {
    hasScope: true,
    expensiveCount: undefined,
    isCounting: false,
    rowCount: 1,
    hiddenCount: 0,
    isLoading: true,
    isRefused: false,
    failure: { failed: true, namedCount: 1 },
  }
  expect(listState(facts)).toEqual({ state: 'rows' })
  expect(listState({ ...facts, rowCount: 0, isLoading: false })).toEqual({ state: 'provider-failure', count: 1 })
  // They might turn out to be too many, and vanish.
  expect(listState({ ...facts, isCounting: true })).toEqual({ state: 'loading' })
})

test('repositories that were chosen under another connection are asked about', () => {
  const installation = 'https://github.example.com'
  const scope = {
    mode: 'custom' as const,
    repos: new Set([repositoryKey({ owner: 'ada', name: 'shop', installation })]),
  }
  const before = provider('githubEnterprise', { one: installation })
  // Remembers the connection that was in use when the repositories were chosen.
  const identity = { providerId: before.id, connectionKey: scopeConnectionKey(scope, before)! }
  expect(needsConfirmation(scope, identity, before)).toBe(false)
  // The installation is the same but the token is another, and that alone calls for a
  // confirmation.
  expect(needsConfirmation(scope, identity, provider('githubEnterprise', { two: installation }))).toBe(true)
  // Two connections to one installation leave it open which of them is meant, so there is no key.
  const both = provider('githubEnterprise', { one: installation, two: installation })
  expect(scopeConnectionKey(scope, both)).toBeUndefined()
})

test('the project of a Jira Server comes back with the connection that listed it', () => {
  const installation = 'https://jira.example.com'
  const narrowing = {
    ...noNarrowing,
    filter: { project: 'SHOP', org: 'jira.example.com', installation },
    jiraProjectPicked: true,
  }
  const before = provider('jiraServer', { one: installation })
  // The trip through JSON gives the value the form it has when it is read back from storage.
  const stored: unknown = JSON.parse(JSON.stringify(storeNarrowing(narrowing, before)))
  expect(restoreNarrowing(stored, before)).toEqual(narrowing)
  // Another token for the same installation and another installation under the same token both
  // void the stored project.
  for (const now of [{ two: installation }, { one: 'https://other.example.com' }])
    expect(restoreNarrowing(stored, provider('jiraServer', now))).toEqual(noNarrowing)
  expect(restoreNarrowing(storeNarrowing(noNarrowing, before), before)).toEqual(noNarrowing)
})
