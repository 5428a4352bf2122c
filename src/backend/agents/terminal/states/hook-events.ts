/*
 * Takes the hook events of a session's own program and turns them into changes of its turn, its
 * open requests and its teammates. `applyHookEvent` first notes what the event reveals, then lets
 * `moveByEvent` act on its type, and last settles the state unless a landed turn has committed
 * already. An event with an `agentId` comes from a subagent, and mostly must not touch the main
 * agent's turn. Requests are opened and closed through the functions of open-requests.ts, which
 * don't commit, so the caller has to.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type { BackgroundCensus, TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import { hookEventFromOwnProcess } from '../binding/routing.ts'
import type { HookEventOptions, NativeHookActivity } from '../hooks/terminal-hooks.ts'
import { noteLineTaken } from '../input/input-line.ts'
import { confirmSubmission } from '../input/staged-prompt.ts'
import { releaseStartGate, releaseStartGateSoon } from '../input/start-gate.ts'
import { summarizeHookSignal } from '../observed/hook-signal-summary.ts'
import { noteModeOfProgram } from '../observed/observations.ts'
import { noteHookFact } from '../observed/session-facts.ts'
import { autoApprovesTaskRead } from '../requests/answers.ts'
import { retirePendingRequests, noteHeldToolUse, openRequest, type RequestEvent } from '../requests/open-requests.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { commitTerminalState, settleState } from './commit.ts'
import { noteHookHeard } from './hook-silence.ts'
import { landAtLimit, landTurn, notePromptTurn, openTurn } from './turns.ts'

/** Moves a session by an event of its own program. */
export function applyHookEvent(session: TerminalSession, event: TerminalHookSignal, options: HookEventOptions): void {
  const { id: sessionId, run, services } = session
  const { agentId, permissionMode } = event
  const summary = summarizeHookSignal(event)
  if (summary) services.logger.debug('terminal hook signal', { sessionId, ...summary, seeded: options.seeded })
  noteHookFact(session, event, options.seeded)
  noteHookHeard(session)
  session.statusFromOutput = false
  if (event.type !== 'session_end') run.backgroundAttachCandidate = undefined
  if (!run.nativeHookRunId) session.activityUnconfirmed = false
  // A subagent can run in a mode of its own, so only the main agent's counts for the session. The
  // mode is saved for recovery only when it differs from the observed one, which spares a write
  // for each event.
  if (permissionMode && agentId === undefined) {
    if (permissionMode !== run.observed.modeId) {
      services.terminals.saveAgentRecovery(run.terminalId, { modeId: permissionMode })
    }
    noteModeOfProgram(session, permissionMode)
  }
  if (['prompt_submitted', 'idle', 'turn_interrupted'].includes(event.type)) admitNativeHookBoundary(session, event)

  // Landing a turn commits by itself; for everything else the state is derived here from what the
  // event has changed.
  if (!moveByEvent(session, event, options)) settleState(session, 'program')
  if (event.type === 'session_start' || event.type === 'heartbeat') releaseStartGateSoon(session)
  else releaseStartGate(session)
  // A subagent's transcript isn't the session's, so its path is not passed on.
  services.feeds.poke(sessionId, session.state, agentId === undefined ? event.transcriptPath : undefined)
}

/** Changes the session as the event says. True when that was committed already. */
function moveByEvent(session: TerminalSession, event: TerminalHookSignal, { holdable }: HookEventOptions): boolean {
  const { run, idleTeammates } = session
  const { agentId } = event
  switch (event.type) {
    case 'session_start':
      // A compaction in the middle of a turn says nothing of the line, but one that a command asked for has taken it.
      if (event.source !== 'compact' || run.submitUnreported) noteLineTaken(session)
      break
    case 'prompt_submitted':
      if (agentId !== undefined) break
      // A new prompt shows that the main agent has moved past its dialogs. Requests of subagents
      // stay open, as do those that end only by their own request.
      retirePendingRequests(session, 'prompt_submitted', (open) => !open.agentId && !open.endsOnlyByRequest)
      openHookedTurn(session)
      notePromptTurn(session, event.prompt)
      confirmSubmission(session, event.prompt)
      noteLineTaken(session)
      break
    case 'activity':
      // A subagent's activity wakes that teammate but opens no turn for the main agent. Tool use
      // is noted for both, since either may have a request open.
      if (agentId === undefined) noteWork(session)
      else idleTeammates.wake(agentId)
      noteHeldToolUse(session, event, event.toolUse)
      noteTeamMessage(session, event)
      break
    case 'permission_request':
    case 'agent_question':
      takeRequest(session, event, holdable)
      break
    case 'prompt_resolved':
      retirePendingRequests(session, 'program', ({ shown }) => shown.requestId === event.requestId)
      break
    case 'permission_denied':
      // Call ids decide when both sides have one. Otherwise the tool's name does, so a denial of
      // `Bash` without an id closes all open requests for `Bash`.
      retirePendingRequests(session, 'denied', ({ toolUseId, tool }) =>
        event.toolUseId && toolUseId ? toolUseId === event.toolUseId : tool?.name === event.toolName,
      )
      break
    case 'turn_failure_noted':
      // Only kept on the run; the turn doesn't end by this event.
      run.notedFailure = event.failure
      break
    case 'idle':
      if (agentId !== undefined) break
      takeCensus(session, event.background)
      confirmSubmission(session)
      if (event.failure) run.failureWatch = undefined
      // A session limit takes a path of its own: the turn is marked as open and the landing isn't
      // awaited. Leaving by `break` gives false, so the caller settles the state meanwhile.
      if (event.failure?.hostCode === 'session_limit') {
        openHookedTurn(session)
        void landAtLimit(session, event.failure)
        break
      }
      landTurn(session, 'program', { failure: event.failure, cancelled: event.cancelled, quiet: false })
      return true
    case 'turn_interrupted':
      // With no turn open there is nothing to land, and the state is just settled.
      if (!run.turnOpen) break
      landTurn(session, 'user', { cancelled: true, quiet: false })
      return true
    case 'subagent_stop':
      if (agentId !== undefined) {
        idleTeammates.noteEnded(agentId)
        retirePendingRequests(session, 'subagent_ended', (open) => open.agentId === agentId)
      }
      // The census is taken even when the event names no agent.
      takeCensus(session, event.background)
      break
    case 'teammate_idle':
      if (idleTeammates.noteIdle(agentId ?? event.teammateName ?? '', event.teammateName)) {
        // The microtask runs after the current synchronous code, so listeners hear of the change
        // once this event has been settled.
        queueMicrotask(() => session.services.upward.onWorkChanged(session))
      }
      break
    case 'session_end':
      if (!run.turnOpen) break
      // Only the main agent's requests are closed here, before the landing commits, so the stored
      // record no longer shows them.
      retirePendingRequests(session, 'run_ended', (open) => open.agentId === undefined)
      landTurn(session, 'program', { quiet: true })
      return true
    default:
  }
  return false
}

