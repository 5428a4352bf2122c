/*
 * Tests the way from a provider's item to an action that runs on it: which branch or worktree a
 * pull request gets, which repository an issue belongs to, how links in text are shortened, which
 * sessions an action goes to and what its event reports. They call plain functions with small
 * literals and need neither a rendered page nor a backend.
 */
import { expect, test } from 'vitest'
import type { ProviderIssue, ProviderPullRequest } from '#common/providers/rows.ts'
import { promptPresets } from '#contract/prompts/presets.ts'
import { dashboardItemFromIssue } from '#ui/work/items/items.ts'
import { itemActionFiredEvent } from '#ui/work/items/item-action.ts'
import { resolveItemRepository } from '#ui/work/items/item-place.ts'
import { buildPrRepoConfig, type PrPlaceChoice } from '#ui/work/items/pr-repo-config.ts'
import { itemActionSessionTargets } from './session-targets.ts'
import { shortenItemLinks } from './shorten-item-links.ts'

/**
 * The cast allows leaving out the fields that these tests don't need.
 */
const pullRequest = {
  number: 7,
  url: 'https://github.com/ada/shop/pull/7',
  headBranch: 'wheels',
  baseBranch: 'main',
} as ProviderPullRequest
/**
 * What a case gives in `more` replaces fields of the pull request above; the host and the
 * repository stay the same.
 */
const build = (choice: PrPlaceChoice, more: Partial<ProviderPullRequest> = {}) =>
  buildPrRepoConfig({ ...pullRequest, ...more }, 'github', choice, { id: 'r', path: '/shop' })

// A pull request's own branch can be used only if it is named and its repository is known.
// Otherwise the expected result is a new branch that starts from the pull request's base, here
// "main".
test.each<{ name: string; choice: PrPlaceChoice; more?: Partial<ProviderPullRequest>; expected: object }>([
  { name: 'its branch', choice: { strategy: 'pr-branch' }, expected: { strategy: 'pr-branch', branch: 'wheels' } },
  {
    name: 'a new branch where its own is gone',
    choice: { strategy: 'pr-branch' },
    more: { headBranch: undefined } as Partial<ProviderPullRequest>,
    expected: { strategy: 'new-branch', baseBranch: 'main' },
  },
  {
    name: 'a new branch where the fork that has its own is gone',
    choice: { strategy: 'pr-branch' },
    more: { headRepoUnknown: true },
    expected: { strategy: 'new-branch', baseBranch: 'main' },
  },
  {
    name: 'a new branch from where the person wants it',
    choice: { strategy: 'new-branch', branch: 'mine', baseBranch: 'next' },
    expected: { strategy: 'new-branch', branchName: 'mine', baseBranch: 'next' },
  },
  {
    name: 'the worktree that takes its branch',
    choice: { strategy: 'replace-worktree', worktreeId: 'w', snapshotId: 's' },
    expected: { strategy: 'replace-worktree', branch: 'wheels', worktreeId: 'w', snapshotId: 's' },
  },
])('a pull request is worked on in $name', ({ choice, more, expected }) => {
  // Compares only the listed fields. The link and the number, as the text "7", have to be there
  // whichever strategy was chosen.
  expect(build(choice, more)).toMatchObject({ ...expected, prUrl: pullRequest.url, prSnapshot: { identifier: '7' } })
})

