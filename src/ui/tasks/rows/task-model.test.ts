/*
 * Follows task data on its way to the dashboard's lists: rows are written from tasks, sessions and
 * cached git data, then grouped, kept in place for a moment where needed, and stages are reported
 * back. `rowsOf` uses a new writer each time, while the tests about object identity keep one
 * writer over several calls. All tests share one query client, so git data cached by the first is
 * still there for later ones.
 */
import { QueryClient } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { TaskStage } from '#common/records/task-stage.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskGroup } from '#common/tasks/organising.ts'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { queryReadStore } from '#ui/foundation/cache/query-read-store.ts'
import { noGroupKey } from '#ui/dashboard/model/grouping/sections.ts'
import { groupTaskCells, groupTaskRows, groupTaskRowsByTaskGroup } from '#ui/dashboard/model/grouping/task-sections.ts'
import { heldUnreadRows, lingerMs, stepRunningPresence } from '#ui/dashboard/model/presence/running-presence.ts'
import { createStageReporter, type ReportJob } from '../stages/report-stages.ts'
import { createWorktreeStates, readTaskStageInputs } from '../stages/stage-inputs.ts'
import { taskRowComparator } from './task-order.ts'
import { createTaskRowWriter, stageMovedRow, type DashboardTaskRow, type TaskRowSource } from './task-rows.ts'

/**
 * Noon on a fixed day. Tasks are two hours old by default and sessions one hour, well inside the
 * 24 hours that count as recent.
 */
const now = Date.parse('2026-03-01T12:00:00Z')
const taskOf = (id: string, more: Partial<TaskSummary> = {}): TaskSummary => ({
  id,
  name: id,
  createdAt: '2026-03-01T10:00:00Z',
  updatedAt: '2026-03-01T10:00:00Z',
  status: 'active',
  hold: null,
  projectId: null,
  prompt: '',
  worktreeEntries: [],
  issueLinks: [],
  prLinks: [],
  fsResourceIds: [],
  folderPath: null,
  ...more,
})
const sessionOf = (state: SessionRecord['state']) =>
  ({ id: 's', state, adapterId: 'a', lastActiveAt: '2026-03-01T11:00:00Z' }) as SessionRecord

const client = new QueryClient()
/**
 * One instance serves all reads. The writer compares git states with ===, so for a row to survive
 * a new inputs object, an unchanged worktree must yield the same state object as before.
 */
const stateOf = createWorktreeStates()
const inputsOf = (tasks: readonly TaskSummary[]) =>
  readTaskStageInputs(queryReadStore(client).reader(), tasks, [{ id: 'r', path: '/r' }], stateOf).inputs

/**
 * Each call has its own writer, so no row is carried over from an earlier call. The result comes
 * latest first, not in the order of `tasks`.
 */
function rowsOf(tasks: readonly TaskSummary[], more: Partial<TaskRowSource> = {}): readonly DashboardTaskRow[] {
  return createTaskRowWriter()({
    tasks,
    sessionsByTaskId: new Map(),
    inputs: inputsOf(tasks),
    stages: [],
    repoNames: new Map([['r', 'shop']]),
    context: { blockedTerminalTaskIds: new Set() },
    now,
    ...more,
  })
}
/**
 * Other tasks borrow this entry though it names 't'. The row writer looks up git data by worktree
 * and correlations by the task's own id, not by this `taskId`.
 */
const entry = { taskId: 't', repoId: 'r', worktreeId: 'w', branch: 'fix', addedAt: '', goneAt: null }

