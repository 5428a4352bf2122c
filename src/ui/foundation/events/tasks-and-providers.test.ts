/*
 * Checks which cached reads become stale, are rewritten in place or disappear when task events,
 * refresh ticks, an issue's deletion or a change of providers reach the page. The task tests send
 * events through a hub into a real event bridge that has just the tasks slot, and compare the
 * names of stale keys. The ticker, issue and comment tests call their functions directly on the
 * same kind of query client. Each test opens its own page, so no cache is shared between them.
 */
import { QueryObserver, type QueryKey } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { createPageQueryClient } from '../cache/query-client.ts'
import { readArchiveQuery, rememberArchived } from '#ui/foundation/cache/tasks-query.ts'
import { queryKeys } from '../cache/query-keys.ts'
import { createEventHub } from '../client/event-hub.ts'
import { fakeClient } from '../client/testing/fake-client.ts'
import { startEventBridge } from './event-bridge.ts'
import { invalidateIssueCaches, type IssueCacheSteps } from './providers/issue-caches.ts'
import { resetIssueCommentsOnProviderChange } from './providers/issue-comments.ts'
import { startProviderRefreshTicker } from './providers/refresh-ticker.ts'
import tasksSlot from './tasks/tasks.events.ts'

/**
 * Visible at all times and never announces a return, so the bridge has no reason to put a refresh
 * off.
 */
const visibility = { isVisible: () => true, onVisible: () => () => {} }

function openPage() {
  const queryClient = createPageQueryClient()
  const { events, emit } = createEventHub()
  startEventBridge({ client: fakeClient({ events }), queryClient, slots: [tasksSlot], visibility })
  /** Finds which of these reads the action makes stale. */
  function staleAfter(keys: Record<string, QueryKey>, act: () => void): string[] {
    // Writing data clears the stale mark, so each call counts only what its own action does. Data
    // that is already there is kept; a key without any gets an empty list, since a query must
    // exist to be marked.
    for (const key of Object.values(keys)) queryClient.setQueryData(key, (data) => data ?? [])
    act()
    // The names come in the order of `keys`, which the expected arrays follow. A query that was
    // removed has no state and is not listed.
    return Object.keys(keys).filter((name) => queryClient.getQueryState(keys[name]!)?.isInvalidated)
  }
  return { queryClient, emit, staleAfter }
}

/**
 * The id doubles as the creation time, so tasks sort by id. By default task 1 holds worktree w1 in
 * repo r. The cast is needed because the row has just some of the fields.
 */
const task = (id: string, name = id, worktreeIds = [`w${id}`]) =>
  ({
    id,
    name,
    createdAt: id,
    status: 'active',
    issueLinks: [],
    prLinks: [],
    worktreeEntries: worktreeIds.map((worktreeId) => ({ taskId: id, repoId: 'r', worktreeId, goneAt: null })),
  }) as unknown as TaskSummary

test('a new name is written in place, and a removed worktree makes only its own correlations stale', () => {
  const { queryClient, emit, staleAfter } = openPage()
  const keys = {
    list: queryKeys.tasks(),
    history: queryKeys.panelLinkedTaskHistory('pr', 'p'),
    first: queryKeys.worktreeCorrelations('r', 'w1', null),
    second: queryKeys.worktreeCorrelations('r', 'w2', '2'),
    holders: queryKeys.tasksForWorktree('w1'),
  }
  // The first list makes all worktree correlations stale, as there is nothing to compare it with.
  // Sending it before `staleAfter` keeps that out of the result.
  emit('tasks-changed', [task('1'), task('2')])
  queryClient.setQueryData(keys.history, [task('1')])
  // A name is no part of what correlations depend on, so the history is rewritten, not read again.
  // Only the reads of who holds a worktree are refreshed on every list.
  expect(staleAfter(keys, () => emit('task-rows-changed', [task('1', 'renamed')]))).toEqual(['holders'])
  expect(queryClient.getQueryData(keys.history)).toEqual([task('1', 'renamed')])
  expect(queryClient.getQueryData(keys.list)).toEqual([task('1', 'renamed'), task('2')])

  // Signals are cached by path, so dropping them needs the way from repo r to /r and from worktree
  // w1 to /w1. Without these two entries the signals would stay.
  queryClient.setQueryData(queryKeys.repos(), [{ id: 'r', path: '/r' }])
  queryClient.setQueryData(queryKeys.gitWorktrees('/r'), [{ id: 'w1', path: '/w1' }])
  queryClient.setQueryData(queryKeys.worktreeSignals('/w1'), {})
  const removal = () => emit('task-rows-changed', [task('1', 'renamed', [])])
  // Task 1 loses w1, so the read of w1 is stale though no task asked for it, while that of w2,
  // asked by task 2, is left alone.
  expect(staleAfter(keys, removal)).toEqual(['history', 'first', 'holders'])
  expect(queryClient.getQueryState(queryKeys.worktreeSignals('/w1'))).toBeUndefined()
})

