/*
 * Wires the modules that run terminal agents around one shared map of sessions and returns a
 * single object whose methods mostly find a session and delegate. Calls that bring a session
 * object cast it with `own`, while many that bring only an id go through `withSession`, which
 * ignores sessions that are absent or no longer current. Hook events go another way: an opening
 * launch may hold them back, otherwise their owner is looked up and they are applied to it or
 * watched as a child agent's. Follow-up work after a commit or a turn comes back in through
 * `services.upward`. Shutdown raises a flag first and tears the runs down afterwards.
 */
import { isBusy } from '#common/session/state.ts'
import type { StagedTerminalPrompt } from '#common/session/terminal-prompt.ts'
import type { TerminalAgents, TerminalAgentSession } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { createBindTurns } from './binding/bind-turns.ts'
import { listHolders } from './binding/conversations.ts'
import { armIdentitySearch } from './binding/identity-listing.ts'
import { createOpeningLaunches } from './binding/opening-launches.ts'
import { findEventOwner } from './binding/routing.ts'
import type { TerminalHookReceiver } from './hooks/terminal-hooks.ts'
import { terminalInboxWakeStatus, wakeForInbox } from './inbox-wake.ts'
import { drainHeldUnattendedSends, holdUnattendedSend, isInputOccupied } from './input/held-sends.ts'
import {
  attachToTerminal,
  interruptTurn,
  pasteIntoTerminal,
  pasteStagedInput,
  submitTerminalInput,
} from './input/pastes.ts'
import { readRetainedPrompt } from './input/retained-prompt.ts'
import {
  cancelStagedPrompt,
  claimStagedTerminalPrompt,
  findStagedPrompt,
  handOverStagedPrompt,
  isUnsentPrompt,
  settleStagedSubmission,
  stagedPromptAhead,
} from './input/staged-prompt.ts'
import { sendTerminalPrompt } from './input/typed-send.ts'
import { keepForStart } from './launch/first-prompt.ts'
import { launchTerminalAgent } from './launch/launch.ts'
import { readTerminalSessionCost, recordObservation, storeOverrides } from './observed/observations.ts'
import type { TerminalAgentPorts } from './ports.ts'
import { answerRequest, findRequest, settleOpenPrompts } from './requests/answers.ts'
import { describeStagedPrompt, unreadablePrompt } from './session-record.ts'
import { watchChildAgentRun } from './states/child-agents.ts'
import { commitTerminalState } from './states/commit.ts'
import { applyHookEvent, noteHeldRequestEnded, noteNativeHookActivity } from './states/hook-events.ts'
import { createOutputActivityTimers } from './states/output-activity.ts'
import { noteOutputActive, noteOutputIdle } from './states/output.ts'
import { applyProgramStatus } from './states/program-status.ts'
import { noteTranscriptGrew, noteWorkChanged } from './states/turns.ts'
import { closeOwnedTerminals, retireUnconfirmedStop, teardownTerminalRun } from './stopping.ts'
import type { TerminalServices, TerminalSession } from './terminal-session.ts'
import { defaultTerminalTimes, type TerminalTimes } from './times.ts'

/** Runs agent programs in terminals: for the session manager, for the hook server, and for what pages type. */
export interface TerminalAgentService extends Omit<TerminalAgents, 'recordObservation'>, TerminalHookReceiver {
  /**
   * One implementation has to satisfy both callers' signatures, so its third parameter, which
   * marks a report from the status line, must stay optional.
   */
  recordObservation: TerminalAgents['recordObservation'] & TerminalHookReceiver['recordObservation']
  getStagedPrompt(sessionId: string): StagedTerminalPrompt | null
  cancelStagedPrompt(sessionId: string, expectedDeliveryId?: string, expectedStatus?: string): boolean
  /** Sends what waits for the input line, whatever stands there. False when nothing could go. */
  sendHeldMessages(sessionId: string): Promise<boolean>
  submitInput(sessionId: string): Promise<boolean>
  /** Removes the files of sessions that are gone. */
  sweepFolders(): Promise<void>
}