test('a commit in a worktree moves the task, and other rows stay the same', () => {
  // The latest comes first.
  const tasks = [taskOf('other'), taskOf('t', { updatedAt: '2026-03-01T10:30:00Z', worktreeEntries: [entry] })]
  const worktree = { id: 'w', repoId: 'r', path: '/w', branch: 'fix', head: '1', isMainWorktree: false, bare: false }
  const signals = {
    uncommittedFiles: 0,
    untrackedWork: false,
    uncountedFolders: false,
    detached: false,
    liveUpstream: false,
    ahead: 0,
    behind: 0,
    aheadOfBase: 0,
  }
  client.setQueryData(queryKeys.gitWorktrees('/r'), [worktree])
  client.setQueryData(queryKeys.gitDefaultBranch('/r'), 'main')
  client.setQueryData(queryKeys.worktreeSignals('/w'), signals)
  client.setQueryData(queryKeys.worktreeCorrelations('r', 'w', 't'), {
    taskId: 't',
    branch: 'fix',
    upstream: null,
    upstreamGone: false,
    pullRequests: [],
    issues: [],
    unresolvedPullRequestUrls: [],
  })
  const source = {
    tasks,
    sessionsByTaskId: new Map(),
    stages: [],
    repoNames: new Map([['r', 'shop']]),
    context: { blockedTerminalTaskIds: new Set<string>() },
    now,
  }
  const write = createTaskRowWriter()
  const before = write({ ...source, inputs: inputsOf(tasks) })
  expect(before[0]).toMatchObject({ stage: 'exploration', stageSettled: true, repoText: 'shop' })
  client.setQueryData(queryKeys.worktreeSignals('/w'), { ...signals, aheadOfBase: 1 })
  const after = write({ ...source, inputs: inputsOf(tasks) })
  expect(after[0]).toMatchObject({ stage: 'development', stageEvidence: 'development' })
  // The inputs are new for both rows, so 'other' has to pass the closer look: nothing looked up
  // for it has changed, and its old object comes back.
  expect(after[1]).toBe(before[1])
  // The array is a copy, but its tasks are the same objects. Rows are compared task by task, so
  // even the list is the former one.
  const again = write({ ...source, tasks: [...tasks], inputs: inputsOf(tasks) })
  expect(again).toBe(after)
})

test('where one thing changes, only its own row is another one', () => {
  const tasks = [taskOf('a', { worktreeEntries: [entry] }), taskOf('b', { worktreeEntries: [entry] })]
  const source: TaskRowSource = {
    tasks,
    sessionsByTaskId: new Map([['a', [sessionOf('idle')]]]),
    inputs: inputsOf(tasks),
    stages: [{ taskId: 'a', stage: 'review', observed: true, explicit: null }],
    repoNames: new Map(),
    context: { blockedTerminalTaskIds: new Set() },
    now,
  }
  const write = createTaskRowWriter()
  const bucketsOf = (more: Partial<TaskRowSource>) =>
    write({ ...source, ...more }).map(({ id, bucket }) => [id, bucket])
  const first = write(source)
  expect(bucketsOf({ context: { blockedTerminalTaskIds: new Set(['b']) } })).toContainEqual(['b', 'needs-attention'])
  // The clock now says 10:30 the next day. 'a' was last active 23.5 hours ago, through its session
  // of 11:00, and 'b' 24.5 hours ago, by its `updatedAt` of 10:00. The limit of 24 hours lies
  // between them.
  expect(bucketsOf({ now: now + 22.5 * 60 * 60 * 1000 })).toEqual([
    ['a', 'recent'],
    ['b', 'earlier'],
  ])
  const working = write({ ...source, sessionsByTaskId: new Map([['a', [sessionOf('running')]]]) })
  expect(working[0]).toMatchObject({ id: 'a', bucket: 'running' })
  expect(write({ ...source, stages: [] }).find(({ id }) => id === 'a')!.stageSettled).toBe(false)
  // Equal but not identical: `sessionOf` returns a new object, so the row is written again with
  // the same content.
  expect(write({ ...source, sessionsByTaskId: new Map([['a', [sessionOf('idle')]]]) })).toEqual(first)
})

test('a store tells at most twice of many answers, and only of those that it watches', async () => {
  const store = queryReadStore(client)
  let told = 0
  const stop = store.subscribe(() => told++)
  const reader = store.reader()
  // Reading a key notes its hash in the reader, though the cache has nothing for it yet. `watch`
  // takes these hashes, so the reads must come first.
  reader.data(['mine', 1])
  reader.data(['mine', 2])
  store.watch(reader.hashes)
  const before = store.getSnapshot()
  client.setQueryData(['other'], 1)
  expect(store.getSnapshot()).toBe(before)
  client.setQueryData(['mine', 1], 1)
  client.setQueryData(['mine', 2], 1)
  // The snapshot is new at once, while the subscriber is told a moment later, and once for both
  // answers.
  expect(store.getSnapshot()).not.toBe(before)
  await expect.poll(() => told).toBe(1)
  for (let answer = 2; answer < 50; answer++) client.setQueryData(['mine', 1], answer)
  await expect.poll(() => told).toBe(2)
  stop()
})

