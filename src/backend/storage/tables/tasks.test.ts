/*
 * Tests how tasks are stored, from their statuses and holds to what a record contains, what a
 * deletion takes along, which task is found for a worktree and how the manual order works. Each
 * test opens a database of its own with `using`, so it is released at the end of the test even
 * when an expectation fails. Most checks go through the database's methods; `fixture.sql` sets or
 * reads columns directly where the methods would hide something. The constants after the last test
 * are read only once the tests run, when the whole module has been evaluated.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { WakeCondition } from '#common/tasks/wake.ts'
import type { NewTaskHold } from './tasks.ts'
import { openTestDatabase } from './testing/test-database.ts'

/**
 * A plain hold; the tests spread it and add a wake condition or a session.
 */
const hold = { source: 'user', setAt: '2026-02-01T00:00:00.000Z', kind: 'on-hold' } as const

test('a status keeps only what belongs to it', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const { id } = database.createTask({ name: 'a', prompt: 'do it' })
  // Old times give the next check its meaning: `archivedAt` can't match `updatedAt` merely because
  // the task was created in the same millisecond.
  fixture.sql('UPDATE tasks SET created_at = ?, updated_at = ?', '2025', '2025')

  const archived = database.archiveTask(id)!
  expect(archived).toMatchObject({ status: 'archived', archivedAt: archived.updatedAt, hold: null })
  // A recognizable time. Archiving a second time must keep it and not put the present time in its
  // place.
  fixture.sql('UPDATE tasks SET archived_at = ?', '2025-05')
  expect(database.archiveTask(id)).toMatchObject({ archivedAt: '2025-05' })

  const wake = { on: 'time', at: '2030' } as const
  expect(database.setTaskStatus(id, 'on-hold', { ...hold, wake, sessionId: 's' })).toMatchObject({
    archivedAt: null,
    hold: { ...hold, wake },
  })
  // The session is part of this answer but not of the `hold` in a record, which `toHold` builds
  // without it.
  expect(database.getTaskHold(id)).toEqual({ ...hold, wake, sessionId: 's' })
  expect(database.setTaskStatus(id, 'active')).toMatchObject({ hold: null })
  // Looks at the columns themselves, since a record of an active task has a null `hold` even if
  // old values were left behind.
  expect(fixture.sql('SELECT hold_source, hold_set_at, hold_kind, hold_wake, hold_session_id FROM tasks')).toEqual([
    { hold_source: null, hold_set_at: null, hold_kind: null, hold_wake: null, hold_session_id: null },
  ])
  // An unknown id gives undefined, not an error.
  expect(database.archiveTask('gone')).toBeUndefined()
})

/**
 * These conditions must stand before `test.each`, because its table is evaluated while the module
 * loads, unlike the bodies of the tests.
 */
const onePr = { on: 'review', prUrl: 'https://x/1' } satisfies WakeCondition
const anyPr = { on: 'review', anyPr: true } satisfies WakeCondition

