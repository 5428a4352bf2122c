import { expect, onTestFinished, test, vi } from 'vitest'
import type { PrWatchBaseline } from '#common/tasks/link-facts.ts'
import type { LinkSnapshot } from './links.ts'
import { matchLinearSyncedIssues } from './linked-issues.ts'
import type { PrLinkChange } from './task-links.ts'
import { openTestDatabase } from './testing/test-database.ts'
import { testLinkRules } from './testing/test-link-rules.ts'

const issue = (number: number, repo = 'me/app') => `https://github.test/${repo}/issues/${number}`
const pull = (number: number) => `https://github.test/me/app/pull/${number}`
const github = { provider: 'github' } as const
const system = { addedBy: 'system' } as const

function openLinks(...taskIds: string[]) {
  const fixture = openTestDatabase({ linkRules: testLinkRules })
  fixture.addTasks(...taskIds)
  const urlsOf = (taskId: string) => fixture.database.listTaskLinks(taskId).map(({ link }) => link.url)
  return { fixture, database: fixture.database, urlsOf, [Symbol.dispose]: () => fixture[Symbol.dispose]() }
}

test('a task holds an item once, under one spelling of its address', () => {
  using links = openLinks('t', 'u')
  const { database } = links
  expect(database.attachTaskLink('t', { url: ` HTTPS://me:secret@GitHub.test/me/app/issues/1 `, ...github })).toBe(true)
  expect(database.attachTaskLink('t', { url: issue(1), ...github, kind: 'issue' })).toBe(false)
  const [binding] = database.listTaskLinks('t')
  expect(binding).toMatchObject({
    link: { url: issue(1), kind: 'issue', syncedAt: null },
    addedBy: 'user',
    sessionId: null,
  })

  expect(database.setLinkBindingState('t', binding!.id, 'archived')).toBe(true)
  expect(database.attachTaskLink('t', { url: issue(1), ...github })).toBe(false)
  expect(database.setLinkBindingState('u', binding!.id, 'live')).toBe(false)
  expect(database.restoreTaskLinkBindings('t', [binding!.id])).toEqual({ live: [binding!.id], changed: true })
  expect(database.restoreTaskLinkBindings('t', [binding!.id])).toEqual({ live: [], changed: false })
  expect(database.listTaskLinks('t')).toMatchObject([{ bindingState: 'live', bindingStateAt: null }])
  expect(() => database.attachTaskLink('t', { url: ' ' })).toThrow('attachTaskLink: a non-empty url is required')

  const pr = { url: pull(2), providerId: 'github', identifier: '2', scopeRepoId: 'r' }
  expect([
    database.addTaskPrLink('t', pr),
    database.addTaskPrLink('t', pr),
    database.addTaskPrLink('gone', pr),
  ]).toEqual([true, false, false])
  expect(database.listTaskLinks('t')[1]).toMatchObject({
    addedBy: 'agent',
    scopeRepoId: 'r',
    link: { identifier: '2' },
  })
  expect(links.urlsOf('u')).toEqual([])
})

test('a task keeps the time of its last work when its pull request is found', () => {
  using links = openLinks('t')
  const { database } = links
  const { updatedAt } = database.getTask('t')!
  const add = (number: number, provenance: { addedBy: 'system' | 'user' }) =>
    database.addTaskPrLink('t', {
      url: pull(number),
      providerId: 'github',
      identifier: null,
      scopeRepoId: 'r',
      provenance,
    })
  vi.useFakeTimers({ now: Date.parse(updatedAt) + 1000 })
  onTestFinished(() => void vi.useRealTimers())
  expect(add(1, system)).toBe(true)
  expect(database.getTask('t')).toMatchObject({ updatedAt })
  expect(add(2, { addedBy: 'user' })).toBe(true)
  expect(database.getTask('t')!.updatedAt > updatedAt).toBe(true)
})

const known = {
  title: 'Old',
  state: 'OPEN',
  githubIssueNodeId: 'N1',
  githubIssueReadGeneration: 3,
  capturedAt: 1000,
  captureId: 'c',
} satisfies LinkSnapshot