test('a moved row stands at its new place at once', () => {
  const hold = { source: 'user', setAt: '', kind: 'on-hold' } as const
  const [row] = rowsOf([taskOf('t', { status: 'on-hold', hold })])
  expect(row).toMatchObject({ stage: 'on-hold', bucket: 'on-hold', stageUnderlying: 'exploration' })
  // The hold goes with the move. Since the task wasn't active, its stamp also jumps from 10:00 to
  // `now`; an active task would keep its own.
  expect(stageMovedRow(row!, 'review', now)).toMatchObject({
    stage: 'review',
    bucket: 'recent',
    lastActivityAt: '2026-03-01T12:00:00.000Z',
    task: { status: 'active', hold: null },
  })
  expect(stageMovedRow(row!, 'archived', now)).toMatchObject({ bucket: 'archived', stageSettled: false })
})

const order = taskRowComparator('updated')
/**
 * A key joins group and section with a line break, shown here as a slash. The archived section of
 * group 'g' holding 'b' becomes ['g/archived', 'b'].
 */
const shape = (sections: readonly { key: string; items: readonly DashboardTaskRow[] }[]) =>
  sections.map(({ key, items }) => [key.replace('\n', '/'), items.map(({ id }) => id).join('')])

test('tasks are grouped by what they want, how far they are, and where they work', () => {
  // By activity 'a' leads with 11:59, 'b' follows with its session of 11:00, and 'c', 'd' and 'e'
  // tie at 10:00, so their ids decide. The letters in each expected string keep this order.
  const tasks = [
    taskOf('a', { updatedAt: '2026-03-01T11:59:00Z' }),
    taskOf('b'),
    taskOf('c', { starred: true }),
    taskOf('d', { worktreeEntries: [entry] }),
    taskOf('e', { status: 'archived' }),
  ]
  const sessionsByTaskId = new Map([['b', [sessionOf('running')]]])
  const rows = rowsOf(tasks, { sessionsByTaskId })
  expect(shape(groupTaskRows(rows, 'inbox', 'updated', order))).toEqual([
    ['running', 'b'],
    ['important', 'c'],
    ['recent', 'ad'],
    ['archived', 'e'],
  ])
  const runningPresence = { enteredAt: new Map([['a', 1]]), lingering: new Set(['a']) }
  expect(shape(groupTaskRows(rows, 'inbox', 'updated', order, { runningPresence }))[0]).toEqual(['running', 'ab'])
  expect(shape(groupTaskRows(rows, 'progress', 'updated', order, { keepEmptyStages: true }))).toEqual([
    ['exploration', 'abc'],
    ['development', 'd'],
    ['review', ''],
    ['done', ''],
    ['archived', 'e'],
  ])
  expect(shape(groupTaskRows(rows, 'repository', 'updated', order))).toEqual([
    ['__no-repo__', 'abce'],
    ['r', 'd'],
  ])
  expect(shape(groupTaskRows(rows, 'activity', 'updated', order))).toEqual([
    ['running', 'b'],
    ['stopped', 'acde'],
  ])
})

test('archived tasks stay in their group, wherever a card is dragged', () => {
  const taskGroups = [{ id: 'g', name: 'Shop', archived: false }] as TaskGroup[]
  const tasks = [taskOf('a', { groupId: 'g' }), taskOf('b', { groupId: 'g', status: 'archived' }), taskOf('c')]
  const placements = new Map(['a', 'b'].map((id) => [id, { groupId: null }]))
  const cellsWith = (moved?: typeof placements) =>
    groupTaskCells(rowsOf(tasks), 'progress', 'updated', order, { taskGroups, ...(moved && { placements: moved }) })
  // A heading without items opens each group, and its filled sections follow. 'a' has left 'g',
  // while the archived 'b' ignores its placement.
  expect(shape(cellsWith(placements))).toEqual([
    ['g', ''],
    ['g/archived', 'b'],
    [noGroupKey, ''],
    [`${noGroupKey}/exploration`, 'ac'],
  ])
  const cells = cellsWith()
  expect(shape(cells)).toEqual([
    ['g', ''],
    ['g/exploration', 'a'],
    ['g/archived', 'b'],
    [noGroupKey, ''],
    [`${noGroupKey}/exploration`, 'c'],
  ])
  // The heading has no items of its own, but its members include the group's tasks from both
  // sections, the archived one too.
  expect(cells[0]?.outer?.members).toHaveLength(2)
})

