/*
 * Follows claimed automation runs until their verdict is reported. A run is kept twice: as a
 * stored row, which outlasts the process, and as an entry in `live`, which holds what this process
 * has seen of it. Verdicts arise from session events, launch outcomes, vanished tasks and
 * `reconcile`; all of them pass through `decide`, which stores them, and `reportVerdict`, which
 * sends them and closes the row. A launch calls `claim`, then `noteTask`, then `noteOutcome`.
 * Storage failures are mostly logged and passed over, so that a run goes on in memory even when
 * its row could not be written.
 */
import { runEndReasons as reasons } from '#common/automations/run-end-reasons.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { clipText } from '#common/text/clip-text.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { AutomationRun, AutomationRunKey, AutomationRunVerdict } from '#backend/storage/tables/automation-runs.ts'
import type { ActionableEvent } from '../records.ts'
import type { AutomationLaunchResult } from '../runs/outcomes.ts'
import type { AutomationClient } from '../service/automation-client.ts'
import { refusalOf } from '../service/automation-service.ts'
import { followSession, judgeSessions, newLiveRun, type LiveRun } from './live-runs.ts'
import { createReportSender, type SenderParts } from './report-sender.ts'
import { isWorking, verdictFromOutcome, type Verdict } from './verdicts.ts'

interface QueueParts extends SenderParts {
  db: AppDatabase
  events: BackendEventEmitter
  backend: Pick<AutomationClient, 'claimRun' | 'getRun' | 'reportRun'>
  listTaskSessions: (taskId: string) => SessionRecord[]
  /**
   * Called once a 'complete' verdict is stored for a run with a known task. It may throw or return
   * a promise that rejects: either is only logged.
   */
  onRunCompleted: (taskId: string, sessionId: string | null) => unknown
}

const activityGraceMs = 60_000
const maxReasonLength = 500
const closedStates = { complete: 'done', fail: 'failed', dismiss: 'dismissed' } as const

/**
 * Makes sure that every run which is claimed here gets exactly one verdict. A claim is stored before it is requested,
 * and a verdict before it is sent; `reconcile` finishes what a crash or a failed request has left.
 */
