import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import {
  createCredentialMemory,
  type ConnectCredentials,
  type CredentialMemory,
  type SessionPassphrases,
} from '#backend/remote/ssh/askpass/credentials.ts'

interface Session {
  memory: CredentialMemory
  /** The settings with which the connection was last made. */
  config?: ConnectionConfig
  password?: string
}

/** What this run knows of each connection's sign-in, so that the person is asked once. Nothing of it is stored. */
export function createConnectionSessions() {
  const sessions = new Map<string, Session>()
  const passphrases = createSessionPassphrases()
  const sessionOf = (configId: string) =>
    sessions.getOrInsertComputed(configId, () => ({ memory: createCredentialMemory() }))

  return {
    password: (configId: string) => sessions.get(configId)?.password,
    config: (configId: string) => sessions.get(configId)?.config,
    credentials(configId: string, password = sessions.get(configId)?.password): ConnectCredentials {
      return { passphrases, memory: sessionOf(configId).memory, ...(password && { password }) }
    },
    /** Keeps what has led to the host. */
    remember(config: ConnectionConfig, password: string | undefined): void {
      Object.assign(sessionOf(config.id), { config, ...(password && { password }) })
    },
    forget: (configId: string) => void sessions.delete(configId),
  }
}

function createSessionPassphrases(): SessionPassphrases {
  const known = new Map<string, string>()
  return {
    get: (keyPath) => known.get(keyPath),
    set: (keyPath, passphrase) => void known.set(keyPath, passphrase),
    reject: (keyPath, passphrase) => {
      if (known.get(keyPath) === passphrase) known.delete(keyPath)
    },
  }
}
