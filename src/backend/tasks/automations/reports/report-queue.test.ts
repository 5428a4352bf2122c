/*
 * Drives the report queue against the automation service that runs in this process, with a test
 * database and a clock that moves only when a test moves it. A test fires the schedule, lets a
 * queue claim the run, then feeds it outcomes or session states and reads the status back through
 * the client. A second queue on the same database shows what survives a restart, since only stored
 * records pass from one to the other. The last test checks the verdicts on sessions by themselves.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { runEndReasons as reasons } from '#common/automations/run-end-reasons.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createAutomationClient } from '../service/automation-client.ts'
import { AutomationServiceError } from '../service/automation-service.ts'
import { createLocalAutomationService } from '../service/local-service.ts'
import { createAutomationReportQueue } from './report-queue.ts'
import { verdictFromSession } from './verdicts.ts'

const hourMs = 3_600_000

/** Opens an hourly schedule on the service in this process, with a clock and a sign-in that the test sets. */
async function open() {
  const fixture = openTestDatabase()
  onTestFinished(() => fixture[Symbol.dispose]())
  const { database: db } = fixture
  const { logger } = createRecordingLogger()
  const events = new BackendEventEmitter({ logger })
  // The clock starts at 00:10 UTC, so the hourly schedule is first due at 01:00. Moving it by one
  // hour to 01:10 passes exactly one due time.
  const world = { now: Date.parse('2026-01-05T00:10Z'), digest: 'ada', sessions: [] as SessionRecord[] }
  const now = () => world.now
  const searchItems = () => Promise.reject(new Error('No queries here'))
  const { service, fireDue } = createLocalAutomationService({ db, logger, now, searchItems, onFired() {} })
  const client = createAutomationClient(service, 'here')
  const { id } = await client.createTrigger({
    name: 'Hourly',
    provider: 'schedule',
    prompt: 'Go',
    enabled: true,
    scheduleRRule: 'FREQ=HOURLY;BYMINUTE=0',
    scheduleTimezone: 'UTC',
    scheduleStartDate: '2026-01-01',
  })
  return {
    db,
    id,
    world,
    client,
    events,
    fireDue,
    async nextEvent(this: void) {
      // Answers the first event in the list, so a test that wants a second run claims the first
      // before it asks again.
      world.now += hourMs
      await fireDue()
      return (await client.listEvents())[0]!
    },
    /** Starts a queue. A second one stands for the back end after a restart. */
    startQueue: () =>
      createAutomationReportQueue({
        db,
        logger,
        backend: client,
        events,
        // The digest and the sessions are read from `world` at each call, so a test can change
        // them while a queue is in use.
        authDigest: () => world.digest,
        clock: { now, sleep: async () => {} },
        listTaskSessions: () => world.sessions,
        onRunCompleted() {},
      }),
  }
}

test('the times that were missed give one run, and a schedule that is switched off gives none', async () => {
  const { id, world, client, fireDue } = await open()
  const runs = () => client.listRuns({ triggerId: id, before: null, limit: 10 })
  // At 00:10 nothing is due yet, so there is no run.
  await fireDue()
  expect(await runs()).toEqual([])
  world.now += 50 * hourMs
  // Fifty due times have passed, from 01:00 on the first day to 02:00 two days later. The two
  // calls at once check that overlapping rounds don't each add a run.
  await Promise.all([fireDue(), fireDue()])
  expect(await runs()).toMatchObject([{ status: 'queued' }])
  await client.setEnabled(id, false)
  world.now += 50 * hourMs
  await client.setEnabled(id, true)
  await fireDue()
  // Still one run: switching off expired the queued one, and the fifty hours spent switched off
  // added none.
  expect(await runs()).toMatchObject([{ status: 'expired', expiredCause: 'disabled' }])
})

test('a clock that was ahead for a while silences neither schedules nor the day after', async () => {
  const { db, id, world, client, fireDue } = await open()
  const trueNow = world.now
  // The clock jumps 1000 days ahead, and 200 runs are asked for there before it goes back.
  world.now += 1000 * 24 * hourMs
  for (let run = 0; run < 200; run++) await client.runNow(id)
  world.now = trueNow
  await fireDue()
  // The due time must lie an hour ahead of the true clock, not years away, or the schedule would
  // stay silent until then.
  expect(db.getLocalAutomation(id)?.dueAt).toBe('2026-01-05T01:00:00.000Z')
  world.now += hourMs
  await fireDue()
  expect(await client.listRuns({ triggerId: id, before: null, limit: 1 })).toMatchObject([{ status: 'queued' }])
})

