import { randomUUID } from 'node:crypto'
import { recordsOf } from '#common/json/read.ts'
import { isCodedError } from '#common/server/coded-error.ts'
import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type { RetryLaunchAnswer, TaskLaunchPhaseEvent, TaskStartFailure } from '#common/tasks/launch.ts'
import { signInNoticeKind, signInNoticeOf, type AwaitedSignIn } from '#common/tasks/awaited-sign-in.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { AdapterAuthRequiredError } from '#backend/agents/launch/launch-errors.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { endLateStart } from './hold-task.ts'
import type { LaunchParts } from './launch-parts.ts'
import { addPromptDraft } from './prompt-draft.ts'
import { waitForSignIn } from './sign-in-wait.ts'
import type { SessionStartOutcome } from './task-launcher.ts'

export type TaskSessionRequest = StartSessionRequest & { taskId: string; sessionId: string; launchKey: string }

/** A waiting launch was given up, because the person ended the wait or the task is gone. */
class LaunchCancelledError extends Error {
  override name = 'LaunchCancelledError'
}

interface KeptFailure {
  failure: TaskStartFailure
  request: TaskSessionRequest
}

type StartParts = Pick<
  LaunchParts,
  'agent' | 'background' | 'db' | 'effectiveAccount' | 'events' | 'isSignedIn' | 'logger' | 'tasks'
>

/**
 * Starts the sessions of launches. A session that can't start yet waits for the sign-in of its agent. One that fails is
 * kept, so that it can be tried again.
 */