test('what changes in one task is read again, and not what is known of all others', () => {
  const { emit, staleAfter } = openPage()
  emit('tasks-changed', [task('1'), task('2')])
  // The last key asks about the task's worktree on behalf of no task. It can be matched only by
  // the worktree ids in the cached list, which is why the list is sent first.
  const keysOf = (id: string) => ({
    [`resources ${id}`]: queryKeys.taskResources(id),
    [`issues ${id}`]: queryKeys.taskIssueCorrelations(id),
    [`pull requests ${id}`]: queryKeys.taskPrCorrelations(id),
    [`checkouts ${id}`]: queryKeys.taskPrLinkCheckouts(id),
    [`worktree ${id}`]: queryKeys.worktreeCorrelations('r', `w${id}`, id),
    [`worktree ${id} elsewhere`]: queryKeys.worktreeCorrelations('r', `w${id}`, null),
  })
  const keys = { ...keysOf('1'), ...keysOf('2'), inventory: queryKeys.worktreeInventory() }
  const stale = staleAfter(keys, () => emit('task-resources-changed', { taskId: '1' }))
  expect(stale).toEqual([...Object.keys(keysOf('1')), 'inventory'])
})

test('what stands further back in the archive follows its rows, and is searched again once a task is gone', () => {
  const { queryClient, emit, staleAfter } = openPage()
  const archived = (id: string) => ({ ...task(id), status: 'archived' as const })
  emit('tasks-changed', [task('1')])
  const keys = {
    one: queryKeys.task('2'),
    found: queryKeys.archiveSearch({}, 'updated'),
    count: queryKeys.archivedTaskCount(),
    stages: queryKeys.taskStages(),
  }
  queryClient.setQueryData(keys.one, archived('2'))
  rememberArchived(queryClient, { tasks: [archived('2'), archived('3')], stages: [] })
  // Task 2 is missing from the list, so it counts as moved and as coming back: counts, search and
  // stages are stale. Its own read is not, as the row is written straight into it.
  expect(staleAfter(keys, () => emit('task-rows-changed', [task('2', 'restored')]))).toEqual([
    'found',
    'count',
    'stages',
  ])
  expect(queryClient.getQueryData(keys.one)).toEqual(task('2', 'restored'))
  expect(queryClient.getQueryData(readArchiveQuery.queryKey)).toMatchObject({ tasks: [{ id: '3' }] })
  // Now task 2 is gone from the full list. Its own read is stale, but no task was added, so the
  // stages stay as they are.
  expect(staleAfter(keys, () => emit('tasks-changed', [task('1')]))).toEqual(['one', 'found', 'count'])
})

test('rows that overtake the first read of the list are not lost', async () => {
  const { queryClient, emit } = openPage()
  // `pop` takes from the end: the first read gets the promise that never settles, the second gets
  // the rows. The test passes only if the event gives up the first read and starts another.
  const answers = [Promise.resolve([task('1')]), new Promise<never>(() => {})]
  const list = new QueryObserver(queryClient, { queryKey: queryKeys.tasks(), queryFn: () => answers.pop()! })
  list.subscribe(() => {})
  emit('task-rows-changed', [task('1')])
  await expect.poll(() => list.getCurrentResult().data).toEqual([task('1')])
})