export function createTerminalAgentService(
  ports: TerminalAgentPorts & { times?: Partial<TerminalTimes> },
): TerminalAgentService {
  const { db, events, folders, logger } = ports
  // Single times can be overridden, since the later spread wins. Leave a key out to keep its
  // default: a key that is present with `undefined` would replace it.
  const times = { ...defaultTerminalTimes, ...ports.times }
  // Shared by reference through `services`. In this function only `forgetSession` removes entries,
  // so an entry may be there although its run is over; that is why `withSession` checks
  // `isCurrent` as well.
  const sessions = new Map<string, TerminalSession>()
  const opening = createOpeningLaunches({ windowMs: times.openingWindowMs })
  let isShuttingDown = false

  // Looks the session up at the moment of the call, so late timers and reports for an ended run do
  // nothing. `undefined` can mean that no current session was found or that `act` itself returned
  // nothing; callers that need a plain answer add `??`.
  function withSession<Result>(id: string, act: (session: TerminalSession) => Result): Result | undefined {
    const session = sessions.get(id)
    return session?.isCurrent ? act(session) : undefined
  }

  const services: TerminalServices = {
    ...ports,
    times,
    sessions,
    bindTurns: createBindTurns({ logger, waitMs: times.bindWaitMs }),
    outputTimers: createOutputActivityTimers({
      ...times,
      // The timers know only ids, so one that fires after its session has gone finds nothing to
      // act on.
      onActive: (id) => withSession(id, noteOutputActive),
      onIdle: (id) => withSession(id, noteOutputIdle),
    }),
    // A function, not a value, because the flag changes after `services` has been built. A closed
    // database counts as shutting down, too.
    isShuttingDown: () => isShuttingDown || db.isClosed(),
    upward: {
      afterCommit(session) {
        if (session.hadFirstTurn) armIdentitySearch(session)
        // Never inside the input that has cleared the line.
        if (session.heldUnattended.length > 0) setImmediate(() => void drainHeldUnattendedSends(session))
      },
      // Not awaited: reading the cost must not hold up the end of the turn.
      afterTurn: (session) => void readTerminalSessionCost(session),
      onWorkChanged: noteWorkChanged,
      wakeForInbox,
      inboxWakeStatus: (session) => terminalInboxWakeStatus(session).status,
    },
  }

  const stopFollowingStatus = listen(events, {
    'terminal-program-status-changed'({ terminalId, summary }) {
      // The event names a terminal, not a session, hence the search by value. Terminals that
      // belong to no agent session match nothing and are passed over.
      const session = sessions.values().find((each) => each.terminalId === terminalId)
      if (session) applyProgramStatus(session, summary.headline)
    },
  })

  // The order matters: a launch that is still opening may keep the event before any owner is
  // searched for. Such an event is answered as `handled` at once and comes through here again when
  // that launch closes its window.
  const routeHookEvent: TerminalHookReceiver['routeHookEvent'] = (event, adapterId, options) => {
    if (opening.holdEarlyEvent(event, adapterId, options)) return { kind: 'handled' }
    const owner = findEventOwner(services, { event, adapterId, options })
    // No owner and `handled` are both final answers and go back to the caller unchanged.
    if (!owner || owner.kind === 'handled') return owner
    const { kind, session } = owner
    if (kind === 'own') applyHookEvent(session, event, options)
    else if (!options.seeded) watchChildAgentRun(session, adapterId, event)
    return { kind: kind === 'own' ? 'bound' : 'child', sessionId: session.id }
  }

  // Gives the launch code a function that it has to call when the launch is done, since the events
  // held meanwhile are released only there.
  function openLaunch(session: TerminalSession) {
    const close = opening.open(session)
    return () => {
      // `close()` runs once, before the first event is replayed, so this launch's window is
      // already shut when they pass through `routeHookEvent`. They are replayed in the order in
      // which it returns them.
      for (const { event, options } of close()) routeHookEvent(event, session.adapterId, options)
    }
  }

  async function teardown(session: TerminalSession) {
    // Set before the await, because the exit may be reported while the terminals are still closing
    // and has to be recognisable as a wanted stop.
    session.expectedExit = 'stop'
    await closeOwnedTerminals(session, { force: true })
  }

  return {
    launch: (launch) => launchTerminalAgent(services, launch, openLaunch),
    closeOwnedTerminals: (session, options) => closeOwnedTerminals(own(session), options),
    teardown: (session) => teardown(own(session)),
    reportEnd: ({ id }) => ports.track?.('sessionTerminated', { agentSessionId: id }),
    emitStateChanged: (session) => commitTerminalState(own(session)),
    applyOverrides: async (session, overrides) => storeOverrides(own(session), overrides),
    unconfirmedStopProof(session) {
      const identity = own(session).unconfirmedStop?.identity
      return identity && { identity }
    },
    async retireUnconfirmedStop(session, { identity }) {
      // The identity is compared with `===`, so proof gathered for an earlier stop retires
      // nothing. Nothing is awaited between this check and the retiring, so the stop cannot be
      // exchanged in between.
      if (!own(session).isCurrent || own(session).unconfirmedStop?.identity !== identity) return false
      retireUnconfirmedStop(own(session))
      return true
    },
    async findBackgroundWorker(session, conversationId) {
      const { adapter, run } = own(session)
      const verdict = await adapter.backgroundAttach?.find(conversationId, run.env)
      // Only a worker known to be live counts. An adapter that cannot attach to background work
      // gives `undefined` as well.
      return verdict?.status === 'live' ? verdict : undefined
    },
    relaunchBlocker: (session) => relaunchBlocker(own(session)),
    hasPlatformSession: (adapterId, conversationId) => listHolders(services, adapterId, conversationId).length > 0,

    send: (session, prompt, options) => sendTerminalPrompt(own(session), prompt, options),
    interrupt: (session) => interruptTurn(own(session)),
    findRequest: (session, requestId) => findRequest(own(session), requestId),
    answerRequest: (session, requestId, answer) => answerRequest(own(session), requestId, answer),
    isInputOccupied: (session) => isInputOccupied(own(session)),
    stagedPromptAhead: (session) => stagedPromptAhead(own(session)),
    stagesUnattendedPrompt: (session) => !own(session).run.inputQueue.isOpen || isInputOccupied(own(session)),
    deliveryPending: (session) => own(session).run.inputQueue.hasPending || own(session).retainedPrompt !== undefined,
    // A running session answers for itself. Without one, a prompt kept on disk is enough to say
    // `held`.
    firstTurnHold: (id) =>
      withSession(id, ({ firstTurn }) => firstTurn) ?? (readRetainedPrompt(folders, id) ? 'held' : 'none'),
    storedPromptDelivery(id) {
      try {
        const stored = readRetainedPrompt(folders, id)
        return stored && describeStagedPrompt(stored, { takesInput: false })
      } catch (err) {
        logger.warn('a staged terminal prompt was not read', { sessionId: id, err })
        // A failed read must not look like having no prompt, so the caller gets a description of
        // an unreadable one.
        return unreadablePrompt
      }
    },
    keepsUnsentPrompt: (id, promptId) => isUnsentPrompt(readRetainedPrompt(folders, id), promptId),
    keepForStart(id, prompt) {
      // Stored before it is announced, so that whoever reads the session on the announcement can
      // already find the prompt.
      keepForStart(services, id, prompt)
      ports.manager().announceSession(id)
    },
    handOverStagedPrompt: (id, take) => handOverStagedPrompt(services, id, take),
    holdUnattendedSend: (session, held, { atHead }) => holdUnattendedSend(own(session), held, atHead),
    claimStagedTerminalPrompt: (id, deliveryId) =>
      withSession(id, (session) => claimStagedTerminalPrompt(session, deliveryId)),
    pasteStagedInput: (session, payload) => pasteStagedInput(own(session), payload),
    settleStagedSubmission: (session, succeeded) => settleStagedSubmission(own(session), succeeded),
    // The await comes before `??`, so `false` covers a missing session as well as an attempt that
    // resolves to nothing.
    attachToTerminal: async (id, files) =>
      (await withSession(id, (session) => attachToTerminal(session, files))) ?? false,
    prefillTerminalInput: async (id, prompt) =>
      (await withSession(id, (session) => pasteIntoTerminal(session, { prompt }))) ?? false,
    submitInput: async (id) => (await withSession(id, submitTerminalInput)) ?? false,
    async sendHeldMessages(id) {
      let sent = 0
      // The count is taken once, so messages that arrive meanwhile cannot prolong the loop. With
      // three held there are at most three rounds; if one of them sends nothing, `sent` is 2 and
      // the answer is still true. The session is looked up again each round because it may end
      // during an await.
      for (let left = sessions.get(id)?.heldUnattended.length ?? 0; left > 0; left--) {
        if (await withSession(id, (session) => drainHeldUnattendedSends(session, true))) sent++
      }
      return sent > 0
    },
    getStagedPrompt(id) {
      const staged = db.getSessionMetadata(id) && findStagedPrompt(services, id)
      // The payload is spread last, so its own attachments replace the empty list.
      return staged ? { deliveryId: staged.deliveryId, attachments: [], ...staged.payload } : null
    },
    cancelStagedPrompt: (id, ...expected) =>
      db.getSessionMetadata(id) !== undefined && cancelStagedPrompt(services, id, ...expected),

    routeHookEvent,
    heldRequestEnded: (id, requestId) => withSession(id, (session) => noteHeldRequestEnded(session, requestId)),
    noteNativeHookActivity: (report) =>
      withSession(report.sessionId, (session) => noteNativeHookActivity(session, report)),
    recordObservation: (id, observation, options?: { statusLine: true }) =>
      withSession(id, (session) => recordObservation(session, observation, options?.statusLine)),
    recordTranscriptTitle: (id, label) => change(id, { label }),
    recordPromptCache: (id, promptCache) => change(id, { promptCache }),
    noteTranscriptContinuation: (id, to) =>
      withSession(id, (session) => {
        // Without a known conversation there is nothing to continue from, so an earlier note is
        // cleared rather than kept.
        session.pendingContinuation = session.platformSessionId ? { from: session.platformSessionId, to } : undefined
      }),
    settleOpenPrompts: (id, pass) =>
      withSession(id, (session) => {
        settleOpenPrompts(session, pass)
        noteTranscriptGrew(session, pass.size)
      }),

    forgetSession(id) {
      const session = sessions.get(id)
      if (session) teardownTerminalRun(session)
      sessions.delete(id)
      // Files go only when the database no longer has the session. One that is merely forgotten
      // here keeps its stored prompt and lists for the next start.
      if (!db.getSessionMetadata(id)) folders.remove(id)
    },
    // True means keep. Once the database is closed, nothing can be shown to be gone, so everything
    // stays and no query is made.
    sweepFolders: () => folders.sweep((id) => db.isClosed() || db.getSessionMetadata(id) !== undefined),
    markSessionsForShutdown() {
      // Raised before the teardown, so that whatever the teardown sets off already sees the
      // shutdown.
      isShuttingDown = true
      stopFollowingStatus()
      for (const session of sessions.values()) teardownTerminalRun(session)
    },
  }

  function change(id: string, fields: Partial<Pick<TerminalSession, 'label' | 'promptCache'>>) {
    // `Object.assign` changes the session itself and returns it, so the commit sees the new
    // fields. Passing `undefined` clears a field.
    withSession(id, (session) => commitTerminalState(Object.assign(session, fields)))
  }
}

