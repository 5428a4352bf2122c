import { hash } from 'node:crypto'
import { lstatSync, readdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { AgentAdapterId, Environment, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { ConversationStore } from '#backend/agents/adapters/members/history.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { AgentAccounts } from '../accounts.ts'
import { readAgentSettings } from '../agent-settings.ts'
import type { AgentAuthEnvStore } from '../auth-environment.ts'
import { readableOf } from '../readiness/stored-secrets.ts'
import { createAccountHomes, type AccountHomes } from './account-homes.ts'
import { createAccountScopes, type AccountScopes } from './account-scopes.ts'

/** Where each account lives, and the environment that starts an agent there. */
export interface AccountPlaces extends AgentAccounts {
  scopes: AccountScopes
  /** The homes of an agent's accounts; undefined for an agent that doesn't say where its home is. */
  accountHomesFor: (adapterId: AgentAdapterId) => AccountHomes | undefined
  /** The whole environment of an account: what is inherited, the stored sign-in variables, and `spawnEnv`. */
  envOf: (adapterId: AgentAdapterId, accountId: string | null) => Environment
  configDirOf: (adapterId: AgentAdapterId, accountId: string | null) => string | null
  /** The conversation stores of an agent: that of the program's own login, then those of the named accounts. */
  storesOf: (adapterId: AgentAdapterId) => ConversationStore[]
  /** Identifies the store to which `env`, or else the account's environment, leads. */
  conversationScopeOf: (
    adapterId: AgentAdapterId,
    accountId: string | null,
    env?: Record<string, string | undefined>,
  ) => string | undefined
  /**
   * Runs a change of an account's home. Such changes take turns with each other and with the preparation of launches.
   */
  changeHome<T>(accountId: string, change: () => Promise<T>): Promise<T>
  /** Calls the listener when a launch found that an account's copy of a shared entry has begun to differ. */
  onDrift: (listener: () => void) => () => void
}

export interface AccountPlacesOptions {
  dataDir: string
  db: Pick<AppDatabase, 'listAccountRows' | 'getSetting'>
  getAdapterMap: GetAdapterMap
  authEnv: Pick<AgentAuthEnvStore, 'get' | 'listNames'>
  env: NodeJS.ProcessEnv
  logger: ScopedLogger
}

export function createAccountPlaces(options: AccountPlacesOptions): AccountPlaces {
  const { dataDir, db, getAdapterMap, authEnv, env, logger } = options
  const scopes = createAccountScopes({ db, getAdapterMap, logger })
  const homes = new Map<AgentAdapterId, AccountHomes>()
  const homeChanges = createKeyedQueue()
  const driftListeners = new Set<() => void>()
  /**
   * The names of the conversation files of each account, for one turn of the event loop: a removal asks for each of its
   * sessions, all at once.
   */
  const heldFiles = new Map<string, string>()

  function accountHomesFor(adapterId: AgentAdapterId): AccountHomes | undefined {
    const adapter = getAdapterMap().get(adapterId)
    const layout = adapter?.homeLayout
    if (!layout) return undefined
    return homes.getOrInsertComputed(adapterId, () =>
      createAccountHomes({
        layout,
        root: join(dataDir, 'agent-accounts', adapterId),
        chosenHome: () => readAgentSettings(db, adapterId).homePath ?? adapter.resolveUserHomePath?.(),
        envOf: (accountId) => envOf(adapterId, accountId),
        logger,
      }),
    )
  }

  function spawnEnv(adapterId: AgentAdapterId, id: string | null): Environment {
    const accountId = scopes.scope(adapterId, id)
    const home = accountHomesFor(adapterId)?.accountSpawnEnv(accountId) ?? {}
    if (accountId === null) return home
    const stored = authEnv.listNames(adapterId, accountId)
    const logins = getAdapterMap().get(adapterId)?.homeLayout?.loginVariables ?? []
    const foreign = logins.filter((name) => env[name] && !stored.includes(name))
    return { ...Object.fromEntries(foreign.map((name) => [name, ''])), ...home }
  }

  const envOf = (adapterId: AgentAdapterId, accountId: string | null): Environment => ({
    ...(env as Environment),
    ...readableVariables(adapterId, accountId),
    ...spawnEnv(adapterId, accountId),
  })
  /**
   * The stored variables of an account, without those that can't be decrypted. That does for finding out where the
   * account lies; what starts the agent takes its variables from `LaunchCommands`, or fails.
   */
  function readableVariables(adapterId: AgentAdapterId, accountId: string | null): Environment {
    return readableOf(authEnv.get(adapterId, scopes.scope(adapterId, accountId)))
  }

  const conversationScopeOf: AccountPlaces['conversationScopeOf'] = (adapterId, id, given) => {
    const { conversationStore } = getAdapterMap().get(adapterId) ?? {}
    if (!conversationStore) return undefined
    const accountId = scopes.scope(adapterId, id)
    const variables = Object.entries(given ?? envOf(adapterId, accountId)).filter(([, value]) => value)
    const store = conversationStore({ accountId, env: Object.fromEntries(variables) as Environment })
    return hash('sha256', realPathSoFar(resolve(store)))
  }

  function homesOfAccount(accountId: string) {
    const row = scopes.row(accountId)
    return row && !row.isCli ? accountHomesFor(row.baseAdapterId) : undefined
  }

  function listHeldFiles(accountId: string): string {
    setImmediate(() => heldFiles.delete(accountId))
    const folders = homesOfAccount(accountId)?.historyFolders(accountId) ?? []
    const own = folders.filter((folder) => lstatSync(folder, { throwIfNoEntry: false })?.isDirectory())
    return own.flatMap((folder) => readdirSync(folder, { recursive: true, encoding: 'utf8' })).join('\n')
  }

  return {
    scopes,
    accountHomesFor,
    owned: scopes.owned,
    row: scopes.row,
    effectiveAccount: scopes.scope,
    spawnEnv,
    envOf,
    configDirOf: (adapterId, accountId) =>
      getAdapterMap().get(adapterId)?.homeLayout?.configDir(envOf(adapterId, accountId)) ?? null,
    storesOf(adapterId) {
      const named = getAdapterMap().get(adapterId)?.supportsMultiAccount ? scopes.selectable(adapterId) : []
      return [null, ...named.map(({ id }) => id)].map((accountId) => {
        const conversationScope = conversationScopeOf(adapterId, accountId)
        return { accountId, env: envOf(adapterId, accountId), ...(conversationScope && { conversationScope }) }
      })
    },
    async awaitReady(adapterId, id) {
      scopes.assertUsable(adapterId, id)
      const accountId = scopes.scope(adapterId, id)
      if (accountId === null) return
      await homeChanges.run(accountId, async () => {
        scopes.assertUsable(adapterId, accountId)
        const onDrift = () => driftListeners.forEach((listener) => listener())
        const { historyMode } = scopes.row(accountId)!
        await accountHomesFor(adapterId)?.materializeAccountSandbox(accountId, historyMode, onDrift)
      })
    },
    conversationScope: conversationScopeOf,
    conversationScopeOf,
    sharesHistory: (accountId) => homesOfAccount(accountId)?.sharedHistoryInPlace ?? false,
    holdsConversation(accountId, conversationIds) {
      const files = heldFiles.getOrInsertComputed(accountId, listHeldFiles)
      return conversationIds.some((id) => files.includes(id))
    },
    changeHome: (accountId, change) => homeChanges.run(accountId, change),
    onDrift(listener) {
      driftListeners.add(listener)
      return () => void driftListeners.delete(listener)
    },
  }
}