test.each<{
  name: string
  snapshot: LinkSnapshot
  fence?: [key: string, generation: number, deleted?: boolean]
  refused: boolean
}>([
  { name: 'a later read of the same issue', snapshot: { ...known, githubIssueReadGeneration: 4 }, refused: false },
  {
    name: 'a read that began before the issue was written',
    snapshot: { ...known, githubIssueReadGeneration: 4 },
    fence: ['node:github.test:N1', 5],
    refused: true,
  },
  {
    name: 'a read of a deleted issue',
    snapshot: { ...known, githubIssueReadGeneration: 9 },
    fence: ['node:github.test:N1', 5, true],
    refused: true,
  },
  { name: 'a read without the known node', snapshot: { title: 'x', state: 'OPEN' }, refused: true },
  {
    name: 'an earlier read that shows another issue',
    snapshot: { ...known, githubIssueNodeId: 'N2', githubIssueReadGeneration: 2, capturedAt: 2000 },
    refused: true,
  },
  {
    name: 'another issue, captured later',
    snapshot: { ...known, githubIssueNodeId: 'N2', capturedAt: 2000 },
    refused: false,
  },
  {
    name: 'another issue, captured at the same time by the same read',
    snapshot: { ...known, githubIssueNodeId: 'N2' },
    refused: false,
  },
  {
    name: 'another issue, captured at the same time by another read',
    snapshot: { ...known, githubIssueNodeId: 'N2', captureId: 'd' },
    refused: true,
  },
  {
    name: 'another issue, captured earlier',
    snapshot: { ...known, githubIssueNodeId: 'N2', capturedAt: 999 },
    refused: true,
  },
  {
    name: 'another issue, captured at no possible time',
    snapshot: { ...known, githubIssueNodeId: 'N2', capturedAt: 8_640_000_000_000_001 },
    refused: false,
  },
])('what the system read of an issue that is known: $name', ({ snapshot, fence, refused }) => {
  using links = openLinks('t', 'u', 'v')
  const { database } = links
  database.attachTaskLink('t', { url: issue(1), ...github, snapshot: known })
  if (fence) database.raiseIssueFence([fence[0]], fence[1], fence[2])
  expect(database.attachTaskLink('u', { url: issue(1), ...github, snapshot }, system)).toBe(!refused)
  expect(database.refreshLinkSnapshot('issue', issue(1), 'github', { ...snapshot, title: 'New' })).toEqual(
    refused ? [] : ['t', 'u'],
  )
  expect(database.attachTaskLink('v', { url: issue(1), ...github, snapshot })).toBe(true)
})

test('a snapshot replaces what it read and leaves the rest', () => {
  using links = openLinks('t')
  const { database } = links
  const changes: PrLinkChange[] = []
  database.setPrLinkListener((change) => changes.push(change))
  const first = {
    identifier: '7',
    title: 'Title',
    state: 'OPEN',
    headSha: 'a',
    checks: 'failure',
    reviewsBy: ['ann'],
    changesRequestedBy: ['ann'],
    failedChecks: [{ id: '1', name: 'lint', conclusion: 'failure', hasLog: true }],
    mergeQueue: { status: 'queued', position: 2 },
    mergeability: 'mergeable',
  } satisfies LinkSnapshot
  database.attachTaskLink('t', { url: pull(7), ...github, snapshot: { ...first, capturedAt: 5000 } })
  const read = () => database.listTaskLinks('t')[0]!.link
  expect(read()).toMatchObject({
    ...first,
    checksHeadSha: 'a',
    failedChecksHeadSha: 'a',
    syncedAt: new Date(5000).toISOString(),
  })

  expect(
    database.refreshLinkSnapshot('pr', pull(7), 'github', { capturedAt: 4000, title: 'Late', state: 'OPEN' }),
  ).toEqual([])
  expect(database.refreshLinkSnapshot('pr', pull(7), 'github', { ...first, capturedAt: 6000 })).toEqual([])
  expect(read()).toMatchObject({ title: 'Title', syncedAt: new Date(6000).toISOString() })

  expect(
    database.refreshLinkSnapshot('pr', pull(7), 'github', { capturedAt: 7000, state: 'OPEN', headSha: 'b' }),
  ).toEqual(['t'])
  expect(read()).toMatchObject({
    title: 'Title',
    headSha: 'b',
    checks: 'failure',
    checksHeadSha: 'a',
    failedChecks: first.failedChecks,
    reviewsBy: null,
    changesRequestedBy: [],
    mergeability: null,
  })
  database.refreshLinkSnapshot('pr', pull(7), 'github', {
    capturedAt: 8000,
    state: 'MERGED',
    merged: true,
    closedAt: 'now',
    checks: 'success',
  })
  expect(read()).toMatchObject({
    merged: true,
    closedAt: 'now',
    checksHeadSha: 'b',
    failedChecks: [],
    mergeQueue: null,
  })
  expect(
    changes.map(({ factsMoved, before, after }) => [factsMoved, before.headSha, after.headSha, after.state]),
  ).toEqual([
    [false, 'a', 'a', 'OPEN'],
    [true, 'a', 'b', 'OPEN'],
    [true, 'b', 'b', 'MERGED'],
  ])
  expect(changes[0]).toMatchObject({ taskIds: ['t'], repoIds: new Map([['t', null]]) })

  links.fixture.sql(
    `UPDATE links SET merge_queue = '{"status":"removed","reason":"?"}', failed_checks = '[{"id":"1"}, 5]', checks = 'odd'`,
  )
  expect(read()).toMatchObject({ mergeQueue: null, failedChecks: [], checks: null })
})