export function createAutomationReportQueue(parts: QueueParts) {
  const { db, events, backend, logger, authDigest, clock } = parts
  const end = new AbortController()
  const disposed = end.signal
  const sender = createReportSender(parts, disposed)
  const live = new Map<string, LiveRun>()
  // Ids of runs with a request under way. `claiming` keeps `recoverClaim` away from a claim that
  // still waits for its answer, and `reporting` keeps two sends of one run from overlapping.
  const [claiming, recovering, reporting] = [new Set<string>(), new Set<string>(), new Set<string>()]
  const time = () => new Date(clock.now()).toISOString()

  /** Runs a step. A failure is logged and answered with undefined. */
  function guarded<T>(label: string, runId: string, step: () => T): T | undefined {
    // Covers synchronous steps only: a promise would be returned as it is, and its later rejection
    // would not be caught here.
    try {
      return step()
    } catch (err) {
      logger.warn(`failed to ${label}`, { runId, err })
      return undefined
    }
  }

  // Null means that there is no row, undefined that reading failed. `decide` treats the two
  // differently.
  const readRow = (runId: string) =>
    guarded('read an automation run report', runId, () => db.getAutomationRunReport(runId) ?? null)
  const dropClaim = (runId: string) =>
    guarded('drop a pending automation run claim', runId, () => db.forgetAutomationRunClaim(runId))
  const takeLive = (key: AutomationRunKey) => live.getOrInsert(key.runId, newLiveRun(key, clock.now()))
  // Decided runs are passed over, so later events of the task can't reach a run that already has
  // its verdict.
  const undecidedOf = (taskId: string | undefined) => live.values().find((run) => run.taskId === taskId && !run.decided)

  async function claim({ id: runId, provider, sourceRef }: ActionableEvent): Promise<string> {
    const key = { runId, provider, sourceRef, authDigest: authDigest() }
    claiming.add(runId)
    try {
      guarded('record a pending automation run claim', runId, () => db.beginAutomationRunClaim(key, time()))
      const answer = await backend.claimRun(runId)
      if (answer !== 'claimed') dropClaim(runId)
      else {
        const label = 'record a claimed automation run'
        const isOpen = guarded(label, runId, () => db.promoteAutomationRunClaim(runId, time()))
        // Also reached when the pending claim could not be stored or promoted. The open row is
        // then made from the key alone.
        if (!isOpen) guarded(label, runId, () => db.openAutomationRunReport(key, time()))
        // While `awaitingOutcome` is set, `reconcileRow` doesn't judge the run, however long its
        // launch takes.
        if (!disposed.aborted) live.set(runId, { ...newLiveRun(key, clock.now()), awaitingOutcome: true })
      }
      return answer
    } catch (err) {
      // Without a refusal, the claim may have gone through although its answer was lost. The
      // pending row then stays, and `recoverClaim` looks the run up.
      if (refusalOf(err)) dropClaim(runId)
      throw err
    } finally {
      claiming.delete(runId)
    }
  }

  async function recoverClaim(row: AutomationRun): Promise<void> {
    const { runId } = row
    if (claiming.has(runId) || recovering.has(runId)) return
    recovering.add(runId)
    try {
      const run = await backend.getRun(runId)
      // The lookup took time, in which the run may have been claimed anew or become live, so this
      // is checked again before the row is touched.
      if (disposed.aborted || claiming.has(runId) || live.has(runId)) return
      if (!run?.onThisMachine || (run.status !== 'claimed' && run.status !== 'running')) return dropClaim(runId)
      const label = 'record a recovered automation run claim'
      if (!guarded(label, runId, () => db.promoteAutomationRunClaim(runId, time()))) return
      await decide(takeLive(row), { verdict: 'dismiss', reason: reasons.claimResponseLost })
    } catch (err) {
      logger.debug('failed to look up a pending automation run claim', { runId, err })
    } finally {
      recovering.delete(runId)
    }
  }

  /** Decides a run. Only the first verdict counts. Never rejects. */
  async function decide(key: AutomationRunKey, { verdict, reason: given }: Verdict): Promise<void> {
    const { runId } = key
    const run = live.get(runId)
    // Marked before anything is awaited, so that events which arrive during the send no longer
    // find the run undecided.
    if (run) Object.assign(run, { decided: true, awaitingOutcome: false })
    // Each stretch of white space becomes one space, and a blank reason becomes null: "Disk\n
    // full " is stored as "Disk full", "  \n" as null.
    const reason = clipText(given?.replace(/\s+/g, ' ').trim() ?? '', maxReasonLength) || null
    const isStored = guarded('store an automation run verdict', runId, () =>
      db.setAutomationRunReportVerdict(key, verdict, reason, time()),
    )
    if (isStored && verdict === 'complete' && run?.taskId) {
      // `Promise.try` also turns a synchronous throw into a rejection, so a failing callback can't
      // keep the verdict from being sent.
      Promise.try(parts.onRunCompleted, run.taskId, run.boundSessionId).catch((err: unknown) =>
        logger.warn('onRunCompleted failed', { runId, err }),
      )
    }
    if (disposed.aborted) return
    // False means that the row didn't take this verdict. If it is open with an earlier one, that
    // is sent instead: with 'complete' pending, a later 'dismiss' sends 'complete' again. If it is
    // closed or missing, there is nothing to send. When storing or reading failed, the verdict is
    // sent as given, since the row can't be consulted.
    const row = isStored === false ? readRow(runId) : undefined
    if (row === undefined) await reportVerdict(key, verdict, reason)
    else if (row?.state !== 'open') live.delete(runId)
    else if (row.pendingVerdict) await reportVerdict(row, row.pendingVerdict, row.pendingReason)
  }

  async function reportVerdict(key: AutomationRunKey, verdict: AutomationRunVerdict, reason: string | null) {
    const { runId, authDigest: claimedAs = null } = key
    if (reporting.has(runId) || sender.isParked(runId)) return
    reporting.add(runId)
    const result = await sender.send({ runId, verdict, reason, claimedAs })
    reporting.delete(runId)
    if (result !== 'ok') logger.info('an automation run was not reported', { runId, result })
    // 'permanent' and 'elsewhere' are final, so the row is closed as unreportable. After 'auth',
    // 'parked' or 'transient-exhausted' it stays open, and `reconcile` sends its stored verdict
    // later.
    if (result !== 'ok' && result !== 'permanent' && result !== 'elsewhere') return
    const state = result === 'ok' ? closedStates[verdict] : 'unreportable'
    guarded('close an automation run report', runId, () => db.closeAutomationRunReport(runId, state, time()))
    live.delete(runId)
    if (result === 'ok' && !disposed.aborted) events.emit('automation-runs-changed', {})
  }

  function noteSession(session: SessionRecord): void {
    const run = undecidedOf(session.taskId)
    if (!run) return
    // `followSession` may bind the run to another session by changing `run` itself. The former id
    // is kept to store the session only when it changed.
    const { runId, boundSessionId: before } = run
    const waitsToStart = session.launchObstacles !== undefined
    if (waitsToStart !== run.waitsToStart) {
      run.waitsToStart = waitsToStart
      events.emit('automation-runs-changed', {})
    }
    const verdict = followSession(run, session, clock.now())
    if (run.boundSessionId !== before) {
      guarded("record an automation run's session", runId, () =>
        db.setAutomationRunReportSession(runId, run.boundSessionId, time()),
      )
    }
    if (verdict) void decide(run, verdict)
  }

  const isGone = (taskId: string) => (db.getTaskSummary(taskId)?.status ?? 'archived') === 'archived'
  const isLaunching = (taskId: string | null) => taskId !== null && db.getTaskSummary(taskId)?.hasLaunchSession === true

  async function reconcileRow(row: AutomationRun): Promise<void> {
    if (reporting.has(row.runId)) return
    // A stored verdict is only sent, never judged anew.
    if (row.pendingVerdict) return reportVerdict(row, row.pendingVerdict, row.pendingReason)
    const run = live.get(row.runId)
    if (run?.awaitingOutcome) return
    // Without a live entry, as after a restart, a run is not recent and is judged at once.
    const isRecent = run !== undefined && clock.now() - run.lastActivityAt < activityGraceMs
    const taskId = row.taskId ?? run?.taskId
    // The launch notes its task before it stores it, and the last back end may have ended in between.
    const neverBegan = !taskId || (!run && !row.sessionId && !db.getTaskSummary(taskId))
    // With an entry last active 59,999 ms ago, the run is left for a later pass; at 60,000 ms it
    // is dismissed.
    if (neverBegan)
      return isRecent ? undefined : decide(row, { verdict: 'dismiss', reason: reasons.stoppedBeforeProcessing })
    if (isRecent && run.liveOwned) return
    if (isGone(taskId)) return decide(row, { verdict: 'dismiss', reason: reasons.taskGone })
    if (isLaunching(taskId)) return

    // If `run` exists, `taken` below is the same object. Judging comes first, while it still holds
    // its former `liveOwned` and `lastActivityAt`.
    const found = judgeSessions(row, run, parts.listTaskSessions(taskId))
    const taken = Object.assign(takeLive(row), { taskId, liveOwned: true, lastActivityAt: clock.now() })
    // A row names its session only once that has begun the turn.
    if (row.sessionId) Object.assign(taken, { boundSessionId: row.sessionId, progress: 'active' })
    if (!('live' in found)) return decide(taken, found)
    // Takes the same path as a 'state-changed' event, so the run is followed even if that event
    // was missed.
    if (isWorking(found.live)) noteSession(found.live)
  }

  async function reconcile(): Promise<void> {
    // Claims come first, because recovering one opens its row, which may still need work when the
    // open rows are read below.
    await Promise.all(db.listPendingAutomationRunClaims().map(recoverClaim))
    if (disposed.aborted) return
    const rows = db.listOpenAutomationRunReports()
    // During a pause only the probe is sent, so it is chosen before the rows start sending. It
    // remains due while it is being sent or its row is open.
    sender.chooseProbe(
      rows.flatMap(({ runId, pendingVerdict }) => (pendingVerdict && !reporting.has(runId) ? runId : [])),
      (probe) => reporting.has(probe) || rows.some(({ runId }) => runId === probe),
    )
    // All at once, so that each acts on its row as it was just read, and no retry holds up the others.
    await Promise.all(
      rows.map((row) =>
        reconcileRow(row).catch((err: unknown) =>
          logger.warn('automation run reconcile failed for a report', { runId: row.runId, err }),
        ),
      ),
    )
  }

  function dismissGoneTasks(): void {
    for (const run of live.values()) {
      // A run that awaits its outcome is left to `noteOutcome`, which knows how the launch ended.
      if (run.decided || run.awaitingOutcome || !run.taskId || !isGone(run.taskId)) continue
      void decide(run, { verdict: 'dismiss', reason: reasons.taskGone })
    }
  }

  // What the last back end was launching goes on, and a quick agent may be done before the first pass over the runs.
  for (const row of db.listOpenAutomationRunReports()) {
    if (row.sessionId || !isLaunching(row.taskId)) continue
    // `launchedHere` lets a failed spawn fail this run in the handler below.
    Object.assign(takeLive(row), { taskId: row.taskId, launchedHere: true })
  }

  const stopListening = listen(events, {
    'state-changed': noteSession,
    'tasks-changed': dismissGoneTasks,
    'task-rows-changed': dismissGoneTasks,
    'task-session-spawn-failed'({ taskId, error }) {
      const run = undecidedOf(taskId)
      // Counts only before the turn has made progress, and not for a run that follows an existing
      // session, for which `noteTask` sets `launchedHere` to false.
      if (run?.launchedHere && run.progress === 'none') void decide(run, { verdict: 'fail', reason: error.message })
    },
    'auth-changed': reconcile,
  })

  return {
    claim,
    reconcile,

    /**
     * Notes the task of a run. To be called before the launch, so that neither a crash nor a quick agent comes in
     * between.
     */
    noteTask(runId: string, taskId: string, followedSessionId: string | null): void {
      const run = live.get(runId)
      if (!run) return
      Object.assign(run, { taskId, expectedSessionId: followedSessionId, launchedHere: followedSessionId === null })
      guarded("record an automation run's task", runId, () => db.setAutomationRunReportTask(run, taskId, time()))
    },

    noteOutcome(outcome: AutomationLaunchResult): void {
      const run = live.get(outcome.event.id)
      const verdict = verdictFromOutcome(outcome)
      if (run && verdict) void decide(run, verdict)
      else if (run && outcome.result === 'launched') {
        // From here on `reconcileRow` may judge the run, but the grace period starts anew.
        Object.assign(run, { awaitingOutcome: false, liveOwned: true, lastActivityAt: clock.now() })
      }
    },

    dispose(): void {
      // Ends the retries, and calls still under way check the signal before they add to `live`.
      // Open rows stay stored for the next start.
      end.abort()
      stopListening()
      live.clear()
    },
  }
}

export type AutomationReportQueue = ReturnType<typeof createAutomationReportQueue>