// `set` goes through `setTaskStatus`; `stored` then replaces the column, for contents that
// couldn't be passed that way. `expected` is laid over a plain hold, so an empty object means that
// no condition was readable.
test.each<{ name: string; set?: Partial<NewTaskHold>; stored?: unknown; expected: object; warning?: string }>([
  {
    name: 'reviews of one pull request',
    set: { wake: onePr, reviewsSeen: ['a'], prsSeen: {} },
    expected: { wake: onePr, reviewsSeen: ['a'] },
  },
  {
    name: 'reviews of any pull request',
    set: { wake: anyPr, prsSeen: { u: ['a'] } },
    expected: { wake: anyPr, prsSeen: { u: ['a'] } },
  },
  { name: 'a baseline not read yet', set: { wake: onePr }, expected: { wake: onePr, reviewsSeen: null } },
  { name: 'a spoilt baseline', stored: { wake: anyPr, prsSeen: { u: 'a' } }, expected: { wake: anyPr, prsSeen: null } },
  {
    name: 'no baseline for other conditions',
    stored: { wake: { on: 'ci', prUrl: 'u' }, reviewsSeen: [] },
    expected: { wake: { on: 'ci', prUrl: 'u' } },
  },
  {
    name: 'an unknown kind',
    stored: { wake: { on: 'moon' } },
    expected: {},
    warning: 'Task t holds an unreadable wake condition of kind "moon"; keeping it as a plain hold',
  },
  {
    name: 'one pull request and any',
    stored: { wake: { ...onePr, anyPr: true } },
    expected: {},
    warning: 'Task t holds an unreadable wake condition of kind "review"; keeping it as a plain hold',
  },
  {
    name: 'no condition at all',
    stored: { wake: 5 },
    expected: {},
    warning: 'Task t holds an unreadable wake condition; keeping it as a plain hold',
  },
  { name: 'no object', stored: [], expected: {} },
])('a stored wake condition: $name', ({ set, stored, expected, warning }) => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  database.setTaskStatus('t', 'on-hold', { ...hold, ...set })
  // An empty array is truthy, so the case 'no object' is written as well.
  if (stored) fixture.sql('UPDATE tasks SET hold_wake = ?', JSON.stringify(stored))

  // The strict comparison also tells a missing `wake` from one that is undefined.
  expect(database.getTaskHold('t')).toStrictEqual({ ...hold, sessionId: null, ...expected })
  // A hold without a readable condition must not be listed, as nothing could end it by itself.
  expect(database.listWakeHolds()).toStrictEqual('wake' in expected ? [{ taskId: 't', ...expected }] : [])
  // Two calls have read the hold by now, yet one warning is expected, because a repeated complaint
  // is held back.
  expect(fixture.warnings).toEqual(warning ? [warning] : [])
})

test('a record holds what belongs to the task, and its changes are announced once for each transaction', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const announced: string[][] = []
  // Sorted, because the order of the ids within one announcement isn't what is tested.
  database.setTaskRowChangeListener((ids) => announced.push(ids.sort()))
  const repoId = database.addRepo({ path: '/r', name: 'r' }).id
  const parent = database.createTask({ name: 'parent', prompt: '' })
  const { id } = database.createTask({
    name: 'a',
    prompt: 'do it',
    worktrees: [{ repoId, worktreeId: 'w', branch: 'refs/heads/x' }],
  })
  // `splice(0)` returns the announcements and empties the list, so that the next check sees later
  // ones only. The second task also got a worktree, but is announced once.
  expect(announced.splice(0)).toEqual([[parent.id], [id]])

  // Four kinds of rows change in one transaction. The relationship also concerns the parent, so
  // both ids are expected, together in a single announcement.
  database.transaction(() => {
    database.taskRelationships.insert({
      fromId: parent.id,
      toId: id,
      kind: 'subtask',
      reason: 'split',
      creatorId: parent.id,
      addedBy: 'agent',
      sessionId: null,
    })
    database.saveTaskPlannedPlace(id, 'r2', { branchName: 'y', strategy: 'new-branch' })
    database.raiseTaskNotice(id, { kind: 'woke', linkUrl: '' }, '2026')
    database.attachTaskLink(id, { url: 'https://x/1', kind: 'url' })
  })
  expect(announced.splice(0)).toEqual([[id, parent.id].sort()])

  const task = database.getTask(id)!
  // The branch was given as 'refs/heads/x' and is kept by its short name. The task is in `toId`,
  // so it sees the relation as 'subtask-of'.
  expect(task).toMatchObject({
    worktreeEntries: [{ taskId: id, repoId, worktreeId: 'w', branch: 'x', goneAt: null }],
    links: [{ link: { url: 'https://x/1' }, bindingState: 'live' }],
    relations: [{ relation: 'subtask-of', taskId: parent.id, reason: 'split', creatorId: parent.id }],
    notices: [{ kind: 'woke', linkUrl: '', createdAt: '2026', detail: null }],
    plannedPlaces: [{ repoId: 'r2', config: { branchName: 'y', strategy: 'new-branch' }, lastError: null }],
    contextItems: [],
  })
  // Without the two context fields, the full record must equal the summary exactly, whether that
  // is read alone or in the list.
  const { contextContent: _content, contextItems: _items, ...summary } = task
  expect(database.getTaskSummary(id)).toStrictEqual(summary)
  expect(database.listTaskSummaries().find((other) => other.id === id)).toStrictEqual(summary)
  // The same relationship row, seen from its other end.
  expect(database.getTask(parent.id)).toMatchObject({ relations: [{ relation: 'parent-of', taskId: id }] })
  // The key must be missing when there are no notices; an empty list would fail here.
  expect(database.getTask(parent.id)).not.toHaveProperty('notices')

  database.addTaskFile({ taskId: id, kind: 'markdown', content: 'note' })
  database.setTaskStatus(id, 'on-hold', { ...hold, wake: onePr })
  // Forgets what the two writes above announced, so that the last check covers the new baseline
  // alone.
  announced.length = 0
  // The condition stays the same and just its baseline is new. A record doesn't show the baseline,
  // so nothing may be announced.
  database.transaction(() => database.setTaskHoldWake(id, onePr, { reviewsSeen: ['a'] }))
  expect(database.listWakeHolds()).toEqual([{ taskId: id, wake: onePr, reviewsSeen: ['a'] }])
  // The 'woke' notice from above must be gone now that the task was put on hold.
  expect(database.getTask(id)).not.toHaveProperty('notices')
  expect(announced).toEqual([])
  database.saveSessionMetadata({ id: 's', adapterId: 'a', createdAt: '1', lastActiveAt: '1', taskId: id })
  expect(database.getTask(id)).toMatchObject({ hasHadSession: true })
})

