import type { AgentAdapterId, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { openSecrets, type StoredSecrets } from './readiness/stored-secrets.ts'
import type { SettingsCipher } from './settings-cipher.ts'

/** The variables that a user entered to sign agents in. An account id of null stands for the program's own login. */
export interface AgentAuthEnvStore {
  get(adapterId: AgentAdapterId, accountId?: string | null): StoredSecrets
  /** Stores variables. An empty value removes one. */
  set(adapterId: AgentAdapterId, variables: Environment, accountId?: string | null): void
  /**
   * Removes an account's variables, and answers how many there were. With those of the default account go the ones
   * under `agentWideAuthPrefix`.
   */
  clear(adapterId: AgentAdapterId, accountId?: string | null): number
  listNames(adapterId: AgentAdapterId, accountId?: string | null): string[]
}

/** An id as a part of a setting's name. It is written without dots, or one agent's prefix could begin another's. */
const keyPart = (id: string) => encodeURIComponent(id).replaceAll('.', '%2E')
/** The prefix of settings that sign an agent in whatever its account. */
export const agentWideAuthPrefix = (adapterId: AgentAdapterId) => `agentAuth.${keyPart(adapterId)}.`
const accountPrefix = (adapterId: AgentAdapterId, accountId: string | null) =>
  `agentAuthEnv.${keyPart(adapterId)}.${accountId === null ? '' : keyPart(accountId)}.`

export function createAgentAuthEnvStore({
  db,
  cipher,
  logger,
}: {
  db: AppDatabase
  cipher: SettingsCipher
  logger: ScopedLogger
}): AgentAuthEnvStore {
  const log = logger.child('agent:auth-env')

  /**
   * The stored settings under a prefix. The database's own search ignores case, and two agents' ids may differ only in
   * that.
   */
  const listRows = (prefix: string) => db.getSettingsByPrefix(prefix).filter(({ key }) => key.startsWith(prefix))

  return {
    get(adapterId, accountId = null) {
      const prefix = accountPrefix(adapterId, accountId)
      const sealed = listRows(prefix).map(({ key, value }) => ({
        name: key.slice(prefix.length),
        open: () => cipher.decrypt(String(JSON.parse(value))),
      }))
      return openSecrets(sealed, (name, err) => log.warn('failed to read env var', { adapterId, name, err }))
    },
    set(adapterId, variables, accountId = null) {
      const prefix = accountPrefix(adapterId, accountId)
      db.transaction(() => {
        for (const [name, value] of Object.entries(variables)) {
          if (value === '') db.deleteSetting(prefix + name)
          else db.setSetting(prefix + name, JSON.stringify(cipher.encrypt(value)))
        }
      })
    },
    clear(adapterId, accountId = null) {
      const prefixes = [accountPrefix(adapterId, accountId), ...(accountId ? [] : [agentWideAuthPrefix(adapterId)])]
      return db.transaction(() => {
        const rows = prefixes.flatMap(listRows)
        for (const { key } of rows) db.deleteSetting(key)
        return rows.length
      })
    },
    listNames(adapterId, accountId = null) {
      const prefix = accountPrefix(adapterId, accountId)
      return listRows(prefix).map(({ key }) => key.slice(prefix.length))
    },
  }
}
