/*
 * Ends a terminal session's program and settles what becomes of the session afterwards. A
 * requested stop goes through closeOwnedTerminals, which either proves the process gone and tears
 * the run down, or marks the stop as unconfirmed and throws. An exit that is noticed comes in
 * through noteTerminalProcessEnded and ends in the same teardown. Both set processConfirmedGone
 * before the teardown, because it decides there what is retired, read a last time or kept. An
 * unconfirmed stop only quiesces the session, so its terminals stay owned and can be closed again.
 */
import type { SessionError } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'
import { parseJson } from '#common/json/read.ts'
import { TerminalStopUnconfirmedError } from '#backend/agents/launch/launch-errors.ts'
import {
  checkProcessLiveness,
  probeProcessIdentity,
  type ProcessIdentity,
} from '#backend/foundation/processes/identity.ts'
import { readSessionError } from '#backend/storage/tables/session-facts.ts'
import { stopIdentitySearch } from './binding/conversations.ts'
import { readFileTail } from './binding/file-tail.ts'
import { dropHeldSends } from './input/held-sends.ts'
import { joinPrompts, uncertainDelivery } from './input/retained-prompt.ts'
import { atRest, retainPrompt } from './input/staged-prompt.ts'
import { noteModeOfProgram } from './observed/observations.ts'
import { retirePendingRequests } from './requests/open-requests.ts'
import { commitTerminalState, move } from './states/commit.ts'
import type { TerminalServices, TerminalSession } from './terminal-session.ts'

/**
 * How many bytes takeLastMode asks for from the end of the transcript, 16 KiB. A mode change
 * further back than that is not found.
 */
const lastRecordsBytes = 16_384

/**
 * Ends the session's program. It counts as stopped only when its process is proven gone: no second process may touch
 * the conversation.
 */
export async function closeOwnedTerminals(session: TerminalSession, options: { force: boolean }): Promise<void> {
  const { ownedTerminalIds, services } = session
  if (ownedTerminalIds.size === 0) await services.terminals.closeTerminalIfExited(session.terminalId)
  const failures = new Map<string, unknown>()
  // The copy fixes the list at the start: the loop deletes ids as it goes, and other code may
  // change the set during each wait.
  for (const terminalId of ownedTerminalIds.values().toArray()) {
    try {
      const { status } = await services.terminals.closeTerminalAndWait(terminalId, options)
      // The exit may have been noted elsewhere during the wait, so a confirmed end counts even if
      // the close reports another status.
      if (status === 'exited' || session.processConfirmedGone) ownedTerminalIds.delete(terminalId)
      else failures.set(terminalId, new Error(`The terminal's close ended as ${status}`))
    } catch (err) {
      failures.set(terminalId, err)
    }
  }
  // For a lost link, closing the terminal proves nothing, so the process itself has to be checked.
  // A failure here replaces one already noted for the same terminal id.
  if (session.lastError?.code === 'session_link_lost') {
    await endLostProgram(session).catch((err: unknown) => failures.set(session.terminalId, err))
  }
  // Only the first failure is raised, as a pair of terminal id and cause. Throwing here skips the
  // teardown, so ids that failed stay in the set for another attempt.
  const [failure] = failures
  if (failure) throw markStopUnconfirmed(session, ...failure)
  session.unconfirmedStop = undefined
  // Has to be set before the teardown, which reads it.
  session.processConfirmedGone = true
  services.feeds.endProcess(session.id)
  teardownTerminalRun(session)
  move(session, 'terminated', 'user')
  // A sleep or a relaunch is no end that anybody has to hear of.
  if (services.manager().isStopping(session.id) && !session.stoppingToSleep) commitTerminalState(session)
}

/** Ends a program whose terminal is gone, which says nothing of its process. */
async function endLostProgram({ id, run, services }: TerminalSession): Promise<void> {
  // Without a recorded process nothing can be proven dead, so the function then throws even after
  // stopExisting has succeeded.
  const isDead = async () => run.process !== undefined && (await livenessOf(services, run.process)) === 'dead'
  if (!(await isDead())) await services.orbiters?.stopExisting(id)
  if (!(await isDead())) throw new Error('The program of a lost terminal may still run')
}