test('what one task learns of a pull request is passed on for the others that hold it', () => {
  using links = openLinks('t', 'u')
  const { database } = links
  database.attachTaskLink('t', { url: pull(7), ...github, snapshot: { state: 'OPEN' } })
  const changes: PrLinkChange[] = []
  database.setPrLinkListener((change) => changes.push(change))
  database.attachTaskLink('u', { url: pull(7), ...github, snapshot: { state: 'MERGED', merged: true } })
  expect(changes).toMatchObject([
    { factsMoved: true, taskIds: ['t'], before: { state: 'OPEN' }, after: { state: 'MERGED' } },
    { factsMoved: false, taskIds: ['u'], before: { state: 'MERGED' } },
  ])
})

test('another issue at a known address inherits nothing', () => {
  using links = openLinks('t')
  const { database } = links
  const moved = { movedTo: { url: issue(9), identifier: '9' }, projectName: 'app' }
  database.attachTaskLink('t', {
    url: issue(1),
    ...github,
    snapshot: { ...known, ...moved, providerState: { category: 'done' } },
  })
  expect(database.listTaskLinks('t')[0]!.link).toMatchObject({ ...moved, state: 'done' })
  const other = {
    title: 'Other',
    state: 'OPEN',
    githubIssueNodeId: 'N2',
    githubIssueReadGeneration: 4,
    capturedAt: 2000,
  }
  expect(database.refreshLinkSnapshot('issue', issue(1), 'github', other)).toEqual(['t'])
  expect(database.listTaskLinks('t')[0]!.link).toMatchObject({
    title: 'Other',
    movedTo: null,
    projectName: null,
    state: 'open',
  })
})

const movedTo = (number: number) => ({ title: 'x', movedTo: { url: issue(number), identifier: String(number) } })

test('the user finds a moved issue once: what the system added beside it is folded away', () => {
  using links = openLinks('set-aside', 'both-system', 'user-too')
  const { database, urlsOf } = links
  const folded: string[][] = []
  database.setMovedIssueFoldListener((taskIds) => folded.push(taskIds))
  const add = (taskId: string, number: number, by: 'user' | 'system') =>
    database.attachTaskLink(taskId, { url: issue(number), ...github }, { addedBy: by })
  add('set-aside', 1, 'user')
  database.setLinkBindingState('set-aside', database.listTaskLinks('set-aside')[0]!.id, 'archived')
  links.fixture.sql(`UPDATE task_links SET binding_state_at = '2020'`)
  add('set-aside', 2, 'system')
  add('both-system', 1, 'system')
  add('both-system', 2, 'system')
  add('user-too', 2, 'user')
  add('user-too', 1, 'system')
  expect(folded).toEqual([])

  database.refreshLinkSnapshot('issue', issue(1), 'github', movedTo(2))
  expect([urlsOf('set-aside'), urlsOf('both-system'), urlsOf('user-too')]).toEqual([[issue(1)], [issue(1)], [issue(2)]])
  expect(folded.flat().sort()).toEqual(['both-system', 'set-aside', 'user-too'])

  expect(database.holdsIssueMovedTo('set-aside', 'github', issue(2))).toBe(true)
  expect([add('set-aside', 2, 'system'), add('set-aside', 2, 'user')]).toEqual([false, true])
  expect(database.listIssueMoves()).toEqual([{ providerId: 'github', url: issue(2), redirectedFrom: '1' }])
})

