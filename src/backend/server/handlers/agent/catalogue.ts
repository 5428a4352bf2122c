/*
 * Answers requests for an adapter's capabilities, the commands it offers in a folder, and its
 * stored launch defaults. Reading and refreshing capabilities or commands call the same service
 * method and differ in the options they pass on. The defaults are read from the database here,
 * after the account has been resolved, and the answer is undefined when nothing is stored.
 */
import { z } from 'zod'
import type { LaunchDefaults } from '#common/agents/capabilities.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, optionalText } from '../checked.ts'

/**
 * Requests about what agents offer before a session starts. A refresh asks the agent again, unless it says `force:
 * false`.
 */
export const createAgentCatalogueHandlers = ({ db, launching }: Pick<BackendServices, 'db' | 'launching'>) =>
  ({
    getAdapterCapabilities: checked([id], (adapterId) => launching.capabilities.getAdapterCapabilities(adapterId)),
    refreshAdapterCapabilities: checked([id, optional(capabilityOptions)], (adapterId, options) =>
      launching.capabilities.getAdapterCapabilities(adapterId, { force: true, ...options }),
    ),
    getRepoCommands: checked([id, z.string()], (adapterId, cwd) =>
      launching.capabilities.getRepoCommands(adapterId, cwd),
    ),
    refreshRepoCommands: checked([id, z.string(), optional(readOptions)], (adapterId, cwd, options) =>
      launching.capabilities.getRepoCommands(adapterId, cwd, { force: true, ...options }),
    ),
    refreshDefaultEffort: checked([id, optionalText, optionalText], (adapterId, accountId, repoId) =>
      launching.capabilities.refreshDefaultEffort(adapterId, accountId || null, repoId || null),
    ),
    getAgentDefaults: checked([id, optionalText, optionalText], (adapterId, accountId, repoId) => {
      // Defaults are looked up under the account that takes effect, which need not be the one
      // asked for. An empty account or repository id counts as none.
      const account = launching.accounts.effectiveAccount(adapterId, accountId || null)
      const stored = db.getAgentDefaults(adapterId, account, repoId || null)
      if (!stored) return undefined
      const { defaultModelId, defaultModeId, defaultConfigValues, defaultEffort } = stored
      // The key is left out altogether when no effort answer is stored, so callers don't receive
      // an undefined `effortByModel`.
      const effortByModel = defaultEffort?.answer as LaunchDefaults['effortByModel']
      return { defaultModelId, defaultModeId, defaultConfigValues, ...(effortByModel && { effortByModel }) }
    }),
  }) satisfies HandlerSet<'agent'>

/**
 * Options sent without `force` are filled in with true, so `{ mount: true }` still refreshes.
 */
const readOptions = z.object({ force: z.boolean().default(true), mount: z.boolean().optional() })
const capabilityOptions = readOptions.extend({ accountId: z.string().nullish() })
