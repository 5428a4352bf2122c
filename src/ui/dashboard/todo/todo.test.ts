/*
 * Checks the decisions behind the to-do list by calling its functions directly, without rendering.
 * Covered are merged provider failures, the state of the list, the wording of the scope,
 * repository keys, filters that rule out a provider, and the order of actions. Shared fixtures
 * hold a plain starting case, and the table rows mostly state just what differs from it. The
 * expected texts are in English, so rewording a message breaks them.
 */
import { skippedListsNoteText, type SkippedList } from '#ui/providers/data/lists/skipped-lists.ts'
import { expect, test } from 'vitest'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderIssue } from '#common/providers/rows.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { promptPresets } from '#contract/prompts/presets.ts'
import { dashboardItemFromIssue, type DashboardItem } from '#ui/work/items/items.ts'
import { actionsForItem } from './item-actions.ts'
import { todoListState } from './list-state.ts'
import { providerFailuresFromHealth, withRepositoryReadFailures } from './read-failures.ts'
import { isProviderFilteredOut } from './todo-facets.ts'
import { repoKeyResolver, todoAllHint, todoRepoKey, todoReposRow, todoScopeDetail } from './todo-scope.ts'

/**
 * Jira is connected but absent from `health`, so it starts without a failure.
 */
const connected = (['github', 'jira'] as const).map((id) => ({ id, name: id }))
/**
 * GitHub's two lists fail differently, and only the issues kept their rows, which shows how the
 * lists are merged.
 */
const health = {
  issues: { github: { failure: 'unreachable' as const, keptRows: true as const } },
  pullRequests: { github: { failure: 'auth' as const } },
  signIn: { github: 'renewing' as const },
}
const warn = (providerId: ProviderId): ProviderWarning => ({ providerId, message: '', isAuth: true, kind: 'auth' })

test('a provider has one failure, the gravest of its lists', () => {
  const failures = providerFailuresFromHealth(connected, health)
  // Although `auth` becomes the overall kind, each list's own failure has to survive in the
  // result.
  const feeds = { issues: 'unreachable', pullRequests: 'auth' }
  expect(failures).toEqual([
    { providerId: 'github', name: 'github', kind: 'auth', feeds, pending: 'renewing', rowsKept: true },
  ])
  // `toBe` asks for the same array, not an equal one: with nothing to add, callers that compare by
  // identity see no change.
  expect(withRepositoryReadFailures(failures, undefined, connected, health)).toBe(failures)
  // Jira has no pull requests, so a warning of theirs says nothing.
  const pullRequests = { pullRequests: [], warnings: [warn('jira')] }
  expect(withRepositoryReadFailures(failures, { pullRequests }, connected, health)).toBe(failures)
  // The same warning does count for issues, and Jira is appended after GitHub.
  const issues = { issues: [], warnings: [warn('jira')] }
  expect(withRepositoryReadFailures(failures, { issues }, connected, health)).toMatchObject([
    { providerId: 'github' },
    { providerId: 'jira', kind: 'auth', rowsKept: false },
  ])
})

/**
 * The starting case for the table below; unchanged, it yields `prompt`.
 */
const calm = {
  hasUnfilteredProviderItems: false,
  everyProviderFailed: false,
  connectBranch: 'empty',
  refreshPending: false,
  introDue: false,
  groupCount: 0,
  feedLoading: false,
} as const
// Several rows set competing facts to pin down which wins: a total failure beats both the
// introduction and a pending refresh, and a visible group beats the introduction. With providers
// listed and no group left, `feedLoading` alone separates `filtered-loading` from
// `filtered-empty`.
test.each([
  [{ everyProviderFailed: true, introDue: true }, 'failed'],
  [{ everyProviderFailed: true, connectBranch: 'loading', refreshPending: true }, 'failed'],
  [{ introDue: true }, 'connect'],
  [{ connectBranch: 'noProviders' }, 'connect'],
  [{}, 'prompt'],
  [{ connectBranch: 'listed', hasUnfilteredProviderItems: true, introDue: true, groupCount: 1 }, 'list'],
  [{ connectBranch: 'listed', hasUnfilteredProviderItems: true, feedLoading: true }, 'filtered-loading'],
  [{ connectBranch: 'listed', hasUnfilteredProviderItems: true }, 'filtered-empty'],
] as const)('with %j the list is %s', (facts, expected) => {
  expect(todoListState({ ...calm, ...facts })).toBe(expected)
})

/**
 * The default of 1234 lies above the threshold of 500 for issues and also shows the thousands
 * separator in the texts.
 */