test('only the user and agents take over issues that the system added', () => {
  using links = openLinks('t')
  const { database } = links
  database.attachTaskLink('t', { url: issue(1), ...github }, system)
  database.attachTaskLink('t', { url: pull(2), ...github }, system)
  const ids = database.listTaskLinks('t').map(({ id }) => id)
  expect(database.claimSystemIssueBindings('t', ids, system)).toBe(0)
  expect(database.claimSystemIssueBindings('t', ids, { addedBy: 'agent', sessionId: 's' })).toBe(1)
  expect(database.listTaskLinks('t')).toMatchObject([{ addedBy: 'agent', sessionId: 's' }, { addedBy: 'system' }])
})

test('an address finds its tasks, also one to which an issue has moved', () => {
  using links = openLinks('old', 'new', 'archived', 'note')
  const { database, fixture } = links
  for (const taskId of ['old', 'archived']) database.attachTaskLink(taskId, { url: issue(1), ...github })
  database.attachTaskLink('new', { url: issue(2), ...github })
  database.refreshLinkSnapshot('issue', issue(1), 'github', movedTo(2))
  database.attachTaskLink('new', { url: pull(3), ...github })
  database.addTaskFile({ taskId: 'note', kind: 'markdown', content: `URL: ${issue(2)}\nmore` })
  database.archiveTask('archived')
  fixture.sql(`UPDATE tasks SET updated_at = CASE id WHEN 'archived' THEN '4' WHEN 'new' THEN '3' ELSE '2' END`)

  expect(database.listTasksForLink(issue(2).toUpperCase().replace('HTTPS', 'https'))).toEqual(['new', 'old'])
  expect(database.listTasksForLink(issue(2), 'gitlab')).toEqual([])
  expect(database.listTasksForLink(' ')).toEqual([])

  const history = (urls: string[], originalAddressesOnly?: boolean) =>
    [...database.getLinkedTaskHistory('issue', urls, { originalAddressesOnly })].map(([url, tasks]) => [
      url,
      ...tasks.map(({ id }) => id),
    ])
  expect(history([issue(2), issue(1), issue(2)])).toEqual([
    [issue(2), 'new', 'old', 'note', 'archived'],
    [issue(1), 'old', 'archived'],
  ])
  expect(history([issue(2)], true)).toEqual([[issue(2), 'new', 'note']])
  database.refreshLinkSnapshot('issue', issue(1), 'github', movedTo(5))
  expect(history([issue(2), issue(5)])).toEqual([
    [issue(2), 'new', 'note'],
    [issue(5), 'old', 'archived'],
  ])
  expect(history([])).toEqual([])
  expect([...database.getLinkedTaskHistory('pr', [pull(3), pull(4)]).values()].map((tasks) => tasks.length)).toEqual([
    1, 0,
  ])
})

test('a notice goes to the tasks at work on the link, once', () => {
  using links = openLinks('active', 'held', 'set-aside')
  const { database } = links
  for (const taskId of ['active', 'held', 'set-aside']) database.attachTaskLink(taskId, { url: pull(1), ...github })
  database.setTaskStatus('held', 'on-hold')
  database.setLinkBindingState('set-aside', database.listTaskLinks('set-aside')[0]!.id, 'archived')
  const notice = { kind: 'changes-requested', linkUrl: pull(1) }
  database.raiseLinkNotice(notice, '2026')
  database.raiseLinkNotice({ ...notice, detail: 'again' }, '2027')
  expect(database.listTaskSummaries().filter(({ notices }) => notices)).toMatchObject([
    { id: 'active', notices: [{ ...notice, createdAt: '2026', detail: null }] },
  ])
})