/** Marks the session as not certainly stopped, and answers the error to raise. */
export function markStopUnconfirmed(session: TerminalSession, terminalId: string, cause: unknown) {
  const { id, run, services } = session
  const pid = run.process?.pid ?? services.terminals.getTerminalPid(terminalId) ?? undefined
  const error = new TerminalStopUnconfirmedError(session.adapterName, cause, pid)
  // A session that is no longer current gets the error, but neither its state nor its stored
  // record is touched.
  if (!session.isCurrent) return error
  // A fresh object serves as the token of this stop. If another attempt replaces it, or a
  // confirmed end clears it, recordUnconfirmedProcess sees the difference and drops its late
  // result.
  const proof = {}
  session.unconfirmedStop = proof
  session.ownedTerminalIds.add(terminalId)
  run.terminalId = terminalId
  quiesce(session)
  move(session, 'errored', 'process')
  const lastError = { code: 'terminal_stop_unconfirmed', message: error.message } as const
  session.lastError = lastError
  session.expectedExit = undefined
  services.db.setSessionTerminalError(id, lastError)
  commitTerminalState(session)
  services.manager().onRecoveryPending()
  if (pid !== undefined) void recordUnconfirmedProcess(session, proof, pid)
  return error
}

async function recordUnconfirmedProcess(session: TerminalSession, proof: { identity?: ProcessIdentity }, pid: number) {
  const { id: sessionId, run, services } = session
  let found
  try {
    // For a known process, any liveness other than dead counts as found, so an unclear answer
    // keeps the stop unconfirmed. The pid is probed only when no process was recorded.
    found = run.process
      ? (await livenessOf(services, run.process)) === 'dead'
        ? ({ status: 'dead' } as const)
        : ({ status: 'found', identity: run.process } as const)
      : await probeProcessIdentity(pid)
  } catch (err) {
    return services.logger.warn('reading the identity of an unconfirmed stop failed', { sessionId, err })
  }
  if (!session.isCurrent || session.unconfirmedStop !== proof) return
  try {
    if (found.status === 'found') {
      proof.identity = found.identity
      services.db.setSessionUnconfirmedProcess(sessionId, found.identity)
      services.manager().onRecoveryPending()
    } else if (found.status === 'dead' && !services.manager().isStopping(sessionId)) {
      retireUnconfirmedStop(session)
    }
  } catch (err) {
    services.logger.warn('recording the process of an unconfirmed stop failed', { sessionId, err })
  }
}

export async function livenessOf({ orbiters }: TerminalServices, identity: ProcessIdentity) {
  return orbiters ? orbiters.identityLiveness(identity) : (await checkProcessLiveness(identity)).liveness
}

/** Takes that mark away, because the process is known to be gone. */
export function retireUnconfirmedStop(session: TerminalSession): void {
  session.unconfirmedStop = undefined
  session.services.db.updateSessionMetadata(session.id, { unconfirmedProcess: null, lastState: 'terminated' })
  noteTerminalProcessEnded(session, { state: 'terminated' })
}

export function noteTerminalProcessEnded(
  session: TerminalSession,
  { state, lastError }: { state: SessionState; lastError?: SessionError },
): void {
  const { id, services } = session
  // Every end but a lost link proves the process gone. After a lost link the process feed is not
  // ended, and the native hook launch is closed instead of retired.
  const isGone = lastError?.code !== 'session_link_lost'
  session.processConfirmedGone = isGone
  session.activityUnconfirmed = !isGone && session.nativeHookRunId !== undefined
  if (isGone) services.feeds.endProcess(id)
  teardownTerminalRun(session)
  move(session, state, 'process')
  session.lastError = lastError
  session.expectedExit = undefined
  services.db.setSessionTerminalError(id, readSessionError(lastError) ?? null)
  commitTerminalState(session)
}

