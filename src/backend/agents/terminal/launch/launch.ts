/*
 * Brings a session's agent program up in a terminal and connects it to the session object that the
 * rest of the back end works with. A session that is still running just gets the prompt. Otherwise
 * a stored program is looked for, and is either rejoined or replaced by a new process. All that
 * can fail while doing so sits in one try block, whose catch gives back what was prepared. Once
 * the terminal id is known, the order is fixed: identify the process, register the session, settle
 * its state, follow its output, and last replay the early events.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { isBusy, type SessionState } from '#common/session/state.ts'
import { requireAdapter, type AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { gateTerminalMembers } from '#backend/agents/adapters/overlays.ts'
import { WorktreePathMissingError } from '#backend/agents/launch/launch-errors.ts'
import { foldModeConfigOverride } from '#backend/agents/launch/launch-overrides.ts'
import { fitOverridesToCatalog } from '#common/agents/selection/fit-overrides.ts'
import { terminalCarriedOverrides } from '#backend/agents/launch/selection/terminal-overrides.ts'
import { assertTerminalModeSupported } from '#backend/agents/launch/terminal-mode.ts'
import { askedBy } from '#backend/agents/sessions/messages/prompt-origins.ts'
import type { TerminalLaunch } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import { SessionClosedError } from '#backend/agents/sessions/manager/session-errors.ts'
import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { TerminalStartupUnconfirmedError } from '#backend/terminals/pty/pty-session.ts'
import { parseOrbiterTerminalRecord, type OrbiterTerminalRecord } from '#backend/terminals/pty/stored-record.ts'
import { startTranscriptFeed } from '../binding/conversations.ts'
import { sendTerminalPrompt, stageAgain } from '../input/typed-send.ts'
import { readPasteMode } from '../input/typed-text.ts'
import { RunTimers } from '../run-timers.ts'
import { restoreDialogs } from '../requests/stored-dialogs.ts'
import { commitTerminalState, settleState } from '../states/commit.ts'
import { armHookSilenceWatch } from '../states/hook-silence.ts'
import { noteTerminalOutput } from '../states/output.ts'
import { applyProgramStatus } from '../states/program-status.ts'
import { watchForTurnFailure } from '../states/turn-failures.ts'
import { restoreBackgroundWork, storeBackgroundWork } from '../states/stored-work.ts'
import { livenessOf, markStopUnconfirmed, teardownTerminalRun } from '../stopping.ts'
import { TerminalRun } from '../terminal-run.ts'
import { TerminalSession, type TerminalServices } from '../terminal-session.ts'
import { keepForStart, takeFirstPrompt } from './first-prompt.ts'
import { closeNativeHookLaunch, rootNativeHookRun } from './native-hook-launch.ts'
import { followProgramEnd } from './program-end.ts'
import { rejoinProgram, startProgram } from './start-program.ts'

/** Starts a session's program, or takes up the one that runs. `open` keeps its early events, and answers what replays them. */
export async function launchTerminalAgent(
  services: TerminalServices,
  launch: TerminalLaunch,
  open: (session: TerminalSession) => () => void,
): Promise<TerminalSession> {
  const { db, launching, sessions, logger } = services
  const { sessionId: id, request, kind } = launch
  const previous = sessions.get(id)
  // A running session takes the first prompt as an ordinary send, and the launch ends here with
  // the same session object. Without a first prompt the text is empty, and a prompt that came
  // without an id gets a new one.
  if (previous?.isRunning) {
    const { text, promptId = randomUUID(), ...marks } = launch.firstPrompt ?? { text: '' }
    await sendTerminalPrompt(previous, text, { ...marks, promptId })
    return previous
  }
  // The run that ended is torn down before a new one is built, and its terminal is closed only if
  // its process has exited.
  if (previous) {
    teardownTerminalRun(previous)
    await services.terminals.closeTerminalIfExited(previous.terminalId)
  }
  // For `orbiter-reattach` a missing record is an error. For the other kinds it just means that a
  // new process gets started.
  const stored = await findRunningProgram(services, id, kind === 'orbiter-reattach')
  const accountId = request.accountId ?? null
  const known = requireAdapter(launching.getAdapterMap(), request.adapterId)
  const { firstPrompt: outgoing } = launch
  // The prompt is kept before admission and the start, since both may throw. One that is marked
  // `inboxOnly` or `limitContinue` is not kept.
  if (outgoing && !outgoing.inboxOnly && !outgoing.limitContinue) keepForStart(services, id, outgoing)
  const asker = outgoing && askedBy([{ ...outgoing, inboxWake: outgoing.inboxOnly }])
  // A program that was found needs no admission, as nothing new starts. For a new one, the adapter
  // that admission answers replaces the known one from here on.
  const declared = stored ? known : await services.manager().admitLaunch(id, known, { accountId, asker })
  // The version is worth a probe only if the adapter has a member that depends on it. A probe that
  // fails counts as null and does not stop the launch.
  const asksVersion =
    declared.terminalVersionGate ?? declared.prepareLaunch ?? declared.terminalInitialPrompt?.cliVersions
  // A program that runs is what it was at its start, whatever a probe of the installed one would say now.
  const version =
    stored?.agentVersion ?? (asksVersion ? await launching.programVersion(declared).catch(() => null) : null)
  const row = db.getSessionMetadata(id)
  // The row is read after the awaits above, so a session that was deleted in the meantime ends
  // here as closed.
  if (!row) throw new SessionClosedError()

  // `adapter` has its terminal members gated by the version, and the session works with that one.
  // `declared` stays in use below for the mode check and for the program's path.
  const adapter = gateTerminalMembers(declared, version)
  const timers = new RunTimers((err, timer) =>
    logger.warn('a timer of a terminal session failed', { sessionId: id, timer, err }),
  )
  // A rejoined program keeps the run id it was started with, because the hook server is asked for
  // its kept events by that id. A new process gets a new id.
  const run = new TerminalRun({ originRunId: stored?.originRunId ?? randomUUID(), freshProcess: !stored, timers })
  // Overrides that come with the launch replace those of the row as a whole. Nothing is merged, so
  // a launch that gives an empty object runs without the stored picks.
  const overrides = launch.overrides ?? row.overrides ?? {}
  const session = new TerminalSession(services, { row: { ...row, accountId }, adapter, run, overrides })
  // Carried over because the new session object would otherwise start without the pids that the
  // previous one had retired.
  for (const pid of previous?.retiredPids ?? []) session.retiredPids.add(pid)
  session.appliedOverrides = resolveTerminalLaunchSettings(services, adapter, accountId, overrides)
  const firstPrompt = takeFirstPrompt(session, outgoing)
  // What a program that was found again reports meanwhile, the hook server keeps for it.
  const replayEarlyEvents = stored ? () => services.hooks.rejoinTerminalRun(id, run.originRunId) : open(session)
  try {
    // The handle must be set before the rejoin, which resumes the search for the conversation only
    // if the session has none. The scope of the row is a fallback: one in the stored record wins.
    if (stored) {
      session.conversationScope = row.conversationScope
      session.platformSessionId = launch.resumeHandle
      run.terminalId = await rejoinProgram(session, stored)
    } else {
      // Checked before the agent is prepared, so a missing folder is reported as such and leaves
      // nothing prepared behind.
      if (!existsSync(row.worktreePath))
        throw new WorktreePathMissingError(row.worktreePath, row.worktreeId, row.repoId)
      await launching.prepareAgent(adapter.id, { strategy: 'terminal', overrides, accountId })
      const forgetVersion = () => launching.versions.forget(launching.programs.stamp(declared).path ?? '')
      assertTerminalModeSupported(declared, { adapter, version, forgetVersion }, { strategy: 'terminal', overrides })
      // Must be set before the start: right before the process is spawned, `assertLaunch` compares
      // this value with the account's scope at that time.
      session.conversationScope = launching.accounts.conversationScope(adapter.id, accountId)
      if (kind === 'new') services.manager().handleFreshConversation(id)
      run.terminalId = await startProgram(session, launch, { version, firstPrompt })
    }
  } catch (err) {
    // Nobody can tell here whether the program came up, so the clean-up below is skipped. The
    // session is registered with the terminal id from the error, which leaves something to stop
    // later.
    if (err instanceof TerminalStartupUnconfirmedError) throw registerUnconfirmedLaunch(session, err)
    // The failed session was never registered, so a prompt that it retained is handed to the one
    // before it.
    if (previous) previous.retainedPrompt = session.retainedPrompt
    closeNativeHookLaunch(session)
    // Other launches in the same folder may be waiting for this turn, so a failed launch has to
    // give it back.
    services.bindTurns.release(id)
    run.resources.dispose()
    // The events that `open` kept for a new program are let go on failure too. For a rejoin that
    // failed, the hook server is not asked for its events.
    if (!stored) replayEarlyEvents()
    throw err
  }
  // Needed before the native hook run is rooted, which reads `run.process` and falls back to the
  // output if it is undefined.
  run.process = await identityOf(session)
  // Comes before the state is resumed, because a failure in it sets `statusFromOutput`, which
  // decides there whether the output timers go on.
  await rootNativeHookRun(session, stored)

  register(session)
  if (kind === 'new' && !stored) db.markSessionHostStarted(id, false)
  // An error left by an earlier run no longer holds now that a program is up.
  db.setSessionTerminalError(id, null)
  stampTerminalAgentVersion(session)
  // A rejoined program gets back the background work and the dialogs that were stored for it. For
  // a new process the session's present work is stored instead.
  if (stored) {
    restoreBackgroundWork(session)
    restoreDialogs(session)
  } else storeBackgroundWork(session)
  // A rejoined program goes on from the row's last state, and a new one from the seed state if the
  // launch has one. Otherwise a watch for missing hooks is armed, except where the first hook
  // comes with the first prompt: there, silence before it means nothing.
  if (stored) resumeState(session, row.lastState)
  else if (launch.seedState) resumeState(session, launch.seedState)
  else if (!adapter.hooks?.firstHookWithFirstPrompt) armHookSilenceWatch(session)
  commitTerminalState(session)
  startTranscriptFeed(session, { newProcess: !stored })
  firstPrompt?.handOver()
  // The session's first prompt may be hours away, and other launches in the folder can't wait for that.
  if (!firstPrompt) services.bindTurns.release(id)
  // Comes before `stageAgain`, as it settles for a rejoined program whether it takes pastes.
  followTerminal(session)
  if (stored) stageAgain(session)
  // Kept for last, so that the events meet a session that is registered, has its state and is
  // being followed.
  replayEarlyEvents()
  return session
}

