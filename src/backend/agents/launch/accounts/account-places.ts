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
  /** Undefined for an agent that doesn't say where its home is. */
  accountHomesFor: (adapterId: AgentAdapterId) => AccountHomes | undefined
  /** What is inherited, the stored sign-in variables, and `spawnEnv`. */
  envOf: (adapterId: AgentAdapterId, accountId: string | null) => Environment
  configDirOf: (adapterId: AgentAdapterId, accountId: string | null) => string | null
  /** The program's own login first, then every named account. */
  storesOf: (adapterId: AgentAdapterId) => ConversationStore[]
  /** The fingerprint of the store that `env`, else the account's environment, leads to. */
  conversationScopeOf: (
    adapterId: AgentAdapterId,
    accountId: string | null,
    env?: Record<string, string | undefined>,
  ) => string | undefined
  /** Changes of an account's home take turns with each other and with the preparation of launches. */
  changeHome<T>(accountId: string, change: () => Promise<T>): Promise<T>
  /** A launch found that an account's copy of a shared entry has begun to differ. */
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
  /** By account. One removal asks for each of its sessions, and all of them before the next turn of the event loop. */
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
  /** Where an account lies doesn't depend on its keys. What starts the agent takes them from `LaunchCommands`, or fails. */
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