test('groups alone hold their live tasks, then their archived ones, and an empty group only where it is asked for', () => {
  const group = (id: string, archived = false) => ({ id, name: id, archived }) as TaskGroup
  const taskGroups = [group('g'), group('h'), group('i', true)]
  const tasks = [taskOf('a', { groupId: 'g' }), taskOf('b', { groupId: 'g', status: 'archived' }), taskOf('c')]
  const sections = (options = {}) => shape(groupTaskRowsByTaskGroup(rowsOf(tasks), order, { taskGroups, ...options }))
  expect(sections()).toEqual([
    ['g', 'a'],
    ['g/archived', 'b'],
    ['h', ''],
    [noGroupKey, 'c'],
  ])
  // Both are placed in 'h', and 'b' stays behind since it is archived. The empty selection takes
  // no group with tasks away.
  const placements = new Map(['a', 'b'].map((id) => [id, { groupId: 'h' }]))
  expect(sections({ placements, taskGroupSelection: new Set() })).toEqual([
    ['g', ''],
    ['g/archived', 'b'],
    ['h', 'a'],
    [noGroupKey, 'c'],
  ])
})

test('in groups, too, a row stands where it is held, and each group of a board has every column', () => {
  const rows = rowsOf([taskOf('a', { groupId: 'g' }), taskOf('b')])
  const taskGroups = [{ id: 'g', name: 'Shop', archived: false }] as TaskGroup[]
  const runningPresence = { enteredAt: new Map(), lingering: new Set(['a']) }
  // Both rows are 'recent' by their buckets. Lingering puts 'a' under running, and being held puts
  // 'b' under unread.
  const held = { taskGroups, runningPresence, heldUnread: new Set(['b']) }
  expect(shape(groupTaskCells(rows, 'inbox', 'updated', order, held))).toEqual([
    ['g', ''],
    ['g/running', 'a'],
    [noGroupKey, ''],
    [`${noGroupKey}/unread`, 'b'],
  ])
  const board = { taskGroups, keepEmptyStages: true, everyCell: true }
  const cells = shape(groupTaskCells(rows, 'progress', 'updated', order, board))
  expect(cells).toContainEqual(['g/exploration', 'a'])
  expect(cells).toContainEqual(['g/done', ''])
  expect(cells).toContainEqual([`${noGroupKey}/done`, ''])
})

test('a task leaves the running ones a moment after its agent rests, however long that was silent', () => {
  // The sort stamp is one second after the epoch, 1000 in milliseconds, which tells it apart from
  // the clock values passed in below.
  const row = (state: SessionRecord['state'], status: TaskSummary['status'] = 'active') => ({
    id: 't',
    task: taskOf('t', { status }),
    sessions: [sessionOf(state)],
    sortStamp: '1970-01-01T00:00:01Z',
  })
  const working = stepRunningPresence(undefined, [row('running')], 5000)
  expect(working.presence.enteredAt.get('t')).toBe(1000)
  // The agent was silent for ten linger times before it rested. Lingering still counts from the
  // step that first sees it idle, so the row expires at `restsSince + lingerMs`.
  const restsSince = 5000 + 10 * lingerMs
  const resting = stepRunningPresence(working.state, [row('idle')], restsSince)
  expect(resting).toMatchObject({ nextExpiryAt: restsSince + lingerMs })
  expect(resting.presence.lingering.has('t')).toBe(true)
  expect(stepRunningPresence(resting.state, [row('idle')], restsSince + lingerMs).presence.enteredAt.size).toBe(0)
  expect(stepRunningPresence(undefined, [row('running', 'archived')], 1)).toMatchObject({ state: { seeded: true } })

  // Its agent rested all the time while Orvane was started anew.
  const found = { ...row('spawning'), sessions: [{ ...sessionOf('spawning'), lastState: 'idle' as const }] }
  // Its last state was idle already, so going from spawning to idle is no end of work, and nothing
  // lingers.
  const { state } = stepRunningPresence(undefined, [found], 5000)
  expect(stepRunningPresence(state, [row('idle')], 6000).presence.lingering.size).toBe(0)

  // Its place among the working ones is that of its agent, which follows in a moment.
  const preparing = { ...row('idle'), sessions: [], task: taskOf('t', { hasLaunchSession: true }) }
  expect(stepRunningPresence(undefined, [preparing], 5000).presence.enteredAt.get('t')).toBe(1000)
})

