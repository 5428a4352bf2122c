/*
 * Holds agents' actions back until they are approved, then runs them and tells the session that
 * asked. A request is stored as pending, and `decide` takes it on, called by `resolve` for the
 * user or by a grant; after a recheck it is marked as running, queued in `run`, carried out in
 * `execute` and ended in `settle`. The database holds the status, `open` mirrors the unfinished
 * requests in memory, `beingDecided` keeps out a second answer, and `approvedBy` carries the terms
 * from decision to settlement. Executors have to be registered before `resumeCutOff`, since an
 * action without one ends as changed.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type {
  ApprovalAnswer,
  ApprovalChange,
  ApprovalChoice,
  ApprovalGrantScope,
  ApprovalKind,
  ApprovalSeverity,
  PendingApproval,
  SettledApprovalStatus,
} from '#common/approvals/approval.ts'
import { approvalGrantScopes } from '#common/approvals/approval.ts'
import type { ApprovalFacts } from '#common/approvals/facts.ts'
import { choicesOf, grantScopesOf, severityOf } from '#common/approvals/rules.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { Inbox } from '#backend/agents/sessions/inbox/inbox-service.ts'
import { createKeyedRunQueue } from '#backend/agents/sessions/manager/registry/run-queue.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { ApprovalRequestRecord } from '#backend/storage/tables/approvals.ts'
import type { ActionJournal, ApprovalExecutor } from './approval-executor.ts'
import { createApprovalGrants, type ApprovalGrants } from './approval-grants.ts'
import { summarizeApproval } from './approval-summary.ts'

export interface NewApproval {
  requesterSessionId: string
  kind: ApprovalKind
  /** What the executor needs to carry the action out. */
  args: unknown
  /** Facts that the executor checks again before the action runs. */
  preconditions: unknown
  /**
   * Severity, summary, grant scopes and choices are all derived from these.
   */
  facts: ApprovalFacts
}

/**
 * `approved` means only that a grant fits. The action still has to pass its recheck, and its
 * outcome comes through the inbox.
 */
export interface FiledApproval {
  status: 'approved' | 'awaiting-approval'
  approvalId: string
  summary: string
  /** The grant that has approved the action in advance. */
  approvedBy?: ApprovalGrantScope
  /** `session`: the request ends without an answer when its session does. */
  expiresWith?: 'session'
  /** The session has asked for the same before, and still waits for an answer. */
  repeated?: true
}

/**
 * `answering` is a request still pending whose decision is under way; `running` is one whose
 * approval has been recorded, even if its action still queues.
 */
export type CancelledApproval =
  | { result: 'not-found' | 'cancelled' | 'answering' | 'running' }
  | { result: 'settled'; outcome: SettledApprovalStatus }

/**
 * What agents may not do without the user. A request waits until the user decides, and its action runs after that; no
 * two answers decide one request. The session that asked finds the outcome in its inbox.
 */
export interface ApprovalQueue extends Pick<ApprovalGrants, 'listAlways' | 'revoke'> {
  /** Registers an executor. The result unregisters it. */
  registerExecutor(executor: ApprovalExecutor): () => void
  /**
   * Asking again for the same thing while the first request is pending files nothing new and
   * answers with the first one's id.
   */
  request(request: NewApproval): FiledApproval
  /** Answers a request. Fails for an answer that makes no sense, or that the request doesn't offer. */
  resolve(id: string, decision: string, grant?: string, choice?: string): Promise<ApprovalAnswer>
  /** Takes a request back, for the session that made it. */
  cancel(id: string, requesterSessionId: string): CancelledApproval
  /**
   * Includes approved requests that are still running, oldest first.
   */
  listPending(): PendingApproval[]
  /**
   * The gravest severity among the session's undecided requests, or undefined when none waits.
   */
  awaitingApprovalOf(sessionId: string): ApprovalSeverity | undefined
  awaitingSessions(): Map<string, ApprovalSeverity>
  /** Removes the requests and grants of sessions that are gone. @uncalled */
  sweepRetired(): void
  /** Runs the actions that the user had approved before the last back end ended, and that had not begun. */
  resumeCutOff(): void
  /**
   * Only stops listening to session events. Queued actions are held back by `background`.
   */
  dispose(): void
}