// The run that a person asked for leaves two entries, one queued and one expired. The scheduled
// one leaves a single dismissed entry, as its next time comes anyway.
test.each([
  { name: 'asked for comes again', isAskedFor: true, left: ['queued', 'expired'] },
  { name: 'of the schedule waits for its next time', isAskedFor: false, left: ['dismissed'] },
])('after a kill before the launch, a run $name', async ({ isAskedFor, left }) => {
  const { id, client, nextEvent, startQueue } = await open()
  if (isAskedFor) await client.runNow(id)
  const event = isAskedFor ? (await client.listEvents())[0]! : await nextEvent()
  const killed = startQueue()
  await killed.claim(event)
  // The task id has no row in the database, as when the process ends between the note and the
  // creation of the task.
  killed.noteTask(event.id, 'a task that was never stored', null)
  killed.dispose()
  await startQueue().reconcile()
  const runs = await client.listRuns({ triggerId: id, before: null, limit: 10 })
  expect(runs.map(({ status }) => status)).toEqual(left)
})

test.each([
  { wasGranted: true, run: { status: 'dismissed', failureReason: reasons.claimResponseLost } },
  { wasGranted: false, run: { status: 'queued' } },
])('a claim whose answer was lost leaves the run $run.status', async ({ wasGranted, run }) => {
  const { db, client, nextEvent, startQueue } = await open()
  const event = await nextEvent()
  // Claiming directly at the client makes the service grant the run before the queue's own attempt
  // fails. In the other case the service never hears of a claim.
  if (wasGranted) await client.claimRun(event.id)
  vi.spyOn(client, 'claimRun').mockRejectedValue(new Error('Cut'))
  await expect(startQueue().claim(event)).rejects.toThrow('Cut')
  // A fresh queue has only the stored claim to go by, and has to ask the service what became of
  // it.
  await startQueue().reconcile()
  expect(await client.getRun(event.id)).toMatchObject(run)
  // Either way, neither a pending claim nor an open report may remain, or later rounds would take
  // them up again.
  expect([db.listPendingAutomationRunClaims(), db.listOpenAutomationRunReports()]).toEqual([[], []])
})

test('a run whose launch was cut off by a kill ends with the turn of that launch and its helpers', async () => {
  const { db, client, events, nextEvent, startQueue, world } = await open()
  const event = await nextEvent()
  const killed = startQueue()
  await killed.claim(event)
  const { id: taskId } = db.createTask({ name: 'Run', prompt: 'Go' })
  // The task is stored and marked as having its launch session, but the queue is disposed of
  // before it learns how the launch went.
  db.updateTask(taskId, { hasLaunchSession: true })
  killed.noteTask(event.id, taskId, null)
  killed.dispose()

  const queue = startQueue()
  await queue.reconcile()
  function show(session: Partial<SessionRecord>) {
    world.sessions = [{ id: 'session', taskId, strategy: 'acp', ...session } as SessionRecord]
    events.emit('state-changed', world.sessions[0]!)
  }
  // The null in `noteTask` names no session, so the run takes the first one of its task that is
  // seen working.
  show({ state: 'running' })
  db.updateTask(taskId, { hasLaunchSession: false })
  const backgroundTasks = [{ taskId: 'scout', description: 'Look around' }]
  // The turn is over, but a helper is still listed, so the run has to stay claimed even an hour
  // later.
  show({ state: 'idle', backgroundTasks })
  world.now += hourMs
  await queue.reconcile()
  expect(await client.getRun(event.id)).toMatchObject({ status: 'claimed' })
  // The helper is still listed, yet `unread` ends the run. The report is sent after the event
  // returns, hence the wait.
  show({ state: 'unread', backgroundTasks })
  await vi.waitFor(async () => expect(await client.getRun(event.id)).toMatchObject({ status: 'done' }))
})