function openHookedTurn(session: TerminalSession): void {
  openTurn(session)
  // Tells a turn that hooks have reported from one opened by other means.
  session.run.turnHooked = true
}

function noteWork(session: TerminalSession): void {
  openHookedTurn(session)
  session.lastActiveAt = new Date().toISOString()
  if (session.turn) session.turn.worked = true
}

/**
 * A message sent to a teammate by name wakes it. Input without a textual `to` is ignored.
 */
function noteTeamMessage({ idleTeammates }: TerminalSession, event: TerminalHookSignal & { type: 'activity' }): void {
  const target = event.toolName === 'SendMessage' ? textOf(recordOf(event.toolUse?.input)?.to) : undefined
  if (target) idleTeammates.wakeNamed(target)
}

function takeCensus({ tracker }: TerminalSession, background: BackgroundCensus | undefined): void {
  // Only an authoritative census may replace the tracked tasks; a missing one doesn't mean that
  // there are none.
  if (background?.authoritative) tracker.replaceCensus(background.census, Date.now())
}

function takeRequest(session: TerminalSession, event: RequestEvent, holdable: boolean): void {
  const { id, services } = session
  // A permission is held whenever the hook can wait. A question is not held when its answer must
  // be given in the terminal.
  const isHeld = holdable && (event.type === 'permission_request' || event.answerVia !== 'terminal')
  const request = openRequest(session, event, isHeld)
  // The request had ended before this delivery came, so its hook is released instead of being left
  // to wait.
  if (!request) return services.hooks.retireTerminalPending(id, event.requestId)
  if (event.agentId === undefined) noteWork(session)
  if (!request.isHeld || !autoApprovesTaskRead(session, request)) return
  // The request closes only if the hook took the answer; otherwise it stays open for a person. It
  // is matched by identity, so no other request for the same tool closes with it.
  if (services.hooks.answerHeldRequest(id, event.requestId, { kind: 'permission', allow: true })) {
    retirePendingRequests(session, 'auto_approved', (open) => open === request)
  }
}

/** Closes a request whose hook the program has ended itself. */
export function noteHeldRequestEnded(session: TerminalSession, requestId: string): void {
  // Settles only when something was closed, so a late notice for a request already gone causes no
  // commit.
  if (retirePendingRequests(session, 'hook_ended', ({ shown }) => shown.requestId === requestId))
    settleState(session, 'program')
}

function admitNativeHookBoundary(session: TerminalSession, event: TerminalHookSignal): void {
  const runs = session.services.hooks.ownedNativeHooks
  const receipt = event.nativeRunId === undefined ? undefined : runs.liveReceiptRun(event)
  // Without a `nativeRunId` there is no receipt, and the comparison with the session's id fails as
  // well, so this also covers events that carry no run.
  if (receipt?.sessionId !== session.id) return
  // Handed over as a function, so that it reads the session's state when called, not as it is now.
  const isCurrent = () =>
    isOwnNativeRun(session, receipt) &&
    receipt.handle === session.platformSessionId &&
    !session.retiredPids.has(receipt.hostPid) &&
    hookEventFromOwnProcess(session, event)
  runs.admitBoundary(event, session.id, isCurrent)
}

/**
 * All of these must match, since a report can outlast its run: one from an earlier process has
 * another pid and is ignored.
 */
const isOwnNativeRun = (session: TerminalSession, report: Omit<NativeHookActivity, 'unconfirmed'>) =>
  session.isRunning &&
  report.runId === session.nativeHookRunId &&
  report.adapterId === session.adapterId &&
  report.accountId === session.accountId &&
  report.hostPid === session.process?.pid &&
  report.conversationScope === session.conversationScope

/** Notes that sealed events were lost, or that a later one has made up for them. */
export function noteNativeHookActivity(session: TerminalSession, report: NativeHookActivity): void {
  // A report that repeats the known value returns here and causes no commit.
  if (!isOwnNativeRun(session, report) || session.activityUnconfirmed === report.unconfirmed) return
  session.activityUnconfirmed = report.unconfirmed
  commitTerminalState(session)
}
