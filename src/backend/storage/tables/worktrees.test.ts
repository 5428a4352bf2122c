/*
 * Tests what the database keeps about worktrees and the records around them: task bindings,
 * pending deletions, planned places, push baselines and the last screens of terminals. Each test
 * opens its own database with `using`, which disposes of it at the end of the test. Most steps go
 * through the database's methods. Raw SQL is used to set up states, such as fixed times or damaged
 * values, before the methods read them back.
 */
import { gunzipSync, gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import type { ExitedTerminalRecord } from './terminals.ts'
import { openTestDatabase } from './testing/test-database.ts'

/**
 * A worktree as discovery would report it, without a known creator. The tests override single
 * fields.
 */
const found = {
  repoId: 'r',
  path: '/w',
  branch: 'b',
  head: 'h',
  isMain: false,
  base: 'main',
  createdBy: null,
  sessionId: null,
} as const

test('a worktree stays known when it is gone, and remembers who made it', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const announced: string[][] = []
  fixture.addTasks('t')
  database.addTaskWorktree('t', 'r', 'w', 'b')
  database.upsertWorktree({ id: 'w', ...found, createdBy: 'agent', sessionId: 's' })
  // Null means "not seen" for the path and base, so the earlier values stay. For the branch it
  // means a detached head and replaces the old value. The creator and session of the first record
  // stay as well.
  database.upsertWorktree({ id: 'w', ...found, path: null, base: null, branch: null })
  database.upsertWorktree({ id: 'other', ...found, repoId: 'r2' })
  // Queries anew at each call, so it shows the state after the latest change.
  const read = () => database.listWorktrees('r')[0]!
  expect(read()).toMatchObject({
    path: '/w',
    base: 'main',
    branch: null,
    createdBy: 'agent',
    sessionId: 's',
    goneAt: null,
  })
  expect(database.listWorktrees()).toHaveLength(2)

  database.setTaskRowChangeListener((ids) => announced.push(ids))
  // The second mark changes no row, because the time is only set while it is null. The listener
  // hears of the task once.
  database.transaction(() =>
    expect([database.markWorktreeGone('w'), database.markWorktreeGone('w')]).toEqual([true, false]),
  )
  expect(announced).toEqual([['t']])
  const rename = (branch: string, head: string) =>
    database.transaction(() => database.upsertWorktree({ id: 'w', ...found, branch, head }))
  // Finding the worktree again clears its gone mark and sets a branch. Those changes aren't what
  // is tested, so the list is emptied afterwards.
  rename('b', 'h')
  announced.length = 0
  rename('renamed', 'h')
  // Only the head changes here. Task rows watch the branch and the gone mark, so just the rename
  // before it is announced.
  rename('renamed', 'h2')
  expect(announced).toEqual([['t']])
  database.markWorktreeGone('w')
  expect([database.getTaskWorktreeEntries('t')[0]!.goneAt, database.countActiveWorktrees()]).toEqual([read().goneAt, 0])
  database.clearWorktreeGone('w')
  expect([read().goneAt, database.countActiveWorktrees()]).toEqual([null, 1])

  // The worktree was on the disk until now, so one time is written to both columns.
  database.markWorktreeReclaimed('w')
  expect(read()).toMatchObject({ goneAt: read().reclaimedAt, recreatedAt: null })
  // Restoring clears both marks but leaves `recreatedAt` null, as it wasn't the person who brought
  // the worktree back.
  database.markWorktreeRestored('w')
  expect(read()).toMatchObject({ goneAt: null, reclaimedAt: null, recreatedAt: null })
})

test('a path is in the innermost worktree around it, be that gone or not', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  // Two records share one path, and /work/ap is a prefix of /work/app as text without being a
  // folder around it.
  const places = { main: '/work/app', inner: '/work/app/trees/a', again: '/work/app/trees/a', other: '/work/ap' }
  for (const [id, path] of Object.entries(places)) database.upsertWorktree({ id, ...found, path })
  database.markWorktreeGone('inner')
  const around = (path: string) => database.findWorktreesAround(path).map(({ id }) => id)
  // For the same path, the live record comes before the one that is gone.
  expect(around('/work/app/trees/a/src/x.ts')).toEqual(['again', 'inner', 'main'])
  // A folder between two worktrees belongs to the outer one, and a folder above them all belongs
  // to none.
  expect([around('/work/app/trees/'), around('/work')]).toEqual([['main'], []])
  expect(database.listLiveWorktrees('r').map(({ id }) => id)).toEqual(['main', 'again', 'other'])
})

