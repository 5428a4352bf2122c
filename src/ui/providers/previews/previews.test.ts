/*
 * Checks the decisions behind link previews without rendering anything or calling a back end:
 * which item an address asks for, which stored resource a link is bound to, what can be done with
 * an issue or pull request, what a review waits for and whether a worktree holds work. Each test
 * hands plain objects to one function and compares what it returns. Many fixtures are partial
 * objects cast to the full type, so a function that starts to read another field meets undefined
 * here instead of a type error.
 */
import { expect, test } from 'vitest'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { githubIssueActions, githubPullRequestManageTarget } from './github-actions.ts'
import { bindLink, type ShownLink } from './link-binding.ts'
import { previewLookupOf } from './preview-lookup.ts'
import { reviewFacetsOf } from './review-facets.ts'
import { worktreeHoldsWork } from '../uncalled/worktree-holds-work.ts'

// The expected lookups also pin how an address is normalised: "/files" and "/diff" are cut off, a
// status of merged is asked for as the state closed, and "web-7" becomes the key "WEB-7" with the
// project "WEB".
test.each<{ name: string; link: ShownLink; lookup: object | undefined }>([
  {
    name: 'a page of a pull request asks for the pull request',
    link: { url: 'https://github.com/ada/shop/pull/7/files', kind: 'pr', providerId: 'github', status: 'merged' },
    lookup: { url: 'https://github.com/ada/shop/pull/7', org: 'ada', repo: 'shop', state: 'closed' },
  },
  {
    name: 'an installation is named by the address',
    link: {
      url: 'https://git.test/bb/projects/A/repos/b/pull-requests/4/diff',
      kind: 'pr',
      providerId: 'bitbucketServer',
    },
    lookup: { url: 'https://git.test/bb/projects/A/repos/b/pull-requests/4', org: 'A', repo: 'b' },
  },
  {
    name: 'an address that tells no installation asks nobody',
    link: { url: 'https://git.test/x', kind: 'pr', providerId: 'bitbucketServer' },
    lookup: undefined,
  },
  {
    name: 'an issue of a tracker is asked for by its key',
    link: { url: 'https://linear.app/shop/issue/web-7/a-title', kind: 'issue', providerId: 'linear' },
    lookup: { identifier: 'WEB-7', project: 'WEB' },
  },
  {
    name: 'an unknown host is not asked',
    link: { url: 'https://example.com/1', kind: 'issue' },
    lookup: undefined,
  },
])('$name', ({ link, lookup }) => {
  // Both sides are wrapped in an object because toMatchObject needs one, and so a row that expects
  // undefined can share the matcher with the others. Fields that a row doesn't name are not
  // compared.
  expect({ lookup: previewLookupOf(link)?.lookup }).toMatchObject({ lookup })
})

test('a link is bound to the first resource that leads to the same item', () => {
  const url = 'https://github.com/ada/shop/pull/7'
  // Both addresses lead to pull request 7, the second through its files page. The index becomes
  // the id, so "0" is the one that must win.
  const resources = [url, `${url}/files`].map((address, index) => ({
    kind: 'link',
    linkKind: 'pr',
    id: String(index),
    url: address,
    title: 'Old',
  })) as LinkResource[]
  const binding = bindLink({ url, kind: 'pr', title: 'New' }, resources)
  // The bound resource carries the title of the link, not the stored "Old", and the second
  // resource is kept as an equivalent instead of being dropped.
  expect(binding).toMatchObject({ kind: 'bound', resource: { id: '0', title: 'New' }, equivalents: [{ id: '1' }] })
})

const connections = [{ tokenId: 'a', primary: true }]
/**
 * An open issue with a node id, which is what the actions need. Overrides are spread last, so a
 * test changes just the field it is about, even to undefined.
 */
const issue = (more: object = {}): ProviderIssueRow =>
  ({
    providerId: 'github',
    issue: { url: 'https://github.com/ada/shop/issues/3', githubIssueNodeId: 'I_3', state: 'opened', ...more },
  }) as ProviderIssueRow

