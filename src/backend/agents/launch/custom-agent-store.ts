import { customAgentsKey, readCustomAgentEntries, type CustomAgentServer } from '#common/agents/custom-agents.ts'
import type { ClosedSecrets } from '#common/agents/launch-wait.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { openSecrets } from './readiness/stored-secrets.ts'
import type { SettingsCipher } from './settings-cipher.ts'

/** Keeps the environments of custom agents sealed; they often hold keys. */
export interface CustomAgentServerStore {
  /** Seals environments that were stored before there were seals. Call it once, when the back end starts. */
  migrate(): void
  /** What to store when `text` is written to the setting. Every write must pass through here. */
  prepareWrite(text: string): string
  /** The agents as they are launched; the same list until the setting changes, or the keyring is unlocked. */
  list(): readonly StoredCustomAgent[]
  /** Reads the agents anew, because a locked keyring has been opened. */
  reopen(): void
}

/** A custom agent as it is stored. Its `env` is empty while it can't be decrypted. */
export type StoredCustomAgent = CustomAgentServer & { closedEnv?: ClosedSecrets }

type StoredAgent = CustomAgentServer & { [sealMark]?: true }
const sealMark = 'envSealed'

export function createCustomAgentServerStore({
  db,
  cipher,
  logger,
}: {
  db: Pick<AppDatabase, 'getSetting' | 'replaceSecretSetting'>
  cipher: SettingsCipher
  logger: ScopedLogger
}): CustomAgentServerStore {
  const readStored = () => readCustomAgentEntries(db.getSetting(customAgentsKey))
  /**
   * The agents as they were last opened. The registry asks at every use of an agent, and a value that can't be opened
   * is worth only one warning.
   */
  let opened: { from: string | undefined; agents: readonly StoredCustomAgent[] } | undefined

  /**
   * Seals an agent's environment. Pages get the sealed values and send them back with the rest of the agent, so a value
   * that is stored already is left as it is.
   */
  function seal(agent: CustomAgentServer, sealed: ReadonlySet<string>): StoredAgent {
    const env = mapValues(agent.env, (value) => (sealed.has(value) ? value : cipher.encrypt(value)))
    return { ...agent, env, [sealMark]: true }
  }

  function open(agent: CustomAgentServer): StoredCustomAgent {
    const sealed = Object.entries(agent.env).map(([name, value]) => ({ name, open: () => cipher.decrypt(value) }))
    const secrets = openSecrets(sealed, (name, err) =>
      logger.warn('failed to open custom agent server env var', { serverId: agent.id, name, err }),
    )
    return secrets.is === 'open' ? { ...agent, env: secrets.variables } : { ...agent, env: {}, closedEnv: secrets }
  }

  const sealedValues = () =>
    new Set(readStored().flatMap(({ agent, entry }) => (entry[sealMark] === true ? Object.values(agent.env) : [])))

  function prepareWrite(text: string): string {
    const agents = readCustomAgentEntries(text)
    if (agents.length === 0) return text
    const sealed = sealedValues()
    return JSON.stringify(agents.map(({ agent }) => seal(agent, sealed)))
  }

  return {
    prepareWrite,
    migrate() {
      const hasPlain = readStored().some(({ agent, entry }) => !entry[sealMark] && Object.keys(agent.env).length > 0)
      if (!hasPlain) return
      const isGone = db.replaceSecretSetting(customAgentsKey, prepareWrite(db.getSetting(customAgentsKey) ?? ''))
      if (!isGone) logger.warn('custom agent server env sealed, but the WAL is still held open')
    },
    list() {
      const from = db.getSetting(customAgentsKey)
      if (!opened || opened.from !== from) {
        const agents = readCustomAgentEntries(from).map(({ agent, entry }) =>
          entry[sealMark] === true ? open(agent) : agent,
        )
        opened = { from, agents }
      }
      return opened.agents
    },
    reopen() {
      if (opened?.agents.some(({ closedEnv }) => closedEnv)) opened = undefined
    },
  }
}

const mapValues = (values: Environment, map: (value: string) => string): Environment =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, map(value)]))