/** Finds the program of a session if it still runs: no second process is ever started beside it. */
async function findRunningProgram(services: TerminalServices, id: string, isRequired: boolean) {
  // Without Orbiters there is no record and so no program to find. When the program is required, a
  // record is enough and its liveness is not asked for. Otherwise the record also has to name a
  // process that answers as alive.
  const record = services.orbiters?.getExisting(id)
  const stored: OrbiterTerminalRecord | undefined = parseOrbiterTerminalRecord(record?.recovery.state)
  if (isRequired && !stored) throw new Error(`The agent of session ${id} does not run in a terminal`)
  const runs = isRequired || (stored && record?.agent && (await livenessOf(services, record.agent)) === 'alive')
  return runs ? stored : undefined
}

/** The picks as far as the agent offers them now and a command line can carry them. */
function resolveTerminalLaunchSettings(
  { launching }: TerminalServices,
  adapter: AgentAdapter,
  accountId: string | null,
  picked: LaunchOverrides,
): LaunchOverrides {
  // The catalog is the cached one, so nothing is fetched here and it may be missing.
  const catalog = launching.capabilities.cached(adapter.id, accountId)
  const folded = foldModeConfigOverride(adapter, picked)
  const fitted = fitOverridesToCatalog(catalog, folded)
  // A terminal may have modes that a chat lacks, and a restriction is never dropped for being unknown.
  const modeId = folded.modeId ?? (adapter.terminalPinsDisplayedMode ? catalog?.currentModeId : undefined)
  // The mode is put back over the fitted picks, so one that the catalog does not list survives.
  // With no mode picked, an adapter that pins the displayed mode takes the catalog's current one,
  // and others get none. A null becomes undefined.
  return terminalCarriedOverrides(adapter, { ...fitted, modeId: modeId ?? undefined }) ?? {}
}