// Gives two tasks the same kinds of belongings, deletes one and compares the row counts of the
// tables. What both tasks hold must survive for the one that stays.
test('a deleted task takes along what only it held', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const repoId = database.addRepo({ path: '/r', name: 'r' }).id
  const tasks = ['gone', 'stays']
  fixture.addTasks(...tasks)
  fixture.addSessions('s')
  database.upsertWorktree({
    id: 'w',
    repoId,
    path: '/w',
    branch: 'b',
    head: null,
    isMain: false,
    base: null,
    createdBy: 'user',
    sessionId: null,
  })
  const add = (kind: 'folder' | 'file', name: string, ownerTaskId: string | null = null) =>
    database.addFsResource({ kind, path: `/files/${name}`, name, ownerTaskId }).id
  // Bound to both tasks below, so these have to outlive the first deletion.
  const shared = [add('folder', 'shared'), add('file', 'shared.txt')]
  // Bound to 'gone' alone. The two files must disappear with it, although just the last one names
  // it as owner; the folder must stay in the catalog.
  const own = [add('folder', 'users-folder'), add('file', 'attached.txt'), add('file', 'copy.txt', 'gone')]
  const folder = join('/tasks', 'gone')
  database.updateTask('gone', { folderPath: folder })
  // A folder that doesn't bear the task's id; the deletion of 'stays' below must not list it for
  // removal.
  database.updateTask('stays', { folderPath: '/tasks/elsewhere' })
  const { id: groupId } = database.createTaskGroup({ name: 'g', taskIds: tasks })
  const view = database.createDashboardView({ type: 'tasks', name: 'v', state: {} })
  database.adoptViewOrderAndMove(view.id, 'gone', { after: 'stays' }, tasks)

  // Both rounds write the same kinds of rows, so in most task tables half of the rows belong to
  // 'gone'. A new table with rows for tasks should be filled here too.
  for (const taskId of tasks) {
    database.addTaskWorktree(taskId, repoId, 'w', 'b')
    for (const resourceId of [...shared, ...(taskId === 'gone' ? own : [])])
      database.bindTaskFsResource(taskId, resourceId)
    database.attachTaskLink(taskId, { url: 'https://x/shared', kind: 'pr' })
    database.attachTaskLink(taskId, { url: `https://x/${taskId}`, kind: 'pr' })
    // One of the task's two links is enough to carry the watch and the activity.
    const [bound] = database.listTaskLinks(taskId)
    database.upsertPrWatch({ sessionId: 's', taskLinkId: bound!.id, events: ['checks'], baseline }, '2026')
    database.setPrLinkActivity(bound!.link.id, { cursor: 'c', readFor: null })
    database.saveTaskPlannedPlace(taskId, repoId, {})
    database.addTaskFile({ taskId, kind: 'markdown', title: 'note', content: taskId })
    database.raiseTaskNotice(taskId, { kind: 'woke', linkUrl: '' }, '2026')
    database.reportTaskStages([{ taskId, stage: 'review' }])
    database.recordTaskShareExport(taskId, taskId, {
      draftId: taskId,
      changesetId: 'c',
      patchId: 'p',
      sha256: 'x',
      organizationId: null,
      access: 'public',
    })
    database.recordTaskShareImport(`snapshot of ${taskId}`, taskId)
    database.insertReviewItem({ ...reviewItem, id: taskId, task_id: taskId })
    database.insertReviewItemSend({ item_id: taskId, session_id: 's', prompt_id: null, sent_at: 1 })
    database.recordAutomationRunLaunch(
      { runId: taskId, provider: 'github', sourceKind: null, sourceRef: '1', taskId },
      '2026',
    )
    database.putTaskDraft(taskId, 'd', { text: 'draft', metadata: {}, attachments: [] }, null)
  }
  const before = fixture.countRows()
  const announced: string[][] = []
  // Set after the preparations, so it hears of nothing but the deletion.
  database.setCatalogChangeListener((families) => announced.push([...families]))

  database.deleteTask('gone')

  // Picks by name the tables that should lose exactly half of their rows. A new table whose name
  // fits the pattern is expected to do so as well, unless it is in `keptWithoutTask`.
  const halved = Object.keys(before).filter(
    (table) => /^(tasks$|task_|review_|pr_watches|dashboard_view_task)/.test(table) && !keptWithoutTask.includes(table),
  )
  // The numbers after the spread override the halved ones. Of three links the one of 'gone' goes,
  // which leaves 2. Of seven resource bindings, five for 'gone' and two for 'stays', 2 are left.
  expect(fixture.countRows()).toEqual({
    ...before,
    ...Object.fromEntries(halved.map((table) => [table, before[table]! / 2])),
    links: 2,
    task_fs_resources: 2,
    // The two shared ones, and the folder that the user has in the catalog.
    fs_resources: 3,
    pending_fs_removals: 1,
  })
  expect(
    database
      .listFsResources()
      .map(({ name }) => name)
      .sort(),
  ).toEqual(['shared', 'shared.txt', 'users-folder'])
  // Two empty objects check the number of links: the shared one and its own.
  expect(database.getTask('stays')).toMatchObject({ groupId, links: [{}, {}] })
  expect(database.getTask('stays')!.fsResourceIds.toSorted()).toEqual(shared.toSorted())
  expect(database.listPendingFsRemovals()).toEqual([{ path: folder, ownerKind: 'task', ownerId: 'gone' }])
  expect(database.getTaskShareImport('snapshot of gone')).toBeUndefined()
  // Several resources go at once, but the catalog is announced a single time.
  expect(announced).toEqual([['fsResources']])

  // Deleting a task that is already gone must do no harm.
  database.deleteTask('gone')
  database.deleteTask('stays')
  // Neither the repeated deletion nor that of 'stays' may add a removal to the first one.
  expect(database.listPendingFsRemovals()).toHaveLength(1)
  // Tables without rows don't appear in the counts, so this names what outlives both tasks.
  expect(Object.keys(fixture.countRows()).sort()).toEqual([
    'automation_runs',
    'dashboard_views',
    'fs_resources',
    'pending_fs_removals',
    'repos',
    'session_metadata',
    'task_groups',
    'task_share_exports',
    'worktrees',
  ])
  // Both tasks are deleted, so these names come from the exports themselves. 'stays' was recorded
  // last and comes first.
  expect(database.listAllTaskShareExports().map(({ taskName }) => taskName)).toEqual(['stays', 'gone'])
})

