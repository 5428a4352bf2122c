/*
 * Builds the environment for a chat's program and, where the adapter can identify the hook
 * process, prepares a suppressed run and a lease for it. `prepare` comes first, `attach` then ties
 * the run to the started process, and `retire` seals it. The `run` that `prepare` answers carries
 * the facts that `attach` needs to restore it later.
 */
import { randomUUID } from 'node:crypto'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { ProgramLaunch } from '#backend/agents/adapters/members/terminal.ts'
import type { NativeHooks } from '#backend/agents/sessions/chat/session-services.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { trackNativeHookLaunch } from '#backend/terminals/orbiter-host/native-hook-launch.ts'
import type { HookServer } from '../hook-server.ts'
import { originEnvironment } from '../terminal-launch.ts'

/**
 * Hooks for chats. A chat tells all that it does over the protocol, so its run only proves that the program's events
 * are Orvane's own.
 */
export function createChatNativeHooks({
  hooks,
  logger,
  conversationScope,
}: {
  hooks: Pick<HookServer, 'ownedNativeHooks' | 'ensureServer'>
  logger: ScopedLogger
  conversationScope: (adapterId: string, accountId: string | null, env: Environment) => string | undefined
}): NativeHooks {
  const runs = hooks.ownedNativeHooks

  // The adapter may report a matcher through the callback. It is looked up when `matches` is
  // called, and without one no launch matches.
  async function prepareEnv(adapter: AgentAdapter, launch: ProgramLaunch, given: object) {
    let matcher: { matches(launch: ProgramLaunch): boolean } | undefined
    const onHookProcessIdentity = (reported: typeof matcher) => void (matcher = reported)
    const env = await adapter.prepareAcpEnv?.(launch.env, logger, { cwd: launch.cwd, ...given, onHookProcessIdentity })
    return { env: env ?? launch.env, matches: (final: ProgramLaunch) => matcher?.matches(final) === true }
  }

  return {
    conversationScope: ({ adapterId, accountId }, env) => conversationScope(adapterId, accountId, env),
    async prepare({ id: sessionId, adapterId, accountId, originRunId, initializedAdapter: adapter }, given) {
      const launch = {
        ...given,
        env: { ...given.env, ...originEnvironment({ originId: sessionId, clientRunId: originRunId }) },
      }
      const hookProcessIdentity = adapter.hooks?.resolveProcessIdentity?.(launch)
      // Without a process identity the chat gets its environment alone, with no run and no lease.
      if (!hookProcessIdentity) return { env: (await prepareEnv(adapter, launch, {})).env }
      // Preparing a run writes the server's port into its descriptor and throws while there is no
      // port.
      await hooks.ensureServer()
      const { originalLaunchProof } = hookProcessIdentity
      const scope = conversationScope(adapterId, accountId, launch.env)
      // With `suppress`, the store numbers and acknowledges events but neither hands them on nor
      // reports activity.
      const facts = {
        runId: randomUUID(),
        mode: 'suppress',
        adapterId,
        accountId,
        conversationScope: scope,
        originalLaunchProof,
      } as const
      const nativeHooks = runs.prepareRun({ ...facts, sessionId })
      // The lease is taken before the environment is prepared, so that a failure there can close
      // it.
      const lease = trackNativeHookLaunch(facts.runId, runs)
      try {
        const { env, matches } = await prepareEnv(adapter, launch, { hookProcessIdentity, nativeHooks })
        const run = { ...facts, epoch: nativeHooks.epoch }
        return { env, launch: Object.assign(lease, { run, conversationScope: scope, matches }) }
      } catch (err) {
        lease.close()
        throw err
      }
    },
    async attach(sessionId, run, { pid, startIdentity, incarnationId: orbiterIncarnation }, isReattach) {
      try {
        // Without a start identity a reattached process can only be observed, which works just for
        // a run that is still active in this back end. The `await` keeps a rejection inside this
        // `try`.
        if (!isReattach || startIdentity === undefined)
          return await runs.observeRoot(run.runId, pid, { orbiterIncarnation })
        await hooks.ensureServer()
        await runs.restoreOriginalRun(run.runId, {
          ...run,
          sessionId,
          rootIdentity: { pid, startIdentity },
          orbiterIncarnation,
        })
      } catch (err) {
        // The chat goes on without its run, because what it does is told over the protocol.
        logger.warn('native hook run of a chat is not tied to its process', { sessionId, err })
      }
    },
    retire: (runId) => runs.seal(runId),
  }
}