async function identityOf({ id, terminalId, services }: TerminalSession) {
  const hosted = services.orbiters?.getExisting(id)?.agent
  const pid = services.terminals.getTerminalPid(terminalId)
  // The process that the Orbiter has on record comes first. Without it the terminal's own pid is
  // probed, and the answer is undefined if there is no pid or the probe finds nothing.
  if (hosted || pid === null) return hosted ?? undefined
  const probe = await probeProcessIdentity(pid)
  return probe.status === 'found' ? probe.identity : undefined
}

function register(session: TerminalSession): void {
  const { id, services } = session
  session.ownedTerminalIds.add(session.terminalId)
  // From here on a look-up by this id finds the new session instead of an earlier one.
  services.sessions.set(id, session)
  services.manager().register(session)
}

function registerUnconfirmedLaunch(session: TerminalSession, cause: TerminalStartupUnconfirmedError): Error {
  // Set before `register`, which notes the session's terminal as its own. The error is returned
  // and not thrown, so that the caller throws it from its catch block.
  session.run.terminalId = cause.terminalId
  register(session)
  return markStopUnconfirmed(session, cause.terminalId, cause)
}

function stampTerminalAgentVersion(session: TerminalSession): void {
  const { id: sessionId, adapterId, run, services, isBackgroundAttached } = session
  const { agentVersions } = services.launching
  if (isBackgroundAttached) return agentVersions.forget(sessionId)
  // The installed program may have been replaced since this one started.
  if (!run.freshProcess) return
  // The version also goes into the terminal's recovery record, from which a later rejoin reads it
  // back instead of probing the installed program.
  const apply = (version: string) => {
    run.agentVersion = version
    services.terminals.saveAgentRecovery(run.terminalId, { agentVersion: version })
    commitTerminalState(session)
  }
  // The version may come in late through `apply`. This lets the stamping see whether the session
  // has been replaced by then.
  const isCurrent = () => session.isCurrent
  const version = agentVersions.stampProcess({ sessionId, adapterId, strategy: 'terminal', isCurrent, apply })
  if (version) apply(version)
}