test('the ticker reads issue links on every fourth tick, and nothing while the page is hidden', () => {
  const { queryClient, staleAfter } = openPage()
  const keys = { issues: queryKeys.allIssues(), links: queryKeys.taskIssueCorrelations('1') }
  // The ticker's callbacks are caught here, so the test fires them itself. The clock stands at 0
  // until it is moved.
  const page = { now: 0, visible: true, tick: () => {}, focus: () => {} }
  startProviderRefreshTicker({
    queryClient,
    now: () => page.now,
    visibility: { ...visibility, isVisible: () => page.visible },
    schedule: { setInterval: (tick) => (page.tick = tick) && (() => {}) },
    focus: { onFocus: (focus) => (page.focus = focus) && (() => {}) },
  })
  const tick = () => staleAfter(keys, page.tick).join()
  expect([tick(), tick(), tick(), tick()]).toEqual(['issues', 'issues', 'issues', 'issues,links'])
  // Nothing was put off and no time has passed since the last refresh, so focus alone does
  // nothing.
  expect(staleAfter(keys, page.focus)).toEqual([])
  page.visible = false
  expect(tick()).toBe('')
  page.visible = true
  // The fifth tick fell while the page was hidden, and is made up for now although the clock still
  // stands at 0.
  expect(staleAfter(keys, page.focus)).toEqual(['issues'])
  // Both limits, 60,000 and 600,000 ms, have passed since time 0, so focus brings the issue links
  // too, without a tick.
  page.now = 600_000
  expect(staleAfter(keys, page.focus)).toEqual(['issues', 'links'])
})

test("a deleted issue leaves the lists of its host, and no other host's, and is read again where it is open", () => {
  const { queryClient } = openPage()
  const open = queryKeys.providerIssue({ identifier: '7' })
  queryClient.setQueryData(open, { state: 'open' })
  const listOn = (host: string) => queryKeys.allIssuesFiltered(host, 'githubEnterprise')
  for (const host of ['here', 'there']) {
    // Defaults come before the data, because a query takes its meta from them when it is created.
    queryClient.setQueryDefaults(listOn(host), { meta: { issueHosts: [host] } })
    queryClient.setQueryData(listOn(host), ['gone', 'kept'])
  }
  const refresh = vi.fn<(key: QueryKey) => void>()
  const steps: IssueCacheSteps = {
    removeStoredRows() {},
    noteDeletion() {},
    resetPaging() {},
    withoutIssue: (_, data, { nodeId }) => (data as string[]).filter((id) => id !== nodeId),
  }
  const scope = { providerId: 'githubEnterprise', domain: 'here' } as const
  invalidateIssueCaches(queryClient, { deleted: true, nodeId: 'gone' }, refresh, { steps, scope })
  expect(['here', 'there'].map((host) => queryClient.getQueryData(listOn(host)))).toEqual([['kept'], ['gone', 'kept']])
  // The list of the other host is not among the calls. The last key is cut to its first part, so
  // it covers all single issues that are open.
  expect(refresh.mock.calls).toEqual([
    [queryKeys.allIssues()],
    [queryKeys.allVisibleIssues()],
    [listOn('here')],
    [queryKeys.repoIssuesRoot()],
    [queryKeys.worktreeCorrelationsRoot()],
    [queryKeys.taskIssueCorrelationsRoot()],
    [open.slice(0, 1)],
  ])
})

test('after a change of providers only the comments come back that the same connection has read', async () => {
  const { queryClient } = openPage()
  const keys = ['github', 'gitlab'].map((providerId) => queryKeys.issueComments(providerId, 'url', null))
  for (const [index, key] of keys.entries()) queryClient.setQueryData(key, { readKey: `${index}` })
  const settled = Promise.withResolvers<void>()
  // The connection now answers with read keys 0 and 2: 0 matches the first comments, nothing
  // matches the second's 1, and 2 belongs to no cached read.
  resetIssueCommentsOnProviderChange(queryClient, async () => ['0', '2'], settled.resolve)
  await queryClient.fetchQuery({ queryKey: queryKeys.providers(), queryFn: () => [] })
  await settled.promise
  expect(keys.map((key) => queryClient.getQueryData(key))).toEqual([{ readKey: '0' }, undefined])
})