export function createSessionStarts(parts: StartParts) {
  const { agent, background, db, events, logger } = parts
  const failures = new Map<string, KeptFailure>()
  const waits = new Set<AwaitedSignIn & { taskId: string; stop: AbortController }>()

  const isAlive = (taskId: string) =>
    !background.aborted && !db.isClosed() && (db.getTaskSummary(taskId)?.status ?? 'archived') !== 'archived'

  const reportPhase = ({ taskId, launchKey, sessionId }: TaskSessionRequest, phase: TaskLaunchPhaseEvent['phase']) =>
    events.emit('task-launch-phase', { taskId, phase, launchKey, sessionId })

  /** The account to which the person must sign in. */
  const accountOf = ({ adapterId, accountId = null }: TaskSessionRequest) =>
    parts.effectiveAccount(adapterId, accountId)

  function reportFailure(request: TaskSessionRequest, error: TaskStartFailure['error'], awaitingSignIn: boolean) {
    const { taskId, adapterId, worktreeId = '' } = request
    const accountId = accountOf(request)
    events.emit('task-session-spawn-failed', { taskId, adapterId, accountId, worktreeId, error, awaitingSignIn })
  }

  /** Shows one of the task's waits for a sign-in as a notice. */
  function noteAwaitedSignIn(taskId: string) {
    if (db.isClosed()) return
    db.transaction(() => {
      db.clearTaskNotices(taskId, signInNoticeKind)
      const wait = waits.values().find((each) => each.taskId === taskId)
      if (wait) db.raiseTaskNotice(taskId, signInNoticeOf(wait), new Date().toISOString())
    })
  }

  /**
   * Keeps a prompt as a draft of the task, unless the task itself has it. Failures and waits end with this process, but
   * the prompt must not be lost.
   */
  function keepPrompt({ taskId, sessionId, initialPrompt: text = '', attachments = [] }: TaskSessionRequest) {
    db.transaction(() => {
      db.endBegunWork(sessionId)
      const isOfTask = text === db.getTaskSummary(taskId)?.prompt
      if (attachments.length === 0 && (isOfTask || text.trim() === '')) return
      // The task's own draft is where the person finds its prompt again.
      addPromptDraft(parts, { taskId, draftId: isOfTask ? '' : sessionId }, { text, attachments })
    })
  }

  /** Deletes the draft, because the agent has the prompt. A draft that holds more than the prompt stays. */
  function dropKeptPrompt({ taskId, sessionId, initialPrompt: text = '', attachments = [] }: TaskSessionRequest) {
    const sent = new Set<unknown>(attachments.map(({ path }) => path))
    for (const draftId of ['', sessionId]) {
      const draft = db.getTaskDraft(taskId, draftId)
      const files = recordsOf(draft?.attachments)
      const isEmpty = text === '' && files.length === 0
      if (draft?.text !== text || isEmpty || !files.every(({ path }) => sent.has(path))) continue
      db.deleteTaskDraft(taskId, draftId, draft.rev)
      events.emit('task-draft-changed', { taskId, draftId })
    }
  }

  async function startSessionAwaitingSignIn(request: TaskSessionRequest): Promise<StartSessionResult> {
    const { taskId, adapterId } = request
    for (let attempt = 0; isAlive(taskId); attempt++) {
      db.noteBegunWork('launch', request.sessionId, { taskId, request })
      reportPhase(request, 'starting')
      try {
        return await agent.startSession(request)
      } catch (err) {
        if (!(err instanceof AdapterAuthRequiredError) || request.startedFrom?.surface === 'automation-run') throw err
        const accountId = accountOf(request)
        const wait = { taskId, adapterId, accountId, stop: new AbortController() }
        waits.add(wait)
        noteAwaitedSignIn(taskId)
        keepPrompt(request)
        reportPhase(request, 'awaiting-sign-in')
        reportFailure(request, toWire(err), true)
        const signedIn = await waitForSignIn(parts, {
          taskId,
          adapterId,
          accountId,
          isAlive: () => isAlive(taskId),
          stopped: AbortSignal.any([wait.stop.signal, background]),
          checksAtOnce: attempt === 0,
        })
        waits.delete(wait)
        noteAwaitedSignIn(taskId)
        if (signedIn) continue
        events.emit('task-sign-in-wait-cancelled', { taskId })
        break
      }
    }
    throw new LaunchCancelledError()
  }

  async function attempt(request: TaskSessionRequest): Promise<SessionStartOutcome> {
    const { taskId, initialPrompt: text = '', attachments = [], initialPromptOrigin: origin } = request
    const { sessionId, promptDelivered, promptRetained } = await startSessionAwaitingSignIn(request)
    const record = agent.findSessionRecord(sessionId)
    const error = record?.state === 'errored' ? record.lastError : undefined
    const isHandedOver = promptDelivered || promptRetained || (text === '' && attachments.length === 0)
    if (!isAlive(taskId)) {
      await endLateStart(parts, taskId, sessionId)
      throw new LaunchCancelledError()
    }
    if (!isHandedOver && !error) await agent.sendPrompt(sessionId, { text, attachments, origin })
    if (isHandedOver || !error) dropKeptPrompt(request)
    else keepPrompt(request)
    return error ? { kind: 'failed', error, sessionId } : { kind: 'started', sessionId }
  }

  /**
   * Continues a launch that the last back end did not finish. The prompt is sent again only when the session hasn't got
   * it.
   */
  async function resumeInSession(request: TaskSessionRequest): Promise<SessionStartOutcome> {
    const { sessionId, initialPrompt: text = '', initialPromptId: promptId, attachments = [] } = request
    if ((text !== '' || attachments.length > 0) && !hasHadPrompt(request)) {
      reportPhase(request, 'starting')
      const { initialPromptOrigin: origin, composerFirstTurn: composer } = request
      await agent.sendPrompt(sessionId, { text, attachments, promptId, origin, composer })
    }
    dropKeptPrompt(request)
    return { kind: 'started', sessionId }
  }

  function hasHadPrompt({ sessionId, initialPromptId }: TaskSessionRequest): boolean {
    const row = db.getSessionMetadata(sessionId)
    // A terminal's log has no prompts. One that is open, or has a conversation, was given it when it was started.
    if (row?.strategy === 'terminal') {
      return row.resumeHandle !== '' || agent.findSessionRecord(sessionId)?.state !== 'disconnected'
    }
    // Sent, or taken back.
    return db
      .getSessionUpdates(sessionId)
      .some(
        ({ update }) =>
          (update.type === 'user_prompt' || update.type === 'prompt_dropped') && update.promptId === initialPromptId,
      )
  }

  /** Starts a session. Never rejects. */
  function start(request: TaskSessionRequest, begin = attempt): Promise<SessionStartOutcome> {
    const started = startAndReport(request, begin)
    parts.tasks.followSessionStart(request.taskId, started)
    return started
  }

  async function startAndReport(request: TaskSessionRequest, begin: typeof attempt): Promise<SessionStartOutcome> {
    const { taskId, adapterId, worktreeId = '' } = request
    const outcome = await begin(request).catch((err: unknown): SessionStartOutcome => {
      if (err instanceof LaunchCancelledError || !isAlive(taskId)) return { kind: 'cancelled' }
      logger.warn('the session of a launch did not start', { taskId, adapterId, err })
      return { kind: 'failed', error: toWire(err) }
    })
    if (db.isClosed()) return outcome
    if (outcome.kind !== 'cancelled') db.endBegunWork(request.sessionId)
    // What a shutdown has cut off goes on with the next start.
    else if (!background.aborted) keepPrompt(request)
    if (outcome.kind === 'failed') {
      const { error } = outcome
      // A session that exists tells its own failure, and is retried from there.
      if (!outcome.sessionId && !db.getSessionMetadata(request.sessionId)) {
        const failureId = randomUUID()
        const where = { failureId, taskId, adapterId, accountId: accountOf(request), worktreeId }
        failures.set(failureId, {
          request,
          failure: { ...where, error, failedAt: new Date().toISOString(), retrying: false },
        })
        events.emit('task-start-failures-changed', { taskId })
      }
      if (!outcome.sessionId) keepPrompt(request)
      reportFailure(request, error, false)
    }
    reportPhase(request, outcome.kind === 'no-agent' ? 'prepared' : outcome.kind)
    return outcome
  }

  /**
   * Whether a failure still matters. It doesn't once the task is gone, or somebody has started a session in that place.
   */
  function stillApplies({ failure: { taskId, worktreeId, failedAt, retrying } }: KeptFailure): boolean {
    const isStartedSince = (row: { worktreeId: string; createdAt: string }) =>
      row.worktreeId === worktreeId && row.createdAt >= failedAt
    return retrying || (isAlive(taskId) && !db.getSessionsForTask(taskId).some(isStartedSince))
  }

  function forget({ failure: { failureId, taskId } }: KeptFailure): void {
    if (failures.delete(failureId)) events.emit('task-start-failures-changed', { taskId })
  }

  const prune = () =>
    failures
      .values()
      .filter((kept) => !stillApplies(kept))
      .toArray()
      .forEach(forget)

  return {
    start: (request: TaskSessionRequest) => start(request),
    /** Continues a launch that the last back end did not finish. */
    resume: (request: TaskSessionRequest) =>
      start(request, db.getSessionMetadata(request.sessionId) ? resumeInSession : attempt),
    listStartFailures: (taskId: string): TaskStartFailure[] =>
      [...failures.values()].flatMap((kept) =>
        kept.failure.taskId === taskId && stillApplies(kept) ? kept.failure : [],
      ),

    /** Tries a failed start again. `track` follows it in the same way as a launch's start. */
    retry(
      taskId: string,
      failureId: string,
      launchKey: string,
      track: (request: TaskSessionRequest) => Promise<unknown>,
    ): RetryLaunchAnswer {
      prune()
      const kept = failures.get(failureId)
      if (kept?.failure.taskId !== taskId) return { outcome: 'gone' }
      if (kept.failure.retrying) return { outcome: 'retrying' }
      kept.failure = { ...kept.failure, retrying: true }
      events.emit('task-start-failures-changed', { taskId })
      void track({ ...kept.request, launchKey }).then(() => forget(kept))
      return { outcome: 'started' }
    },

    cancelSignInWait(this: void, taskId: string): void {
      for (const wait of waits) if (wait.taskId === taskId) wait.stop.abort()
    },
    /** Removes the failures that no longer matter. */
    prune,
    dispose: listen(events, { 'tasks-changed': prune, 'task-rows-changed': prune, 'sessions-changed': prune }),
  }
}

const toWire = (err: unknown): TaskStartFailure['error'] =>
  isCodedError(err) ? err.toWire() : { code: 'spawn_failed', message: errorMessage(err) }