// This GitLab lives under the path "lab", which an HTTPS remote contains and an SSH remote
// doesn't. Both have to match the issue's "shop/web". The last case has only a clone of
// "shop/api", so the answer is to clone, from the issue's address without its "/-/issues/7".
test.each([
  ['its clone', 'https://git.acme.test/lab/shop/web.git', { kind: 'local', repo: { id: 'r', path: '/web' } }],
  ['its clone', 'git@git.acme.test:shop/web.git', { kind: 'local', repo: { id: 'r', path: '/web' } }],
  ['a new clone', 'git@git.acme.test:shop/api.git', { kind: 'clone', url: 'https://git.acme.test/lab/shop/web' }],
])('an issue of a GitLab under a path is worked on in %s, beside one of %s', (_, url, place) => {
  const issue: Partial<ProviderIssue> = {
    url: 'https://git.acme.test/lab/shop/web/-/issues/7',
    identifier: '7',
    title: 'Paint it',
    assignees: [],
    repoHost: 'git.acme.test',
    repoOwner: 'shop',
    repoName: 'web',
  }
  const item = dashboardItemFromIssue({ providerId: 'gitlabSelfHosted', issue: issue as ProviderIssue }, [])
  // Splits the remote into host, owner and name. The HTTPS form gives the owner "lab/shop", the
  // SSH form "shop"; the name is the last part without ".git". Each address in the table matches,
  // which the exclamation mark relies on.
  const [, host, owner, repoName] = /([\w.]+\.test)[:/](.+)\/(\w+)\.git$/.exec(url)!
  const repos = [{ id: 'r', path: '/web', remotes: [{ name: 'origin', url, host, owner, repoName }] }]
  expect(resolveItemRepository(item, { repos, reposLoading: false, hasCodeHostingProvider: true })).toEqual(place)
})

// The worktree and the head branch are given here, so it is the absent snapshot alone that makes
// it throw.
test('a worktree is never replaced in a state that nobody has seen', () => {
  expect(() => build({ strategy: 'replace-worktree', worktreeId: 'w' })).toThrow(
    "buildPrRepoConfig: 'replace-worktree' missing worktreeId/headBranch/snapshotId",
  )
})

test('addresses of linked items become their numbers, also those of their pages', () => {
  const items = [
    { identifier: '12', url: 'https://github.com/ada/shop/pull/12' },
    { identifier: 'CART-3', url: 'https://ada.atlassian.net/browse/CART-3' },
  ]
  // The first address goes on with "/files", which has to vanish with it. The second merely begins
  // like a linked one, as 123 begins with 12, and has to stay. Punctuation around an address is
  // kept.
  const text =
    'See https://github.com/ada/shop/pull/12/files. Not https://github.com/ada/shop/pull/123, but (https://ada.atlassian.net/browse/CART-3).'
  // A number gets a "#" in front, a key such as CART-3 stands as it is.
  expect(shortenItemLinks(text, items)).toBe('See #12. Not https://github.com/ada/shop/pull/123, but (CART-3).')
})

test('an action runs in the sessions of the chosen worktrees, or in new ones', () => {
  const worktrees = [{ worktreeId: 'a' }, { worktreeId: 'b' }]
  // Only worktree "a" has a session, so running in the current ones still needs a new one for "b".
  const current = new Map([['a', 's']])
  const run = (mode: 'current' | 'new', target: Parameters<typeof itemActionSessionTargets>[1]) =>
    itemActionSessionTargets(mode, target, worktrees, current)
  expect(run('current', { kind: 'all' })).toEqual([
    { kind: 'session', sessionId: 's' },
    { kind: 'new', worktreeId: 'b' },
  ])
  expect(run('new', { kind: 'one', worktreeId: 'a' })).toEqual([{ kind: 'new', worktreeId: 'a' }])
  // A chosen worktree that isn't in the list gives a new session without a worktree rather than an
  // error.
  expect(run('current', { kind: 'one', worktreeId: 'gone' })).toEqual([{ kind: 'new', worktreeId: undefined }])
})

// The first two cases share one config and differ only in the pick, which shows that a person's
// pick outranks the agent the action names. With an empty config and no pick the agent is
// inherited.
test.each([
  {
    isPicked: true,
    agentConfig: { schemaVersion: 2, presetId: 'mine', adapterId: null, accountId: null },
    expected: 'explicit-pick',
  },
  {
    isPicked: false,
    agentConfig: { schemaVersion: 2, presetId: 'mine', adapterId: null, accountId: null },
    expected: 'action-pinned',
  },
  { isPicked: false, agentConfig: {}, expected: 'inherited' },
])('the agent of a fired action is an $expected one', ({ isPicked, agentConfig, expected }) => {
  // The preset's own id is replaced by "own", which the event is expected to report as "custom".
  const request = { action: { ...promptPresets[0], id: 'own', agentConfig }, surface: 'dashboard' }
  const event = itemActionFiredEvent({ request }, { adapterId: 'a' }, isPicked, 't', 'pr')
  expect(event).toMatchObject({ agentOrigin: expected, action: 'custom', adapterId: 'a' })
})