test('bindings tell who works where, and can be put back as they were', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const repoId = database.addRepo({ path: '/r', name: 'r' }).id
  fixture.addTasks('t', 'u', 'archived')
  database.addTaskWorktree('archived', repoId, 'w', null)
  database.archiveTask('archived')
  database.addTaskWorktree('t', repoId, 'w', null, { addedBy: 'agent', sessionId: 's' })
  // Binding the same pair again updates the branch, shortened from its full ref, and keeps who
  // added it first.
  database.addTaskWorktree('t', repoId, 'w', 'refs/heads/b')
  database.addTaskWorktree('u', repoId, 'w', '')
  // Known times make the order below certain, with 'u' newer than 't', and reveal whether a later
  // step touches a task.
  fixture.sql(`UPDATE tasks SET updated_at = id`)

  expect(database.getTasksForWorktree('w').map(({ taskId }) => taskId)).toEqual(['u', 't'])
  // Archived tasks are left out of the list above but still count as bound.
  expect(database.boundTaskIds('w').toSorted()).toEqual(['archived', 't', 'u'])
  const bindings = database.getWorktreeBindings('w')
  const binding = bindings.find(({ taskId }) => taskId === 't')!
  expect(binding).toMatchObject({ branch: 'b', addedBy: 'agent', sessionId: 's' })
  expect(bindings.find(({ taskId }) => taskId === 'u')).toMatchObject({
    branch: null,
    addedBy: 'user',
    sessionId: null,
  })

  database.removeTaskWorktree('t', 'w')
  expect(database.getTaskSummary('t')!.updatedAt).not.toBe('t')
  fixture.sql(`UPDATE tasks SET updated_at = id`)
  // A binding whose task or repository is unknown is passed over without an error. Only the last,
  // unchanged one is put back.
  for (const lost of [{ taskId: 'gone' }, { repoId: 'gone' }, {}])
    database.restoreTaskWorktreeBinding({ ...binding, ...lost })
  expect(database.getWorktreeBindings('w').filter(({ taskId }) => taskId !== 'u' && taskId !== 'archived')).toEqual([
    binding,
  ])
  // Removing a binding updates the task's time, but restoring it doesn't.
  expect(database.getTaskSummary('t')!.updatedAt).toBe('t')
})

test('an interrupted deletion of a worktree can be taken up again', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const binding = {
    taskId: 't',
    repoId: 'r',
    worktreeId: 'w',
    branch: null,
    addedAt: '1',
    addedBy: 'user',
    sessionId: null,
  }
  database.recordPendingWorktreeDeletion({ worktreeId: 'w', repoId: 'r', bindings: [], weTombstoned: false })
  // The worktree id is the key, so this record replaces the first one.
  database.recordPendingWorktreeDeletion({ worktreeId: 'w', repoId: 'r', bindings: [binding], weTombstoned: true })
  expect(database.listPendingWorktreeDeletions()).toEqual([
    { worktreeId: 'w', repoId: 'r', bindings: [binding], weTombstoned: true, startedAt: expect.any(String) },
  ])
  // Neither item is a valid binding. Each is dropped by itself, and the record stays readable with
  // an empty list.
  fixture.sql(`UPDATE pending_worktree_deletions SET bindings = '[5, {}]'`)
  expect(database.listPendingWorktreeDeletions()[0]!.bindings).toEqual([])
  database.clearPendingWorktreeDeletion('w')
  expect(database.listPendingWorktreeDeletions()).toEqual([])
})

