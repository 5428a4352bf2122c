/*
 * Checks the conversions between provider models, stored snapshots and rows, along with slot
 * cursors, read warnings and the sharing of account requests. The fixtures below are small models
 * that each test spreads and overrides, so a test shows just the members that matter to it. Times
 * are plain numbers handed in as `now`, which lets the tests on expiry and repeated refusals run
 * without waiting.
 */
import { expect, test, vi } from 'vitest'
import type { Issue } from '#common/providers/models/issue.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import { createQmApiFetch } from './account-cloud-fetch.ts'
import { toIssueRows } from './issue-rows.ts'
import { toPullRequestRows } from './pull-request-rows.ts'
import { parseSlotCursor } from './slot-cursor.ts'
import { parseStoredProvider } from './stored-providers.ts'
import { parseItemSnapshot, parseOpenSnapshot, writeItemSnapshot } from './stored-snapshots.ts'
import { lookupFailureSummary, pageReadWarnings } from './warnings.ts'

const shared = {
  provider: { id: 'github', name: 'GitHub', domain: 'github.com', icon: '' },
  id: '7',
  nodeId: 'I_7',
  title: 'Item',
  url: 'https://github.com/a/b/issues/7',
  createdDate: new Date(0),
  updatedDate: new Date(0),
  state: 'opened',
} as const
const issue: Issue = { ...shared, type: 'issue', closed: false }
const pullRequest: PullRequest = { ...shared, type: 'pullrequest', repository: { owner: 'a', repo: 'b' } }
/**
 * Id and username are equal here, so these accounts match by id as well as by name.
 */
const [ada, grace, linus] = ['ada', 'grace', 'linus'].map((username) => ({ id: username, username }))

test('an issue says only what its read fetched, in markdown', async () => {
  const models: Issue[] = [
    { ...issue, url: '  ' },
    { ...issue, projection: 'search', nodeId: '123', title: '' },
    { ...issue, projection: 'search', labels: [], assignees: [ada!], viewerUnresolved: true },
    { ...issue, assignees: [ada!], body: 'h1. Head', bodyFormat: 'jira-wiki' },
  ]
  // The model with the blank url is the one dropped, so the three rows belong to the second, third
  // and fourth models.
  const { rows, dropped } = await toIssueRows(models, 'github', { viewer: ada })
  const [bare, unresolved, mine] = rows.map((row) => row.issue)
  // The empty title falls back to the id '7'. Labels and assignees that the search did not return
  // stay undefined instead of turning into empty values.
  expect([dropped, bare?.id, bare?.title, bare?.githubIssueNodeId, bare?.labels, bare?.hasAssignees]).toEqual([
    1,
    '123',
    '7',
    undefined,
    undefined,
    undefined,
  ])
  // Ada is assigned and is passed as viewer, yet viewerUnresolved bars that fallback, so nothing
  // is claimed about her.
  expect([unresolved?.labels, unresolved?.assignedToMe, unresolved?.relationship]).toEqual([
    [],
    undefined,
    'any-assignee',
  ])
  expect([mine?.relationship, mine?.githubIssueNodeId, mine?.description.trim()]).toEqual(['assigned', 'I_7', '# Head'])
})

test.each([
  ['bitbucket', 'Mend `a < b`'],
  ['gitlab', '<p>Mend <code>a &lt; b</code></p>'],
] as const)('the text of an issue on %s is %s', async (providerId, description) => {
  const { rows } = await toIssueRows([{ ...issue, body: '<p>Mend <code>a &lt; b</code></p>' }], providerId)
  expect(rows[0]?.issue.description.trim()).toBe(description)
})

test('a work item that was written in Markdown keeps its lines, its mentions and its code', async () => {
  const body = 'Ask @<a1b2c3d4-0000-4000-8000-000000000000>\n\n- return `List<String>`\n- never `null`'
  const { rows } = await toIssueRows([{ ...issue, body }], 'azure')
  expect(rows[0]?.issue.description).toBe(body)
})

test('a reviewer stands once, in the place of the request, and the viewer not at all', () => {
  // Ada is the viewer: her request is missing from the reviewers but sets reviewRequestedFromMe.
  // Grace's review replaces her request and stays ahead of Linus.
  const reviewRequests = [grace!, ada!, linus!].map((reviewer) => ({ reviewer, state: 'REVIEW_REQUESTED' as const }))
  const latestReviews = [{ reviewer: grace!, state: 'CHANGES_REQUESTED' as const, commitOid: 'abc' }]
  expect(
    toPullRequestRows([{ ...pullRequest, reviewRequests, latestReviews }], 'github', ada).rows[0]?.pullRequest,
  ).toMatchObject({
    reviewers: [
      { username: 'grace', state: 'changes_requested', commitOid: 'abc' },
      { username: 'linus', state: 'requested' },
    ],
    reviewRequestedFromMe: true,
    changesRequestedCommitOids: ['abc'],
  })
})