test('GitHub issues offer what can be done with them, and carried rows nothing', () => {
  const actionsOf = (row: ProviderIssueRow, github = { connections }) =>
    githubIssueActions(row, github).map(({ action }) => action)
  expect(actionsOf(issue())).toEqual(['close', 'delete'])
  expect(actionsOf(issue({ state: 'closed' }))).toEqual(['reopen', 'delete'])
  // Each row has one reason to be refused: the issue is deleted, its node id is absent, or the row
  // is carried.
  const refused = [
    issue({ state: 'deleted' }),
    issue({ githubIssueNodeId: undefined }),
    { ...issue(), carried: true as const },
  ]
  expect(refused.map((row) => actionsOf(row))).toEqual([[], [], []])
  // The same issue that offered close and delete offers nothing once no connection is left to act
  // with.
  expect(actionsOf(issue(), { connections: [] })).toEqual([])
  const two = { connections: [...connections, { tokenId: 'b', primary: false }] }
  expect(githubIssueActions(issue(), two)[0]?.connectionId).toBe('')
})

test('a pull request is managed only where its address, its number and its node agree', () => {
  // The number stays 7 in each row, so a test breaks the agreement through the address or the id
  // alone.
  const row = (url: string, id = 'PR_7') =>
    ({ providerId: 'github', pullRequest: { id, number: 7, url } }) as ProviderPullRequestRow
  const github = { connections, readTokenId: 'a' }
  const url = 'https://github.com/ada/shop/pull/7'
  expect(githubPullRequestManageTarget(row(url), github)).toMatchObject({ owner: 'ada', number: 7, connectionId: 'a' })
  // One mismatch each: the address says 8 while the number is 7, the id is "7" instead of "PR_7",
  // and the host is not GitHub.
  const refused = [row('https://github.com/ada/shop/pull/8'), row(url, '7'), row('https://git.test/ada/shop/pull/7')]
  expect(refused.map((each) => githubPullRequestManageTarget(each, github))).toEqual([undefined, undefined, undefined])
})

test('a merged pull request waits for nothing, and one in the merge queue for that', () => {
  // Checks of "none" yield no facet, which is why an open pull request gives two tones below and
  // not three.
  const review = { decision: 'changes_requested', checks: 'none', mergeability: 'conflicts' } as Parameters<
    typeof reviewFacetsOf
  >[0]
  const tonesOf = (status: string, isQueued: boolean) =>
    reviewFacetsOf(review, { status, isQueued }).map(({ tone }) => tone)
  // Being queued replaces the conflict with a wait, so the second tone goes from bad to waiting,
  // while the requested changes stay bad.
  expect([tonesOf('open', false), tonesOf('open', true), tonesOf('merged', false)]).toEqual([
    ['bad', 'bad'],
    ['bad', 'waiting'],
    [],
  ])
})

const clean = { staged: [], unstaged: [], untracked: [], untrackedFolders: [], conflicted: [], ahead: 0 }
/**
 * Each row of the table is spread over this, so whatever a row leaves out counts as not known.
 */
const unknown = {
  summary: undefined,
  detected: undefined,
  detectFailed: false,
  status: undefined,
  statusError: false,
  statusUntrusted: false,
}
// Three answers are told apart: true, false and undefined for not known. One sign of work is
// enough for true even when detection failed, but false is expected only where both the detected
// commits and a clean status are given.
test.each([
  { name: 'nothing is known', facts: {}, holds: undefined },
  { name: 'only the base could not be read', facts: { detectFailed: true }, holds: undefined },
  { name: 'the summary knows changes', facts: { summary: { dirty: true } }, holds: true },
  { name: 'commits wait', facts: { detected: { ahead: 1 } }, holds: true },
  { name: 'the upstream lacks commits', facts: { detectFailed: true, status: { ...clean, ahead: 1 } }, holds: true },
  { name: 'all is clean', facts: { detected: { ahead: 0 }, status: clean }, holds: false },
])('a worktree of which $name holds work: $holds', ({ facts, holds }) => {
  expect(worktreeHoldsWork({ ...unknown, ...facts })).toBe(holds)
})