/** Ends all typing, timers and waits of the session. */
function quiesce(session: TerminalSession): void {
  const { id, run, services, tracker } = session
  stopIdentitySearch(session)
  run.timers.stop()
  run.inputQueue.release()
  services.outputTimers.release(id)
  // At shutdown only timers, queue and searches end here. Requests, held sends and the staged
  // prompt stay as they are.
  if (services.isShuttingDown()) return
  run.turnOpen = run.turnHooked = false
  tracker.reset()
  retirePendingRequests(session, 'run_ended')
  dropHeldSends(session)
  // Prompts queued behind the turn are taken back only once the process is gone, since a program
  // that may still run could yet take them.
  const retained = joinPrompts([...(session.processConfirmedGone ? run.promptsBehindTurn : []), session.retainedPrompt])
  if (!retained || !session.isCurrent) return
  try {
    // A prompt already written may have reached the program, so it is kept with its delivery
    // marked uncertain.
    retainPrompt(session, { ...atRest(retained), ...(retained.written && { state: uncertainDelivery }) })
  } catch (err) {
    services.logger.warn('the staged prompt of an ended terminal was not stored again', { sessionId: id, err })
  }
}

/**
 * Lets go of the program at the end of the back end. The requests of its hooks and its native hook run stay for the
 * next one.
 */
export function teardownTerminalRun(session: TerminalSession): void {
  const { id, adapter, run, services } = session
  // Makes a second call harmless, as when a close finishes after the exit was already noted.
  if (run.resources.disposed) return
  if (session.processConfirmedGone && !services.isShuttingDown()) takeLastMode(session)
  quiesce(session)
  run.resources.dispose()
  session.ownedTerminalIds.clear()
  if (services.isShuttingDown()) return

  if (session.processConfirmedGone) run.nativeHookLaunch?.retire()
  else run.nativeHookLaunch?.close()
  if (run.knownPid !== undefined) session.retiredPids.add(run.knownPid)
  run.knownPid = undefined
  // Must come before the feeds stop: takeLastTitle runs up to its first await at once, so the read
  // has begun by then.
  if (adapter.externalTranscripts?.title && session.platformSessionId) void takeLastTitle(session)
  services.feeds.stop(id)
  services.childRuns.closeAll(id)
  services.hooks.revokeStatusLineCredential(id)
  services.hooks.endInboxWake(id)
}

/**
 * Reads the last mode from the transcript. A mode that was chosen by a key, some programs tell only with the next
 * prompt, or as they end.
 */
function takeLastMode(session: TerminalSession): void {
  const { id, adapter, platformSessionId, services } = session
  const { observeTurnFacts } = adapter.externalTranscripts ?? {}
  const source = platformSessionId && services.feeds.continuationSource(id, platformSessionId)
  if (!observeTurnFacts || !source) return
  const lines = readFileTail(source.path, lastRecordsBytes, source.startOffset)?.split('\n') ?? []
  const modes = lines.flatMap((line) => observeTurnFacts(parseJson(line))?.mode ?? [])
  // Only modes declared as a change count, and the latest wins: after changes to A and then B,
  // followed by a record declared otherwise, B is noted.
  const last = modes.findLast(({ declared }) => declared === 'change')
  if (last) noteModeOfProgram(session, last.id)
}

/** Reads the title once more: programs write that of a short conversation only as they end. */
async function takeLastTitle(session: TerminalSession): Promise<void> {
  const { id: sessionId, services } = session
  try {
    const { title } = await services.feeds.readTitle(sessionId)
    if (!title || title === session.label || services.isShuttingDown()) return
    session.label = title
    // A session that is no longer current stores its label alone, without committing the rest of
    // its state.
    if (session.isCurrent) commitTerminalState(session)
    else services.db.updateSessionMetadata(sessionId, { label: title })
  } catch (err) {
    services.logger.debug('the last title of a terminal session was not read', { sessionId, err })
  }
}