test('an open row stays among the unread ones until it is closed', () => {
  const options = {
    openIds: new Set(['a']),
    lingering: new Set<string>(),
    blockedTerminalTaskIds: new Set<string>(),
    placements: null,
    holdThroughRunning: false,
  }
  // The later calls start from this set. A row gets in by being open and unread, stays while its
  // bucket turns to 'recent', and falls out when it runs or is closed.
  const held = heldUnreadRows(new Set(), [{ id: 'a', bucket: 'unread' }], options)
  expect([...heldUnreadRows(held, [{ id: 'a', bucket: 'recent' }], options)]).toEqual(['a'])
  expect(heldUnreadRows(held, [{ id: 'a', bucket: 'running' }], options).size).toBe(0)
  expect(heldUnreadRows(held, [{ id: 'a', bucket: 'recent' }], { ...options, openIds: new Set() }).size).toBe(0)
})

test('reports go out one batch at a time, and one that failed is sent again', async () => {
  const reporter = createStageReporter()
  const sent: string[] = []
  const answers: PromiseWithResolvers<void>[] = []
  const recorded: string[] = []
  const job = (stage: TaskStage, more: Partial<ReportJob> = {}): ReportJob => ({
    epoch: 1,
    reports: [{ taskId: 't', stage }],
    unanchored: new Set(),
    cachedStages: () => new Map([['t', 'review' as const]]),
    record: (rows) => recorded.push(...rows.map(({ taskId }) => taskId)),
    // Notes the stage at once and leaves the answer to the test. With one report in each job,
    // `answers[n]` belongs to `sent[n]`.
    send(rows) {
      sent.push(...rows.map((row) => `${row.stage}`))
      const answer = Promise.withResolvers<void>()
      answers.push(answer)
      return answer.promise
    },
    ...more,
  })
  // The first goes out at once. The other two come while it is unanswered, and the later one
  // replaces the earlier, so 'review' is never sent.
  reporter.fire(job('development'))
  reporter.fire(job('review'))
  reporter.fire(job('done'))
  expect(sent).toEqual(['development'])
  answers[0]!.reject(new Error('offline'))
  await expect.poll(() => sent).toEqual(['development', 'done'])
  answers[1]!.resolve()
  // The count is 2 already. Waiting gives the reporter a turn to take in the answer before the
  // next job.
  await expect.poll(() => answers.length).toBe(2)
  reporter.fire(job('done'))
  reporter.fire(job('done', { epoch: 2 }))
  await expect.poll(() => sent).toEqual(['development', 'done', 'done'])
  expect(recorded).toEqual([])
  answers[2]!.resolve()
  reporter.fire(job('done', { epoch: 3, unanchored: new Set(['t']) }))
  expect(sent).toHaveLength(3)
  expect(rowsOf([], { stages: [] as StoredTaskStage[] })).toEqual([])

  // One that fails goes out again, though no task has changed since.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // Fake timers are on before this job, so its retry can be stepped to without knowing the delay.
  reporter.fire(job('done', { epoch: 4 }))
  await vi.advanceTimersByTimeAsync(0)
  answers[3]!.reject(new Error('offline'))
  await vi.advanceTimersToNextTimerAsync()
  expect(sent).toHaveLength(5)
  answers[4]!.reject(new Error('offline'))
  await vi.advanceTimersByTimeAsync(0)
  // The fifth send has failed as well, so another retry may be waiting. Disposing must leave no
  // timer behind.
  reporter.dispose()
  expect(vi.getTimerCount()).toBe(0)
})
