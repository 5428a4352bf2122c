import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import type { AgentAdapter, AgentAdapterId, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isSameStamp, type AgentPrograms, type BinaryStamp } from './discovery/program-lookup.ts'
import type { LaunchCommands } from './launch-command.ts'
import { AdapterAuthRequiredError } from './launch-errors.ts'

export interface PreflightOptions {
  /** The key of the remembered answer, which must differ between accounts; without it, the agent's id. */
  cacheKey?: string
  bypassCache?: boolean
  /** The account's own environment. */
  extraEnv?: Environment
  accountId?: string | null
  /** What the error says when the account is signed out. */
  refusal?: string
}

/** Asks agents whether their accounts are signed in before anything is started in vain. */
export interface AuthPreflight {
  /**
   * Checks the account before a launch. True when it was found signed in now, false when there was nothing to check.
   * Fails when it is signed out.
   */
  preflightAdapterAuth(
    adapter: AgentAdapter,
    readAuthMethods: (adapterId: AgentAdapterId) => readonly AdvertisedAuthMethod[] | undefined,
    logger: ScopedLogger,
    options?: PreflightOptions,
  ): Promise<boolean>
  /**
   * Forgets the answer for a key, after a sign-in, a sign-out or another change of the account. Without a key, forgets
   * all.
   */
  invalidatePreflight(key?: string): void
  recordPreflightSuccess(key: string, stamp: BinaryStamp): void
  /** The program with which the account was last found signed in. @uncalled */
  cachedPreflightStamp(key: string): BinaryStamp | undefined
}

const cacheLifetimeMs = 3_600_000

export function createAuthPreflight({
  programs,
  launchCommands,
  now = Date.now,
}: {
  programs: Pick<AgentPrograms, 'ready' | 'stamp' | 'searchedFolders'>
  launchCommands: LaunchCommands
  now?: () => number
}): AuthPreflight {
  const passed = new Map<string, { expiresAt: number; stamp: BinaryStamp }>()
  const running = new Map<string, { stamp: BinaryStamp; isSignedIn: Promise<boolean> }>()

  function freshStamp(key: string): BinaryStamp | undefined {
    const entry = passed.get(key)
    return entry && entry.expiresAt > now() ? entry.stamp : undefined
  }
  const record = (key: string, stamp: BinaryStamp) =>
    void passed.set(key, { expiresAt: now() + cacheLifetimeMs, stamp })

  /**
   * Starts a check, and keeps its answer only if the check is still in `running` by then: a sign-out meanwhile takes it
   * out.
   */
  function startCheck(key: string, stamp: BinaryStamp, check: () => Promise<boolean>): Promise<boolean> {
    const started = { stamp, isSignedIn: check() }
    running.set(key, started)
    const settle = (isSignedIn: boolean) => {
      if (running.get(key) !== started) return
      running.delete(key)
      if (isSignedIn) record(key, stamp)
    }
    started.isSignedIn.then(settle, () => settle(false))
    return started.isSignedIn
  }

  return {
    async preflightAdapterAuth(adapter, readAuthMethods, logger, options = {}) {
      const { cacheKey: key = adapter.id, bypassCache = false, accountId = null, extraEnv, refusal } = options
      if (!adapter.checkAuthenticated) {
        logger.debug('preflight: skipped, no checkAuthenticated', { adapterId: adapter.id })
        return false
      }
      await programs.ready()
      const stamp = programs.stamp(adapter)
      const cached = freshStamp(key)
      if (cached && isSameStamp(cached, stamp) && !bypassCache) {
        logger.debug('preflight: cache hit', { adapterId: adapter.id })
        return false
      }
      passed.delete(key)
      const env = launchCommands.buildAgentEnv(adapter, buildLaunch(adapter, logger), { accountId, extraEnv })
      const joined = running.get(key)
      const isSignedIn =
        joined && isSameStamp(joined.stamp, stamp)
          ? await joined.isSignedIn
          : await startCheck(key, stamp, async () => adapter.checkAuthenticated!(env, { accountId }))
      if (isSignedIn) return true
      const authMethods = readAuthMethods(adapter.id) ?? []
      logger.info('preflight: not-logged-in', { adapterId: adapter.id, authMethods: authMethods.length })
      throw new AdapterAuthRequiredError(adapter.id, adapter.name, authMethods, refusal)
    },
    invalidatePreflight(key) {
      for (const cache of [passed, running]) {
        if (key === undefined) cache.clear()
        else cache.delete(key)
      }
    },
    recordPreflightSuccess: record,
    cachedPreflightStamp: freshStamp,
  }

  function buildLaunch(adapter: AgentAdapter, logger: ScopedLogger) {
    try {
      return launchCommands.buildLaunchCommand(adapter)
    } catch (err) {
      logger.warn('adapter-bin-resolution-failed', {
        adapterId: adapter.id,
        platform: process.platform,
        arch: process.arch,
        probes: programs.searchedFolders(),
        error: (err as Error).message,
      })
      throw err
    }
  }
}