test("the catalog is announced when only a task's own copy went with it", () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  // The file is never bound to the task; `ownerTaskId` alone ties them together.
  database.addFsResource({ kind: 'file', path: '/t/copy', name: 'copy', ownerTaskId: 't' })
  const announced: string[][] = []
  database.setCatalogChangeListener((families) => announced.push([...families]))
  database.deleteTask('t')
  expect([announced, database.listFsResources()]).toEqual([[['fsResources']], []])
})

test('a place finds the task that works there', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('old', 'new', 'archived')
  for (const taskId of ['old', 'new', 'archived']) database.addTaskWorktree(taskId, 'r', 'w', null)
  database.archiveTask('archived')
  // Set after the bindings and the archiving, which could change these times themselves. 'new'
  // becomes the latest.
  fixture.sql(`UPDATE tasks SET updated_at = iif(id = 'new', '3', '2')`)
  const place = { repoId: 'r', worktreeId: 'w' }
  // Without a task id the latest updated task is found, so 'new' with '3' wins over 'old' with
  // '2'. A given id selects that task unless it is archived, and another repository finds none.
  // The first place comes again at the end, to show that each entry gets its own answer, in order.
  const places = [
    place,
    { ...place, taskId: 'old' },
    { ...place, taskId: 'archived' },
    { ...place, repoId: 'other' },
    place,
  ]
  expect(database.getTaskForEachWorktree(places).map((task) => task?.id ?? null)).toEqual([
    'new',
    'old',
    null,
    null,
    'new',
  ])
  expect(database.getTaskForWorktree('r', 'w', 'old')).toMatchObject({ id: 'old' })
  expect(database.getTaskForEachWorktree([])).toEqual([])
})

