/*
 * Gives a terminal launch its final environment and, where the adapter supplies a launch proof, a
 * native hook run of its own. That run is prepared before the process exists, checked against the
 * final launch right before the spawn, and rooted in the process once its identity is known. After
 * a restart the same run is restored from what the terminal record kept. `statusFromOutput` is
 * shared with the rest of the session: preparing a run turns it off, and failing to root the run
 * turns it on again.
 */
import { randomUUID } from 'node:crypto'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { ProgramLaunch } from '#backend/agents/adapters/members/terminal.ts'
import { trackNativeHookLaunch } from '#backend/terminals/orbiter-host/native-hook-launch.ts'
import type { AgentTerminalRecovery } from '#backend/terminals/pty/stored-record.ts'
import type { TerminalSession } from '../terminal-session.ts'

export interface NativeHookTerminalLaunch {
  env: Environment
  /**
   * Kept in the terminal's record so that a later back end can restore the run. Empty if no run
   * was prepared.
   */
  recovery: AgentTerminalRecovery
  /** Called right before the process starts; fails when the launch is no longer the one that was prepared. */
  assertLaunch(final: ProgramLaunch): void
}

/**
 * Preparing and restoring a run both take the owner from here, so the two name it by the same
 * fields.
 */
const ownerOf = ({ id: sessionId, adapterId, accountId, conversationScope }: TerminalSession) => ({
  sessionId,
  adapterId,
  accountId,
  conversationScope,
})

/** Makes the last changes to a launch's environment. A program that sends sealed events gets a run of its own. */
export async function prepareNativeHookTerminalLaunch(
  session: TerminalSession,
  program: ProgramLaunch,
): Promise<NativeHookTerminalLaunch> {
  const { adapter, accountId, run, services } = session
  const { hooks, launching, logger } = services
  // Without a launch proof no run is prepared. The adapter may still change the environment then,
  // and `assertLaunch` skips the matcher.
  const identity = adapter.hooks?.resolveProcessIdentity?.(program)
  const originalLaunchProof = identity?.originalLaunchProof
  const prepared = originalLaunchProof
    ? hooks.ownedNativeHooks.prepareRun({ ...ownerOf(session), runId: randomUUID(), originalLaunchProof })
    : undefined
  // The run will report the session's state, so the output is no longer read for it.
  if (prepared) {
    run.nativeHookRunId = prepared.runId
    run.nativeHookLaunch = trackNativeHookLaunch(prepared.runId, hooks.ownedNativeHooks)
    session.statusFromOutput = false
  }
  let matcher: { matches(launch: ProgramLaunch): boolean } | undefined
  const env = await adapter.prepareTerminalEnv?.(program.env, logger, {
    cwd: program.cwd,
    hookProcessIdentity: identity,
    nativeHooks: prepared,
    // The matcher arrives through this callback while the environment is prepared. If the adapter
    // reports none, `assertLaunch` refuses a launch that has a prepared run.
    onHookProcessIdentity: (reported) => void (matcher = reported),
  })
  return {
    env: env ?? program.env,
    recovery: prepared
      ? { nativeHookRunId: prepared.runId, nativeHookEpoch: prepared.epoch, nativeHookLaunchProof: originalLaunchProof }
      : {},
    // The account may have been switched and the command changed since the preparation. The run is
    // marked as starting only after these checks have passed.
    assertLaunch(final) {
      adapter.assertLaunchCurrent?.(final.env)
      if (launching.accounts.conversationScope(adapter.id, accountId) !== session.conversationScope) {
        throw new Error('The conversation store changed while starting the terminal. Retry the launch.')
      }
      if (prepared && !matcher?.matches(final)) {
        throw new Error('The native hook launch changed while starting the terminal. Retry the launch.')
      }
      run.nativeHookLaunch?.starting()
    },
  }
}

export function closeNativeHookLaunch({ id: sessionId, run, services }: TerminalSession): void {
  // Called while another error is being handled. A failure here is only logged, so that the
  // remaining clean-up runs and the first error is the one thrown.
  try {
    run.nativeHookLaunch?.close()
  } catch (err) {
    services.logger.warn('native hook terminal preparation cleanup failed', { sessionId, err })
  }
}

/** Ties the run to its process. If that fails, the run's events are refused, and the session follows its output. */
export async function rootNativeHookRun(session: TerminalSession, restored?: AgentTerminalRecovery): Promise<void> {
  const { id: sessionId, run, services } = session
  const { nativeHookRunId: runId, process: rootIdentity } = run
  const runs = services.hooks.ownedNativeHooks
  // A session without a native run keeps its way of learning the state.
  if (!runId) return
  const orbiterIncarnation = services.orbiters?.getExisting(sessionId)?.incarnationId
  try {
    if (!rootIdentity) throw new Error('The process of the terminal is unknown')
    const root = { rootIdentity, orbiterIncarnation }
    // A new process is observed under the prepared run, while a restored one must also present its
    // stored epoch and proof. The await keeps a rejection inside this try, so that the fallback
    // below applies.
    if (!restored) return await runs.observeRoot(runId, rootIdentity.pid, root)
    const { nativeHookEpoch: epoch = '', nativeHookLaunchProof: originalLaunchProof = '' } = restored
    await runs.restoreOriginalRun(runId, { ...ownerOf(session), ...root, epoch, originalLaunchProof })
  } catch (err) {
    services.logger.warn('the native hook run of a terminal has no process', { sessionId, err })
    session.statusFromOutput = true
  }
}