test('a planned place keeps its last failure until it is planned anew', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  database.saveTaskPlannedPlace('t', 'r', { branchName: 'b' })
  expect(database.recordTaskPlannedPlaceFailure('t', 'r', 'no space', '2026')).toBe(true)
  // No place is planned for this repository, so there is nothing to note the failure on.
  expect(database.recordTaskPlannedPlaceFailure('t', 'x', 'no space', '2026')).toBe(false)
  expect(database.listTaskPlannedPlaces('t', 'r')).toEqual([
    { repoId: 'r', config: { branchName: 'b' }, lastError: 'no space' },
  ])
  database.saveTaskPlannedPlace('t', 'r', {})
  expect(database.listTaskPlannedPlaces('t')).toEqual([{ repoId: 'r', config: {}, lastError: null }])
  // A config that doesn't fit is left out when read, and the task then shows no planned places.
  // The row is still there, which is why the first removal below answers true.
  fixture.sql(`UPDATE task_planned_places SET config = '{"branchName":5}'`)
  expect([database.listTaskPlannedPlaces('t'), database.getTask('t')!.plannedPlaces]).toEqual([[], undefined])
  expect([database.removeTaskPlannedPlace('t', 'r'), database.removeTaskPlannedPlace('t', 'r')]).toEqual([true, false])
})

// The statements in `prepare` run after the baseline is stored, so each case changes one condition
// of a worktree that would otherwise be kept. A missing worktree row isn't taken as a sign that
// the worktree is gone.
test.each([
  { name: 'a worktree of an active task', prepare: [], kept: true },
  { name: 'a worktree of which no row is known', prepare: ['DELETE FROM worktrees'], kept: true },
  { name: 'one whose task is archived', prepare: [`UPDATE tasks SET status = 'archived'`], kept: false },
  { name: 'one that is gone', prepare: [`UPDATE worktrees SET gone_at = '1'`], kept: false },
  { name: 'one that no task is bound to', prepare: ['DELETE FROM task_worktrees'], kept: false },
])('the last push seen is kept or forgotten: $name', ({ prepare, kept }) => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  database.addTaskWorktree('t', 'r', 'w', null)
  database.upsertWorktree({ id: 'w', ...found })
  database.setPushBaseline('w', 'a', 3)
  // Replaces the whole baseline: without a count, the earlier 3 becomes null.
  database.setPushBaseline('w', 'b')
  for (const statement of prepare) fixture.sql(statement)
  expect(database.prunePushBaselines()).toBe(kept ? 0 : 1)
  expect(database.getPushBaseline('w')).toEqual(kept ? { sha: 'b', logCount: null } : undefined)
})

test('the last screens of terminals are kept, the newest only, and go with their terminals', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const record: ExitedTerminalRecord = {
    terminalId: 'a',
    kind: 'command',
    commandId: 'c',
    commandLine: null,
    openedBySessionId: null,
    installId: 'i',
    cols: 80,
    rows: 24,
    exitCode: 1,
    exitSignal: null,
    stopped: true,
    programStatus: null,
    exitedAt: '2026',
    altScreen: false,
  }
  const screen = gzipSync('screen')
  database.saveTerminalExitScreen(record, screen, null, '1')
  database.saveTerminalExitScreen({ ...record, terminalId: 'b' }, screen, screen, '2')
  // Saving terminal 'a' again replaces its record and makes it the newest, ahead of 'b'.
  database.saveTerminalExitScreen({ ...record, exitCode: 2 }, screen, null, '3')
  // A stored kind of 'shell' is read back as 'user'.
  fixture.sql(`UPDATE exited_terminals SET kind = 'shell' WHERE terminal_id = 'b'`)
  expect(database.listTerminalExitScreensNewestFirst()).toEqual([
    { ...record, exitCode: 2 },
    { ...record, terminalId: 'b', kind: 'user' },
  ])
  expect(gunzipSync(database.getTerminalExitScreenBlobs('b')!.exitText!).toString()).toBe('screen')
  // Leaves only 'a', which was saved without a text, hence null for it and undefined for 'b'.
  database.keepNewestTerminalExitScreens(1)
  expect([database.getTerminalExitScreenBlobs('b'), database.getTerminalExitScreenBlobs('a')?.exitText]).toEqual([
    undefined,
    null,
  ])
  database.deleteTerminalMetadata('a')
  expect(database.getTerminalExitScreenBlobs('a')).toBeUndefined()
})