test('a session watches the pull requests of the worktree that it works in', () => {
  using links = openLinks('t')
  const { database, fixture } = links
  const repoId = database.addRepo({ path: '/r', name: 'r' }).id
  database.saveSessionMetadata({
    id: 's',
    adapterId: 'a',
    createdAt: '1',
    lastActiveAt: '1',
    taskId: 't',
    repoId,
    worktreeId: 'w',
  })
  database.addTaskWorktree('t', repoId, 'w', 'b')
  const add = (number: number, scopeRepoId: string | null) =>
    database.addTaskPrLink('t', { url: pull(number), providerId: 'github', identifier: `${number}`, scopeRepoId })
  add(1, 'other-repo')
  add(2, repoId)
  const found = { provider: 'github', url: pull(2), identifier: '2', state: null, merged: null, taskId: 't', repoId }
  expect(database.listSessionPrLinks('s')).toEqual({ links: [found], ambiguous: false })
  add(3, null)
  expect(database.listSessionPrLinks('s')).toMatchObject({ links: [{}, {}], ambiguous: true })
  expect(database.listBranchPrLinks(repoId, ['w', 'x'])).toHaveLength(2)
  expect(database.listBranchPrLinks(repoId, [])).toEqual([])

  const [, binding] = database.listWatchablePrBindings('t')
  const baseline = {
    headSha: 'a',
    checks: 'pending',
    reviewsBy: [],
    failedCheckIds: null,
    mergeQueue: null,
    mergeability: null,
    checksSeen: true,
    headSeen: null,
    reviewOnlyReports: 0,
  } satisfies PrWatchBaseline
  database.upsertPrWatch({ sessionId: 's', taskLinkId: binding!.id, events: ['checks'], baseline }, '2026')
  database.setPrWatchBaseline('s', binding!.id, { ...baseline, reviewOnlyReports: 1 }, null)
  const watch = {
    sessionId: 's',
    binding: { ...binding, taskId: 't' },
    events: ['checks'],
    baseline: { ...baseline, reviewOnlyReports: 1 },
    createdAt: '2026',
  }
  expect([database.listPrWatches(), database.listLinkPrWatches(binding!.linkId)]).toEqual([[watch], [watch]])
  fixture.sql(`UPDATE pr_watches SET baseline = json_set(baseline, '$.reviewOnlyReports', -1)`)
  expect(database.listSessionPrWatches('s')).toMatchObject([{ baseline: null }])
  expect(database.detachTaskLink('t', binding!.id)).toBe(true)
  expect(database.listPrWatches()).toEqual([])
})

test('an issue that got a new node id is known by it', () => {
  using links = openLinks('t')
  const { database } = links
  database.attachTaskLink('t', { url: issue(1), ...github, snapshot: known })
  database.recordIssueNodeAlias('github.test:N1', 'github.test:N2')
  database.recordIssueNodeAlias('github.test:N2', 'github.test:N3')
  expect(database.listLinkedGitHubIssues()).toMatchObject([{ url: issue(1), nodeId: 'github.test:N3' }])
  database.recordIssueNodeAlias('github.test:N3', 'github.test:N1')
  expect(database.listLinkedGitHubIssues('github')).toMatchObject([{ nodeId: 'github.test:N1' }])
  expect(database.listLinkedGitHubIssues('githubEnterprise')).toEqual([])
})

const reference = (number: number | null) => ({ service: 'github', id: `r${number}`, owner: 'Me', repo: 'app', number })
const linear = (identifier: string, ...numbers: (number | null)[]) => ({
  providerId: 'linear',
  issue: { identifier, syncedWith: numbers.map(reference) },
})
const onGitHub = (number: number) => ({
  providerId: 'github',
  issue: { identifier: `#${number}`, repoOwner: 'me', repoName: 'App' },
})

test.each([
  { name: 'one to one', entries: [linear('A-1', 1), onGitHub(1), onGitHub(2)], pairs: [['A-1', '#1']] },
  { name: 'an issue synced with two', entries: [linear('A-1', 1, 2), onGitHub(1), onGitHub(2)], pairs: [] },
  { name: 'two issues synced with one', entries: [linear('A-1', 1), linear('A-2', 1), onGitHub(1)], pairs: [] },
  {
    name: 'an issue claimed by one that claims two',
    entries: [linear('A-1', 1), linear('A-2', 1, 2), onGitHub(1), onGitHub(2)],
    pairs: [],
  },
  { name: 'two issues at the same coordinates', entries: [linear('A-1', 1), onGitHub(1), onGitHub(1)], pairs: [] },
  { name: 'an unnamed issue', entries: [linear('A-1', null), onGitHub(1)], pairs: [] },
])('Linear issues are paired with their copies: $name', ({ entries, pairs }) => {
  const matched = matchLinearSyncedIssues(entries)
  expect([...matched].map(([entry, [copy]]) => [entry.issue.identifier, copy!.issue.identifier])).toEqual(pairs)
})