test.each([
  [{ cursor: '', retryPage: 3 }, { retryPage: 3 }],
  [{ cursor: 'c', retryPage: 3, loaded: -1 }, { cursor: 'c' }],
  [
    { retryPage: 2.5, done: true, loaded: 20 },
    { done: true, loaded: 20 },
  ],
  [{ loaded: 20 }, undefined],
])('the slot %j is read as %j', (slot, expected) => {
  // A cursor wins over a retryPage, and a retryPage over done. Values that are no valid count or
  // page, such as -1 and 2.5, are ignored, and a slot left without a position is skipped.
  expect(parseSlotCursor(JSON.stringify({ v: 1, slots: { slot } })).get('slot')).toEqual(expected)
  // Another version makes the whole text unreadable, so reading starts with no slots.
  expect(parseSlotCursor(JSON.stringify({ v: 2, slots: { slot } })).size).toBe(0)
})

test('a stored item that is old or malformed is skipped alone; one bad row discards the open list', async () => {
  const now = 100_000_000
  const value = (await toIssueRows([issue], 'github')).rows[0]!.issue
  const [row] = toPullRequestRows([{ ...pullRequest, state: 'merged' }], 'github').rows
  // With this `now`, the old entry is exactly 43,200,000 ms, or twelve hours, of age and is
  // already refused. A null value is a valid record and survives, while a redirected issue does
  // not.
  const issues = [
    { key: 'issue:old', recordedAt: now - 43_200_000, value },
    { key: 'issue:moved', recordedAt: now, value: { ...value, redirectedFrom: '1' } },
    { key: 'issue:gone', recordedAt: now - 60_000, value: null },
    { key: 'issue:good', recordedAt: now, value },
  ]
  // The merged pull request was recorded at 0, which is older than the refused issue, and is still
  // kept.
  const read = parseItemSnapshot(
    writeItemSnapshot({ issues, pullRequests: [{ key: 'pr:merged', recordedAt: 0, value: row! }] }, now),
    now,
  )
  expect(read).toMatchObject({
    issues: [{ key: 'issue:gone' }, { key: 'issue:good' }],
    pullRequests: [{ key: 'pr:merged' }],
  })

  // Starts from a valid snapshot, so each case below fails because of the one member it overrides.
  const open = (raw: object) =>
    parseOpenSnapshot({ savedAt: now, raw: { pullRequestVersion: 1, pullRequests: [row], ...raw } }, now)
  expect(open({})?.pullRequests).toEqual([row])
  for (const raw of [
    { pullRequests: [row, { ...row, providerId: 'x' }] },
    { pullRequestVersion: 0 },
    { failedProviderIds: ['github'] },
  ]) {
    expect(open(raw)).toBeUndefined()
  }
})

test('a stored provider forgets its device-only connections', () => {
  const stored = {
    id: 'jira',
    name: 'Jira',
    connected: true,
    connections: [{ tokenId: 'orvane-local-1', primary: true }],
  }
  // Its only connection was device-only, so the provider is no longer connected either.
  expect(parseStoredProvider(stored)).toEqual({ ...stored, connected: false, connections: [] })
  // A connection without `primary` is malformed, and that rejects the whole provider.
  expect(parseStoredProvider({ ...stored, connections: [{ tokenId: 'a' }] })).toBeUndefined()
})

const refused = { providerId: 'github', message: 'No', kind: 'auth', isAuth: true } as const

// An unexpected gap adds 'other' only where no warning accounts for it: the unscoped refusal does,
// the one scoped to a single resource doesn't. Dropped items add 'unreadable-items'.
test.each([
  { read: { warnings: [], fetchFailed: true }, dropped: 0, kinds: [] },
  { read: { warnings: [], requestFailed: true }, dropped: 3, kinds: ['other', 'unreadable-items'] },
  { read: { warnings: [refused], unexpectedGap: true }, dropped: 0, kinds: ['auth'] },
  {
    read: { warnings: [{ ...refused, scope: { resourceId: 'acme' } }], unexpectedGap: true },
    dropped: 0,
    kinds: ['auth', 'other'],
  },
])('a page with a gap warns of $kinds', ({ read, dropped, kinds }) => {
  expect(pageReadWarnings(read, 'github', dropped).map(({ kind }) => kind)).toEqual(kinds)
})

test('a rate limit fails a whole lookup, anything else only its targets', () => {
  const own = { ...refused, targetKeys: ['a'] }
  expect(lookupFailureSummary([own])).toMatchObject({ targetFailures: [{ key: 'a', failure: 'auth' }] })
  // One rate limit among the warnings is enough to replace the failures of single targets.
  expect(lookupFailureSummary([own, { ...own, kind: 'rate-limit' }])).toEqual({ failure: 'rate-limit' })
})

test('a refused refresh is sent once a minute, and equal reads share a request', async () => {
  let now = 0
  const send = vi.fn<(path: string) => Promise<Response>>(async () => new Response('no', { status: 401 }))
  const { fetchQmApi, forgetRefusals } = createQmApiFetch(send, { scope: () => 1, now: () => now })
  const refresh = async () => (await fetchQmApi('/v1/provider-tokens/tokens/a/refresh', { method: 'post' })).text()
  // The first two calls overlap and share a request; the third comes later and gets the remembered
  // refusal. All three can read the text, although the body of one Response can be read only once.
  expect([...(await Promise.all([refresh(), refresh()])), await refresh()]).toEqual(['no', 'no', 'no'])
  expect(send).toHaveBeenCalledTimes(1)
  // At 60,000 ms the refusal has expired, which gives the second request. Forgetting refusals
  // allows the third at the same time.
  now = 60_000
  await refresh()
  forgetRefusals()
  await refresh()
  expect(send).toHaveBeenCalledTimes(3)
})