/** The manager knows only a part of what sessions are; this service has made all of them. */
const own = (session: TerminalAgentSession) => session as TerminalSession

/** Names what would be lost if the program were ended now and started again. */
function relaunchBlocker(session: TerminalSession) {
  // The first match wins, so the order ranks the reasons: with unsent text and a running turn, the
  // answer is `unsent-text`.
  const { adapter, run, tracker, retainedPrompt, heldUnattended } = session
  const isInFlight = session.inboxWakeInFlight() || run.timers.has('extension-prompt')
  // Both signs are needed: a line that was typed in but no longer shows text does not block.
  if (run.draftLine.dirty && run.lineScan.line === 'text') return 'unsent-text'
  if (run.inputQueue.hasPending || retainedPrompt || heldUnattended.length > 0 || isInFlight) return 'queued-input'
  if (session.state === 'waiting') return 'open-dialog'
  if (isBusy(session.state) || tracker.workAtRisk() || tracker.detached()) return 'background-work'
  // A missing conversation id matters only after a first turn; before that there is no
  // conversation to come back to.
  if (!adapter.terminalResumeArgs || (session.hadFirstTurn && !session.platformSessionId)) return 'no-exact-resume'
  const hasHostBridge = session.services.orbiters?.getExisting(session.id)?.hostBridge
  return session.isBackgroundAttached || hasHostBridge ? 'not-plain-launch' : undefined
}