export interface ApprovalQueueOptions {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  inbox: Pick<Inbox, 'append'>
  journal: ActionJournal
  /** Aborted when the back end ends: what has not begun by then is for the next one. */
  background: AbortSignal
}

/** A request that pages know of and that is still open. */
interface OpenApproval {
  requesterSessionId: string
  severity: ApprovalSeverity
  /**
   * Set once the action is approved. The request stays open until it is settled, but its session
   * no longer counts as waiting for the user.
   */
  isRunning: boolean
}

/**
 * How a request was approved. It is stored until the action begins, so that the next back end can run it; once the action
 * has begun, nobody could tell how far it came.
 */
interface ApprovalTerms {
  /** The grant that has decided by itself. */
  grant?: ApprovalGrantScope
  /** What the user picked along with approving. */
  choice?: ApprovalChoice
}

const goneReason = 'The session that asked for this is gone, so nothing ran.'
const restartReason = 'Orvane restarted while this ran, so nobody knows how far it came. It was not started again.'
const pruneEveryMs = 24 * 60 * 60_000
/**
 * Settled requests are kept for 30 days, and `pruneEveryMs` limits the clean-up to once in 24
 * hours.
 */
const retentionMs = 30 * 24 * 60 * 60_000

export function createApprovalQueue({
  db,
  events,
  logger,
  inbox,
  journal,
  background,
}: ApprovalQueueOptions): ApprovalQueue {
  const executors = new Map<ApprovalKind, ApprovalExecutor>()
  const open = new Map<string, OpenApproval>()
  const beingDecided = new Set<string>()
  /** How each request was approved, by its id, until it is settled. */
  const approvedBy = new Map<string, ApprovalTerms>()
  // Keyed by task, or by session for an agent without a task.
  const runs = createKeyedRunQueue<'run'>()
  // Makes the first sweep prune: the time since then comes out as Infinity, which is not below
  // `pruneEveryMs`.
  let prunedAt = -Infinity

  const grants = createApprovalGrants({
    db,
    events,
    logger,
    beingDecided,
    // The final `true` marks the decision as made by the grant and not by the user, which `decide`
    // stores and announces.
    decide: (request, scope) => decide(request, 'approve', scope, true),
  })

  const announce = (...changes: ApprovalChange[]) => {
    if (changes.length > 0) events.emit('approvals-changed', { changes })
  }
  // False for a deleted session too: its missing metadata gives undefined, which is not `false`.
  const isValid = (sessionId: string) => db.getSessionMetadata(sessionId)?.archived === false

  function track({ id, requesterSessionId, facts, status }: ApprovalRequestRecord): void {
    const isRunning = status === 'running'
    open.set(id, { requesterSessionId, severity: severityOf(facts as ApprovalFacts), isRunning })
  }

  // Tells the requesting session how its request ended, and wakes it. A deleted session has no one
  // to tell. A result of null or undefined is left out, while 0, false and an empty string are
  // passed on.
  function notifyRequester(
    request: ApprovalRequestRecord,
    status: SettledApprovalStatus,
    reason?: string,
    result?: unknown,
  ) {
    const { id: approvalId, requesterSessionId, kind: action, summary } = request
    if (!db.getSessionMetadata(requesterSessionId)) return
    const outcome = {
      approvalId,
      status,
      action,
      summary,
      ...(reason && { reason }),
      ...(result != null && { result }),
    }
    try {
      inbox.append({
        recipientSessionId: requesterSessionId,
        fromSessionId: null,
        fromTaskId: null,
        payload: { kind: 'approval', ...outcome },
        wake: true,
      })
    } catch (err) {
      // The request is already settled in the database by now, so a failing inbox must not make
      // the settlement look failed.
      logger.warn('approval outcome not told', { approvalId, err })
    }
  }

  // Ends a request everywhere: database, `open`, pages and the requester's inbox. `cancelled` is
  // excluded because `cancel` does its own, shorter settlement and sends no message to the session
  // that cancelled.
  function settle(
    request: ApprovalRequestRecord,
    status: Exclude<SettledApprovalStatus, 'cancelled'>,
    reason?: string,
    result?: unknown,
  ): ApprovalAnswer {
    const { id, requesterSessionId } = request
    // Read before the entry is deleted, because the announcement still names the grant.
    const grant = approvedBy.get(id)?.grant
    approvedBy.delete(id)
    const change = { approvalId: id, requesterSessionId, ...(grant && { grant }) }
    // When nothing was settled, a row that still exists means that another path ended the request
    // first, and that path has announced it. Only a missing row needs an announcement from here.
    if (!db.settleApproval(id, status, reason ?? null, new Date().toISOString())) {
      if (db.getApproval(id)) return { status: 'already-decided' }
      // The session was deleted with all that was its own; what has run, has run.
      open.delete(id)
      const left = status === 'approved' ? status : 'expired'
      announce({ ...change, status: left })
      return left === 'approved' ? { status: left } : { status: left, reason: goneReason }
    }
    open.delete(id)
    announce({ ...change, status, ...(reason && { reason }) })
    notifyRequester(request, status, reason, result)
    return status === 'expired' || status === 'changed' ? { status, ...(reason && { reason }) } : { status }
  }

  /** Looks at an action again. Answers the executor when it may run, or else how the request ends. */
  async function recheck(
    request: ApprovalRequestRecord,
  ): Promise<{ executor: ApprovalExecutor } | { status: 'changed' | 'expired'; reason?: string }> {
    const { kind, args, preconditions, requesterSessionId } = request
    const executor = executors.get(kind)
    if (!executor) {
      return { status: 'changed', reason: `Orvane has no way to carry out a ${kind} approval, so nothing ran.` }
    }
    let reason: string | null
    try {
      reason = await executor.recheck(args, preconditions, requesterSessionId)
    } catch (err) {
      // A recheck that throws counts as a refusal, with the error as its reason.
      reason = errorMessage(err)
    }
    if (reason !== null) return { status: 'changed', reason }
    // The session is looked at after the wait, since it may have been archived or deleted during
    // the executor's recheck.
    return isValid(requesterSessionId) ? { executor } : { status: 'expired' }
  }

  // Decides one request. Callers put the id into `beingDecided` first and take it out afterwards.
  // The answer `running` comes as soon as the start is recorded, without waiting for the action to
  // finish. When the user decides, `grant` is only logged here; `resolve` makes the grant
  // afterwards.
  async function decide(
    request: ApprovalRequestRecord,
    decision: 'approve' | 'deny',
    grant?: ApprovalGrantScope,
    automatic = false,
  ): Promise<ApprovalAnswer> {
    const { id, kind, requesterSessionId } = request
    if (automatic && grant) approvedBy.set(id, { grant })
    const noteDecision = () => logger.info('approval decided', { approvalId: id, decision, grant, automatic, kind })
    if (!isValid(requesterSessionId)) return settle(request, 'expired')
    if (decision === 'deny') {
      const answer = settle(request, 'denied')
      if (answer.status === 'denied') noteDecision()
      return answer
    }
    const checked = await recheck(request)
    if ('status' in checked) return settle(request, checked.status, checked.reason)
    // The status and the note of begun work belong together. If the back end ended with a running
    // status but no note, `settleInterrupted` would take the action for one that had been cut off
    // midway, and would not run it.
    const isStarted = db.transaction(() => {
      if (!db.startApproval(id)) return false
      db.noteBegunWork('approved-action', id, approvedBy.get(id) ?? {})
      return true
    })
    if (!isStarted) {
      approvedBy.delete(id)
      return { status: 'already-decided' }
    }
    const known = open.get(id)
    if (known) known.isRunning = true
    announce({ approvalId: id, requesterSessionId, status: 'running', ...(automatic && grant && { grant }) })
    noteDecision()
    // Not awaited, so that the user's answer doesn't wait behind other actions of the same task.
    void run(request, checked.executor)
    return { status: 'running' }
  }

  /**
   * Runs an approved action. The actions of one task's agents run one after the other. `executor` is given when the
   * action was checked just now.
   */
  async function run(request: ApprovalRequestRecord, executor?: ApprovalExecutor): Promise<void> {
    const { id, requesterSessionId, requesterTaskId } = request
    const place = requesterTaskId ?? requesterSessionId
    // The fresh check is good only if nothing is ahead in this place. Otherwise an earlier action
    // may change what was checked, so the action is checked again when its turn comes. Resumed
    // actions bring no executor and are thus always rechecked.
    const isChecked = executor && !runs.busy(place)
    try {
      await runs.run(place, 'run', async () => {
        const checked = isChecked ? { executor } : await recheck(request)
        // Leaves before the note is removed, so the next back end finds the action in
        // `listWaitingActions` and can run it.
        if (background.aborted) return
        // Has to come before the action runs. If the back end ends during the action, the missing
        // note tells the next one not to start it a second time.
        db.endBegunWork(id)
        if ('status' in checked) settle(request, checked.status, checked.reason)
        else await execute(request, checked.executor)
      })
    } catch (err) {
      logger.error('approved action could not be settled', { approvalId: id, err })
    }
  }

  // Carries the action out and settles the request. Only a failure of the action itself ends it as
  // `changed`; once that has succeeded, a failing journal or choice is just logged and the request
  // still ends as `approved`.
  async function execute(request: ApprovalRequestRecord, executor: ApprovalExecutor): Promise<void> {
    const { id: approvalId, kind: tool, args, requesterSessionId: sessionId } = request
    // Restored from the stored note for an action that a previous back end left behind.
    const choice = approvedBy.get(approvalId)?.choice
    let result: unknown
    try {
      result = await executor.execute(args, sessionId)
    } catch (err) {
      settle(request, 'changed', errorMessage(err))
      return
    }
    try {
      journal.record({ sessionId, tool, args, outcome: 'approved', approvalId })
    } catch (err) {
      logger.warn('approved action not journaled', { approvalId, err })
    }
    try {
      if (choice) await executor.applyChoice?.(choice, args, sessionId)
    } catch (err) {
      logger.warn('choice of an approval not applied', { approvalId, choice, err })
    }
    settle(request, 'approved', undefined, result)
  }

  function request(asked: NewApproval): FiledApproval {
    const { requesterSessionId, kind, args, facts } = asked
    // Compares with the form that the arguments have after storage. `{ a: 1, b: undefined }` is
    // stored as `{ a: 1 }`, and a strict comparison of those two would fail, so a repeated request
    // would go unnoticed.
    const same = db
      .listApprovals({ status: 'pending', requesterSessionId })
      .find((known) => known.kind === kind && isDeepStrictEqual(known.args, plain(args)))
    if (same) {
      const { id: approvalId, summary } = same
      return { status: 'awaiting-approval', approvalId, summary, expiresWith: 'session', repeated: true }
    }
    const id = randomUUID()
    const summary = summarizeApproval(facts)
    const requesterTaskId = db.getSessionMetadata(requesterSessionId)?.taskId ?? null
    db.insertApproval({ ...asked, id, requesterTaskId, summary, createdAt: new Date().toISOString() })
    // Read back so that the grant check and the decision work on the stored record, with its task
    // and status.
    const filed = db.getApproval(id)!
    track(filed)
    announce({ approvalId: id, requesterSessionId, status: 'pending' })
    const grant = grants.findFor(filed)
    if (!grant) return { status: 'awaiting-approval', approvalId: id, summary, expiresWith: 'session' }
    // `apply` puts the id into `beingDecided` before its first wait, so the user can't answer the
    // request in between. What becomes of it reaches the session through the inbox.
    void grants.apply(grant, [filed])
    return { status: 'approved', approvalId: id, summary, approvedBy: grant.scope }
  }

  // Throws for an answer that is wrong in itself or not on offer, but returns a status for one
  // that merely comes too late. The combination rules are checked first, before the request is
  // looked up.
  async function resolve(id: string, decision: string, grant?: string, choice?: string): Promise<ApprovalAnswer> {
    if (decision !== 'approve' && decision !== 'deny')
      throw invalidRequest(`"${decision}" is not an approval decision.`)
    if (grant !== undefined) {
      if (!isGrantScope(grant)) throw invalidRequest(`"${grant}" is not an approval grant.`)
      if (decision !== 'approve') throw invalidRequest('Only an approve can approve requests like it in advance.')
    }
    if (choice !== undefined) {
      if (choice !== 'allow-command') throw invalidRequest(`"${choice}" is not an approval choice.`)
      if (decision !== 'approve') throw invalidRequest('Only an approve can carry a choice.')
      if (grant !== undefined) throw invalidRequest('A choice and a grant cannot be combined.')
    }
    if (beingDecided.has(id)) return { status: 'already-decided' }
    const asked = db.getApproval(id)
    if (!asked) return { status: 'expired', reason: goneReason }
    if (asked.status !== 'pending') return { status: 'already-decided' }
    if (grant && !grantScopesOf(asked.facts as ApprovalFacts).includes(grant)) {
      throw invalidRequest(`This request cannot be approved in advance for ${grant}.`)
    }
    if (choice && !choicesOf(asked.facts as ApprovalFacts).includes(choice)) {
      throw invalidRequest(`This request does not offer ${choice}.`)
    }

    // Nothing is awaited between the check of this set above and this line, so of two answers that
    // arrive together only one gets through.
    beingDecided.add(id)
    // Stored before `decide`, which copies the terms into the note that survives a restart.
    if (choice) approvedBy.set(id, { choice })
    try {
      // The terms are kept only while the action is on its way, because `execute` still needs the
      // choice. The grant, too, waits for `running`: an approval that fails its recheck approves
      // nothing in advance.
      const answer = await decide(asked, decision, grant)
      if (answer.status !== 'running') approvedBy.delete(id)
      else if (grant) void grants.make(asked, grant)
      return answer
    } catch (err) {
      approvedBy.delete(id)
      throw err
    } finally {
      beingDecided.delete(id)
    }
  }

  // Only a pending request that nobody is deciding can be taken back. A request of another session
  // is answered as `not-found`, just like an unknown id.
  function cancel(id: string, requesterSessionId: string): CancelledApproval {
    const asked = db.getApproval(id)
    if (asked?.requesterSessionId !== requesterSessionId) return { result: 'not-found' }
    const at = new Date().toISOString()
    if (!beingDecided.has(id) && db.settleApproval(id, 'cancelled', null, at, 'pending')) {
      approvedBy.delete(id)
      open.delete(id)
      announce({ approvalId: id, requesterSessionId, status: 'cancelled' })
      return { result: 'cancelled' }
    }
    // Read again, to tell why the request could not be cancelled.
    const status = db.getApproval(id)?.status
    if (status === undefined) return { result: 'not-found' }
    if (status === 'pending') return { result: 'answering' }
    return status === 'running' ? { result: status } : { result: 'settled', outcome: status }
  }

  // Expires pending requests whose session is archived or deleted, then drops what is left over in
  // `open`, and announces both in one event. It runs at creation and on session events.
  function sweepRetired(): void {
    if (db.isClosed()) return
    const pending = db.listApprovals({ status: 'pending' })
    const changes: ApprovalChange[] = []
    for (const asked of pending) {
      const { id, requesterSessionId } = asked
      // A request being decided is left alone, because `decide` checks the session itself.
      if (beingDecided.has(id) || isValid(requesterSessionId)) continue
      if (!db.settleApproval(id, 'expired', null, new Date().toISOString(), 'pending')) continue
      open.delete(id)
      changes.push({ approvalId: id, requesterSessionId, status: 'expired' })
      notifyRequester(asked, 'expired')
    }
    const stillPending = new Set(pending.map(({ id }) => id))
    // Catches entries that are no longer pending in the database, such as those whose rows were
    // deleted along with their session. Without a row, the request is announced as expired. Those
    // expired in the loop above have already left `open`, so none is announced twice.
    for (const [id, { requesterSessionId, isRunning }] of open) {
      if (stillPending.has(id) || beingDecided.has(id) || isRunning) continue
      open.delete(id)
      changes.push({ approvalId: id, requesterSessionId, status: db.getApproval(id)?.status ?? 'expired' })
    }
    announce(...changes)
    db.deleteArchivedSessionGrants()
    // The sweep runs on many events, but the deletion of old requests only if 24 hours have passed
    // since the last one.
    if (Date.now() - prunedAt < pruneEveryMs) return
    prunedAt = Date.now()
    db.deleteSettledApprovalsBefore(new Date(prunedAt - retentionMs).toISOString())
  }

  const listWaitingActions = () => db.listCutOffWork<ApprovalTerms>('approved-action')

  /** Ends the requests whose actions ran when the last back end ended: nobody knows how far those came. */
  function settleInterrupted(): void {
    const waiting = new Set(listWaitingActions().map(({ id }) => id))
    for (const approved of db.listApprovals({ status: 'running' })) {
      // A note still in place shows that the action had not begun. It is kept open for
      // `resumeCutOff`, while the others are settled with `restartReason`.
      if (waiting.has(approved.id)) track(approved)
      else settle(approved, 'changed', restartReason)
    }
  }

  function resumeCutOff(): void {
    for (const { id, details } of listWaitingActions()) {
      const approved = db.getApproval(id)
      // A note whose request has been settled or deleted has nothing left to run, so it is
      // cleared.
      if (approved?.status !== 'running') {
        db.endBegunWork(id)
        continue
      }
      // Restored first, because `execute` reads the choice and `settle` the grant from this map.
      approvedBy.set(id, details)
      void run(approved)
    }
  }

  function listPending(): PendingApproval[] {
    // Running requests are listed too, so a page can show them until they are settled.
    const statuses = ['pending', 'running'] as const
    return statuses
      .flatMap((status) => db.listApprovals({ status }).map((asked) => toPending(asked, status)))
      .toSorted((a, b) => a.createdAt.localeCompare(b.createdAt))
  }

  function toPending(asked: ApprovalRequestRecord, status: 'pending' | 'running'): PendingApproval {
    const { id, kind, facts, summary, requesterSessionId, requesterTaskId, createdAt } = asked
    const session = db.getSessionMetadata(requesterSessionId)
    return {
      id,
      status,
      kind,
      facts: facts as ApprovalFacts,
      summary,
      requesterSessionId,
      requesterSessionName: session?.customLabel || session?.label || requesterSessionId,
      requesterTaskId,
      requesterTaskName: (requesterTaskId && db.getTaskName(requesterTaskId)) || null,
      createdAt,
    }
  }

  // Gives each waiting session its gravest severity: with a normal, a destructive and another
  // normal request, the second replaces the first and the third is skipped. Running requests don't
  // count.
  function awaitingSessions(): Map<string, ApprovalSeverity> {
    const awaiting = new Map<string, ApprovalSeverity>()
    for (const { requesterSessionId, severity, isRunning } of open.values()) {
      if (isRunning || awaiting.get(requesterSessionId) === 'destructive') continue
      awaiting.set(requesterSessionId, severity)
    }
    return awaiting
  }

  // Fills `open` from the database, ends what was cut off midway, and then expires requests whose
  // sessions went away in the meantime.
  for (const waiting of db.listApprovals({ status: 'pending' })) track(waiting)
  settleInterrupted()
  sweepRetired()
  // With nothing open, this frequent check can be skipped. The event for archived sessions always
  // sweeps, since their grants have to be deleted even when no request is open.
  const onSessions = () => {
    if (open.size > 0) sweepRetired()
  }
  events.on('archived-sessions-changed', sweepRetired)
  events.on('sessions-changed', onSessions)

  return {
    registerExecutor(executor) {
      // A later executor of the same kind replaces the earlier one. The check on unregistering
      // keeps the earlier one's clean-up from removing its successor.
      executors.set(executor.kind, executor)
      return () => {
        if (executors.get(executor.kind) === executor) executors.delete(executor.kind)
      }
    },
    request,
    resolve,
    cancel,
    listPending,
    awaitingSessions,
    awaitingApprovalOf: (sessionId) => awaitingSessions().get(sessionId),
    sweepRetired,
    resumeCutOff,
    listAlways: grants.listAlways,
    revoke: grants.revoke,
    dispose() {
      events.off('archived-sessions-changed', sweepRetired)
      events.off('sessions-changed', onSessions)
    },
  }
}

const isGrantScope = (value: string): value is ApprovalGrantScope =>
  (approvalGrantScopes as readonly string[]).includes(value)

/** The value as it comes back from the database. */
const plain = (value: unknown): unknown => JSON.parse(JSON.stringify(value ?? null))
