/*
 * Follows automation runs through their states, from claim to verdict to closing, then checks
 * which task an item continues in and which worktrees may be reclaimed. The times are short
 * strings passed in by the tests, so every expected `createdAt` and `updatedAt` shows exactly
 * which write took effect. Where order matters they have one digit, because they are compared as
 * text.
 */
import { expect, test } from 'vitest'
import { openTestDatabase } from './testing/test-database.ts'

const run = { runId: 'run', provider: 'github', sourceRef: '#1', authDigest: 'me' }

test('a run goes from its claim to the first verdict, and starts over once it is closed', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const read = () => database.getAutomationRunReport('run')
  database.beginAutomationRunClaim(run, '1')
  // The run is still being claimed, and a verdict is only taken by an open run. The same holds for
  // the task on the next line, which is why `updatedAt` stays at '1'.
  expect(database.setAutomationRunReportVerdict(run, 'complete', null, '2')).toBe(false)
  database.setAutomationRunReportTask(run, 't', '2')
  expect(read()).toMatchObject({ state: 'claiming', taskId: null, authDigest: 'me', updatedAt: '1' })
  expect(database.listPendingAutomationRunClaims()).toHaveLength(1)
  expect([database.promoteAutomationRunClaim('run', '3'), database.promoteAutomationRunClaim('run', '4')]).toEqual([
    true,
    false,
  ])

  // Neither call may reset an open run: provider `x` is not stored, and `updatedAt` remains at the
  // '3' of the promotion.
  database.beginAutomationRunClaim({ ...run, provider: 'x' }, '5')
  database.openAutomationRunReport({ ...run, provider: 'x' }, '5')
  expect(read()).toMatchObject({ state: 'open', provider: 'github', createdAt: '1', updatedAt: '3' })
  database.setAutomationRunReportTask(run, 't', '6')
  database.setAutomationRunReportSession('run', 's', '6')
  expect(database.setAutomationRunReportVerdict(run, 'fail', 'why', '7')).toBe(true)
  // The first verdict stands; `updatedAt` below is still '7'.
  expect(database.setAutomationRunReportVerdict(run, 'complete', null, '8')).toBe(false)
  expect(database.listOpenAutomationRunReports()).toMatchObject([
    { taskId: 't', sessionId: 's', pendingVerdict: 'fail', pendingReason: 'why', updatedAt: '7' },
  ])

  database.closeAutomationRunReport('run', 'failed', '9')
  // Closing clears the pending verdict, but the run is no longer open, so a new one is refused.
  expect(database.setAutomationRunReportVerdict(run, 'complete', null, '10')).toBe(false)
  const fresh = { taskId: null, sessionId: null, pendingVerdict: null, pendingReason: null }
  // Reopening a closed run clears its task, session and verdict but keeps `createdAt`, whereas the
  // new claim at '13' replaces that too.
  database.openAutomationRunReport(run, '11')
  expect(read()).toMatchObject({ ...fresh, state: 'open', createdAt: '1', updatedAt: '11' })
  database.closeAutomationRunReport('run', 'done', '12')
  database.beginAutomationRunClaim({ ...run, sourceRef: '#2' }, '13')
  expect(read()).toMatchObject({ ...fresh, state: 'claiming', sourceRef: '#2', createdAt: '13' })
  database.forgetAutomationRunClaim('run')
  expect(read()).toBeUndefined()
  // The run was forgotten, so there is no row to update: the verdict itself inserts an open one
  // rather than being lost.
  expect(database.setAutomationRunReportVerdict(run, 'dismiss', null, '14')).toBe(true)
  expect(read()).toMatchObject({ state: 'open', pendingVerdict: 'dismiss', createdAt: '14' })
})

test('an item goes on in the task that was launched for it last and is still in use', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('a', 'b')
  const launch = (runId: string, taskId: string, now: string, triggerId?: string) =>
    database.recordAutomationRunLaunch(
      { runId, provider: 'github', sourceKind: 'pr', sourceRef: '#1', taskId, triggerId, launchKey: now },
      now,
    )
  const latest = (triggerId: string | null) => database.findLatestAutomationRunLaunch('github', '#1', triggerId)
  database.beginAutomationRunClaim({ ...run, runId: '1' }, '1')
  launch('1', 'a', '2', 'x')
  // A launch fills in the task of a run that exists, but leaves its state and creation time as
  // they were.
  expect(database.getAutomationRunReport('1')).toMatchObject({ state: 'claiming', taskId: 'a', createdAt: '1' })
  launch('2', 'a', '3', 'x')
  launch('3', 'b', '4', 'x')
  launch('4', 'gone', '5', 'x')
  // Null asks for launches without a trigger, not for those of any trigger.
  expect(latest(null)).toBeNull()
  // Run 4 is newer, but its task `gone` doesn't exist, so run 3 wins.
  expect(latest('x')).toEqual({ runId: '3', taskId: 'b', launchKey: '4', taskRuns: 1 })
  database.archiveTask('b')
  // With `b` archived, the item falls back to `a`, which has had two runs for it: 1 and 2.
  expect(latest('x')).toEqual({ runId: '2', taskId: 'a', launchKey: '3', taskRuns: 2 })

  // Unlike the search above, this list keeps archived tasks; it only leaves out deleted ones.
  expect(database.listAutomationRunTasks()).toEqual([
    { taskId: 'b', triggerId: 'x' },
    { taskId: 'a', triggerId: 'x' },
  ])
  expect(database.getNewestAutomationRunIds(['a', 'gone', 'b'])).toEqual(['2', '3'])
  expect(database.getAutomationRunTaskIds(['1', '4'])).toEqual(new Map([['1', 'a']]))
  // Empty input is answered without a query.
  expect([database.getNewestAutomationRunIds([]), database.getAutomationRunTaskIds([]).size]).toEqual([[], 0])
})

test('the worktrees that automations made can be reclaimed, unless the user brought them back', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('automated', 'by-hand')
  database.recordAutomationRunLaunch(
    { runId: '1', provider: 'schedule', sourceKind: null, sourceRef: 's', taskId: 'automated' },
    '1',
  )
  // Registers a worktree and binds it to a task. The defaults describe one that can be reclaimed,
  // so each call below varies a single condition.
  const add = (id: string, taskId: string, createdBy: 'user' | null = 'user', isMain = false) => {
    database.upsertWorktree({
      id,
      repoId: 'r',
      path: `/${id}`,
      branch: null,
      head: null,
      isMain,
      base: null,
      createdBy,
      sessionId: null,
    })
    database.addTaskWorktree(taskId, 'r', id, null)
  }
  add('made', 'automated')
  add('gone', 'automated')
  add('brought-back', 'automated')
  add('found', 'automated', null)
  add('main', 'automated', 'user', true)
  add('other', 'by-hand')
  database.markWorktreeReclaimed('gone')
  database.markWorktreeRecreated('brought-back')
  // Only `made` passes every condition: the others are already gone, brought back, without a
  // creator, the main worktree, or bound to a task that no automation launched.
  const retained = [{ taskId: 'automated', taskStatus: 'active', repoId: 'r', worktreeId: 'made', path: '/made' }]
  expect(database.listRetainedAutomationWorktrees()).toMatchObject(retained)
  // A separate statement serves the query for one task, so both must apply the same conditions.
  expect(database.listRetainedAutomationWorktrees('automated')).toMatchObject(retained)
  expect(database.listRetainedAutomationWorktrees('by-hand')).toEqual([])
})