const long = (list: SkippedList['list'], repo = 'big/busy', openCount = 1234): SkippedList => ({
  providerId: 'github',
  key: repo,
  repo,
  list,
  openCount,
})

test('the scope says what it leaves out, and a choice comes first', () => {
  const skipped = [long('pullRequests'), long('issues')]
  // Three chosen repositories compete with two skipped lists; both texts must speak of the 3.
  const scope = { scope: 'everything', windowDays: 30, repos: ['a/b', 'c/d', 'e/f'] } as const
  expect(todoReposRow(t, scope.repos, skipped)).toEqual({
    value: '3 repositories',
    accessibleName: 'Repositories: 3 repositories',
  })
  expect(todoScopeDetail(t, scope, skipped)).toBe('All open ones of 3 repositories, changed in the last 30 days')
  // Both entries belong to the same repository, yet the hint says 2, because it counts lists.
  expect(todoAllHint(t, skipped)).toBe('Without a choice, 2 very long lists are left out.')
  expect(todoAllHint(t, [long('issues')])).toBe(
    'Without a choice, the issues of big/busy are left out: more than 500 are open.',
  )
  expect(skippedListsNoteText(t, [long('issues')], [])).toBe('The 1,234 open issues of big/busy are left out.')
  // Any choice of repositories silences the note, even though a list was skipped.
  expect(skippedListsNoteText(t, [long('issues')], ['a/b'])).toBe(undefined)
})

test('a repository is found under its project, also by who leaves the project out', () => {
  // The owner carries organisation and project together, so the expected key has three parts.
  const issue = { url: 'https://dev.azure.com/Acme/Web/_workitems/edit/5', repoOwner: 'Acme/Web', repoName: 'App' }
  const item = dashboardItemFromIssue(
    { providerId: 'azure', issue: { ...issue, assignees: [] } as unknown as ProviderIssue },
    [],
  )
  expect(todoRepoKey(item)).toBe('acme/web/app')
  // Builds a new resolver for each call and asks it for the same shortened key. One matching
  // project resolves it; with two, the key comes back unresolved in lower case.
  const resolve = (...keys: string[]) => repoKeyResolver(keys.map((key) => ({ key, providerId: 'azure' })))('Acme/App')
  expect(resolve('acme/web/app')).toBe('acme/web/app')
  expect(resolve('acme/web/app', 'acme/other/app')).toBe('acme/app')
})

// A label bound to GitLab rules out GitHub altogether. Excluding issues leaves nothing of Jira,
// which has no pull requests, while excluding pull requests still leaves GitHub's issues.
test.each<[string[], ProviderId, boolean]>([
  [['!provider:github'], 'github', true],
  [['provider:gitlab'], 'github', true],
  [['label@gitlab:bug'], 'github', true],
  [['!type:issue'], 'jira', true],
  [['!type:pr'], 'github', false],
  [[], 'jira', false],
])('the filters %j leave nothing of %s: %s', (filters, providerId, expected) => {
  expect(isProviderFilteredOut(filters, providerId)).toBe(expected)
})

/**
 * Holds only the fields that these cases need, hence the cast through `unknown`.
 */
const own = (reviewDecision?: string) =>
  ({ kind: 'pr', role: 'author', pr: { pullRequest: { state: 'open', reviewDecision } } }) as unknown as DashboardItem
const issue = { kind: 'issue' } as DashboardItem
// A preferred action leads only if it suits the kind of item: `default-review` on an issue gives
// way to `default-implement`. Requested changes outrank the preference, whereas an approved pull
// request lets it through.
test.each([
  ['an issue', issue, undefined, 'default-implement'],
  ['an issue with a preferred action', issue, 'default-plan', 'default-plan'],
  ['an issue whose preferred action is for pull requests', issue, 'default-review', 'default-implement'],
  ['a pull request', own(), undefined, 'default-review'],
  ['one with requested changes', own('changes_requested'), 'default-plan', 'default-address-feedback'],
  ['one that is ready', own('approved'), 'default-plan', 'default-plan'],
])('%s starts with the action that it needs', (_name, item, preferred, expected) => {
  // The same preference is set for both kinds, so a row need not say which one it means.
  const actions = { all: promptPresets, preferred: { issue: preferred, pr: preferred }, picksItself: true }
  const offered = actionsForItem(item, actions)
  expect(offered[0]?.id).toBe(expected)
  // Checks the whole offer, since an unsuitable action further down would escape the check of the
  // first one.
  expect(offered.every(({ targets }) => targets.includes(item.kind))).toBe(true)
})