test('tasks can be put in order by hand, also those that never were', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  for (const id of ['a', 'b', 'c']) database.upsertTask({ id, name: id, prompt: '' })
  // Sorts by comparing the keys as plain strings, which is the order that `manualOrder` stands
  // for.
  const order = () =>
    database
      .listTaskSummaries()
      .sort((a, b) => (a.manualOrder! < b.manualOrder! ? -1 : 1))
      .map(({ id }) => id)
  database.reorderTask('a', { before: 'c' })
  // Nobody has placed 'b' yet, so the check is just that 'a' comes directly before 'c'.
  expect(order().join()).toMatch(/a,c/)
  database.reorderTask('b', { after: 'c' })
  expect(order()).toEqual(['a', 'c', 'b'])
})

/**
 * A starting point at which nothing has been seen of the pull request; the watches just need a
 * complete one.
 */
const baseline = {
  headSha: null,
  checks: null,
  reviewsBy: null,
  failedCheckIds: null,
  mergeQueue: null,
  mergeability: null,
  checksSeen: false,
  headSeen: null,
  reviewOnlyReports: 0,
}

/**
 * A row with the column names of its table. The test adds `id` and `task_id`, which differ for
 * each task.
 */
const reviewItem = {
  kind: 'comment',
  home_key: 'h',
  worktree_id: 'w',
  root: null,
  path: 'a.ts',
  side: 'additions',
  start_line: 1,
  end_line: 1,
  quoted: '[]',
  excerpt: null,
  base_revision: null,
  scope_commit: null,
  note_id: null,
  note_version: null,
  body: 'b',
  origin_session_id: null,
  delivery_state: 'unsent',
  delivery_session_id: null,
  resolved_at: null,
  resolved_by_session_id: null,
  replies_seen_at: null,
  created_at: 1,
  updated_at: 1,
}

/**
 * Tables that fit the name pattern above but keep their rows when a task is deleted.
 */
const keptWithoutTask = ['task_groups', 'task_share_exports']