test('a refused sign-in pauses all reports until a probe gets through, and the first verdict holds', async () => {
  const { world, client, nextEvent, startQueue } = await open()
  const queue = startQueue()
  const first = await nextEvent()
  await queue.claim(first)
  const second = await nextEvent()
  await queue.claim(second)
  const report = vi.spyOn(client, 'reportRun').mockRejectedValueOnce(new AutomationServiceError(401, 'No'))
  queue.noteOutcome({ event: first, result: 'launch-failed', error: new Error('First') })
  // Lets the refused report settle, so that the queue knows of the 401 before the next outcomes
  // arrive.
  await new Promise(setImmediate)
  queue.noteOutcome({ event: first, result: 'aborted', cause: 'error' })
  queue.noteOutcome({ event: second, result: 'prior-still-running' })
  await queue.reconcile()
  // One call in all: neither the second run's outcome nor the round of `reconcile` may send
  // anything during the pause.
  expect(report).toHaveBeenCalledTimes(1)

  world.now += hourMs
  // The first attempt after the pause fails for another reason. That doesn't start a new pause, as
  // the next round succeeds without the clock moving.
  report.mockRejectedValueOnce(new Error('Cut'))
  await queue.reconcile()
  await queue.reconcile()
  // `First` is the reason of the launch failure, so the later `aborted` for the same run has
  // changed nothing.
  expect(await client.getRun(first.id)).toMatchObject({ status: 'failed', failureReason: 'First' })
  expect(await client.getRun(second.id)).toMatchObject({ status: 'dismissed' })
})

// The run is claimed as `ada`. A 404 is final for the sign-in that claimed it, but under `bob` it
// only holds the report back until `ada` returns. A 409 is final under `bob` too.
test.each([
  { status: 404, digest: 'ada', state: 'unreportable' },
  { status: 409, digest: 'bob', state: 'unreportable' },
  { status: 404, digest: 'bob', state: 'dismissed' },
])('a report that $digest sends and gets $status for ends $state', async ({ status, digest, state }) => {
  const { db, world, client, nextEvent, startQueue } = await open()
  const event = await nextEvent()
  await startQueue().claim(event)
  const queue = startQueue()
  const report = vi.spyOn(client, 'reportRun').mockRejectedValueOnce(new AutomationServiceError(status, 'No'))
  world.digest = digest
  await queue.reconcile()
  await queue.reconcile()
  // The second round under the same digest must not send the report again.
  expect(report).toHaveBeenCalledTimes(1)
  world.digest = 'ada'
  await queue.reconcile()
  expect(db.getAutomationRunReport(event.id)?.state).toBe(state)
})

// An undefined verdict means that the run stays open. Some states need more than their name:
// `errored` fails with a plain error, but stays open while a retry is pending, without an error,
// or when the quota is used up. A cancelled turn dismisses the run only if it had become active.
test.each<{ session: Partial<SessionRecord>; isActive?: boolean; verdict: string | undefined }>([
  { session: { state: 'unread' }, verdict: 'complete' },
  { session: { state: 'idle', lastStopReason: 'cancelled' }, verdict: 'dismiss' },
  { session: { state: 'idle', lastStopReason: 'cancelled' }, isActive: false, verdict: undefined },
  { session: { state: 'idle', limitHeld: true }, verdict: undefined },
  {
    session: { state: 'idle', limitOutcome: { kind: 'no-room', at: 1, limitAt: 1, fromAccountId: null } },
    verdict: 'fail',
  },
  {
    session: { state: 'errored', turnRetry: { phase: 'pending', attempt: 1, maxAttempts: 3, nextRetryAt: '' } },
    verdict: undefined,
  },
  { session: { state: 'errored', lastError: { code: 'x', message: 'Broken' } }, verdict: 'fail' },
  { session: { state: 'errored' }, verdict: undefined },
  {
    session: {
      state: 'errored',
      lastError: { code: 'quota_exhausted', message: 'Used up' },
      limitOutcome: { kind: 'no-room', at: 1, limitAt: 1, fromAccountId: null },
    },
    verdict: undefined,
  },
  { session: { state: 'terminated' }, isActive: false, verdict: 'fail' },
  { session: { state: 'terminated', stopping: true, limitHeld: true }, verdict: undefined },
  { session: { state: 'disconnected' }, verdict: undefined },
])('the session $session gives $verdict', ({ session, isActive = true, verdict }) => {
  expect(verdictFromSession(session as SessionRecord, isActive)?.verdict).toBe(verdict)
})