/** Gives a session whose program has been running the state that it was last in, until the program tells more. */
function resumeState(session: TerminalSession, state: SessionState | undefined): void {
  const { id, run, services } = session
  // Only `unread` survives as a state of rest. A last state such as `errored` becomes `idle`,
  // since the program is known to run.
  session.restState = state === 'unread' ? 'unread' : 'idle'
  session.hadFirstTurn = session.lastSentAt !== undefined
  // A busy last state means that a turn was under way. The watch for its failure starts at the
  // time of the last send, not now, so that what happened in between counts.
  run.turnOpen = state !== undefined && isBusy(state)
  if (run.turnOpen && session.lastSentAt) watchForTurnFailure(session, Date.parse(session.lastSentAt))
  // One that was still starting may show a dialog that nobody knows of.
  if (session.hadFirstTurn || (state !== 'spawning' && !session.retainedPrompt)) run.inputQueue.markReady()
  // Only an open turn whose end has to be read from the output needs these timers.
  if (run.turnOpen && session.statusFromOutput) services.outputTimers.resume(id)
  settleState(session, 'process')
}

function followTerminal(session: TerminalSession): void {
  const { id: sessionId, terminalId, run, services } = session
  const { terminals, logger } = services
  // Tied to the run's resources, so the listener goes when the run is disposed.
  run.resources.defer(terminals.onOutput(terminalId, (chunk) => noteTerminalOutput(session, chunk)))
  // Not awaited, as it lasts until the program ends. A failure in it is logged and does not reach
  // the launch.
  followProgramEnd(session).catch((err: unknown) =>
    logger.error('the end of a terminal agent was not noted', { sessionId, err }),
  )
  // What was printed before the listener was added is only in this buffer. No await lies between
  // the two, so no chunk can slip in unseen.
  const printed = terminals.getBuffer(terminalId)
  // The output that switched pastes on may be long gone, and hardly a program goes without them.
  if (!run.freshProcess) run.takesPastes = readPasteMode(printed) ?? !session.adapterId.startsWith('custom:')
  // Old output of a rejoined program is noted only while its input queue is still closed. With an
  // open queue, the state resumed from the record stands until new output comes.
  if (printed !== '' && (run.freshProcess || !run.inputQueue.isOpen)) noteTerminalOutput(session, printed)
  applyProgramStatus(session, terminals.getProgramStatusSummary(terminalId).headline)
}
