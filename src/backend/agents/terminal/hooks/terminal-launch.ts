/*
 * Builds the arguments, environment and settings that let a program in a terminal report to the
 * hook server. An agent without hooks gets a plain launch, while a policy that forbids hooks, or
 * an error during setup, gives the same launch with a sentence that explains why. The caller can
 * therefore start the program in each of these cases and reads from `hooked` whether events will
 * come.
 */
import { errorMessage } from '#common/text/error-message.ts'
import type { HookOrigin } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { RelayFiles } from './relay-files.ts'
import type { TerminalHookLaunch, TerminalHookRequest } from './terminal-hooks.ts'

/** Variables by which hooks say whose they are. Every process below the agent inherits them. */
export const originEnvironment = ({ originId, clientRunId }: Required<HookOrigin>) => ({
  ORVANE_HOOK_ORIGIN: originId,
  ORVANE_HOOK_RUN: clientRunId,
})

/** Gives the relay to one launch. `ensureServer` makes sure that there is somebody to report to. */
export async function prepareTerminalHooks(
  { files, logger, ensureServer }: { files: RelayFiles; logger: ScopedLogger; ensureServer: () => Promise<void> },
  { adapter, sessionId, originRunId, program }: TerminalHookRequest,
): Promise<TerminalHookLaunch> {
  const { id: adapterId, name, hooks } = adapter
  const env = originEnvironment({ originId: sessionId, clientRunId: originRunId })
  const without: TerminalHookLaunch = { hooked: false, args: [], env, settings: {} }
  const refuse = (why: string) => ({ ...without, refusal: `Orvane follows ${name} by its output alone: ${why}` })
  if (!hooks) return without
  try {
    // The policy is read with the environment the program will get. An adapter without this method
    // yields undefined, which counts as permission.
    const policy = await adapter.readSideLoadPolicy?.(program.env)
    if (policy && (policy.refusedBy !== null || !policy.hooks)) {
      return refuse(`its managed settings allow no further hooks${policy.refusedBy ? ` (${policy.refusedBy})` : ''}.`)
    }
    // Runs after both early returns, so a launch that gets no hooks does not bring up a server.
    await ensureServer()
    const added = await hooks.nativeHooks?.({ relay: files.relayFor(adapterId), program, logger })
    // An adapter that has hooks but adds none gives `hooked: false` without a refusal. In `env`
    // the origin variables are spread last, so an adapter's variables cannot replace the ids of
    // this session and run.
    return {
      hooked: added !== undefined,
      args: added?.args ?? [],
      env: { ...added?.env, ...env },
      settings: added?.settings ?? {},
      ...(hooks.readStatusLine && { statusLineCommand: files.command('statusline-forwarder', adapterId) }),
      ...(added && { inboxWaitCommand: files.command('inbox-wait') }),
    }
  } catch (err) {
    logger.warn('hooks could not be given to a terminal launch', { sessionId, adapterId, err })
    return refuse(`its hooks could not be set up. ${errorMessage(err)}`)
  }
}
