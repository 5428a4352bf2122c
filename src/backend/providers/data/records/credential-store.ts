import { parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'
import { listProviderConnectionGroups } from '#common/providers/cloud-connection-rows.ts'
import type { ProviderOwner } from '../backend/leases.ts'
import { parseStoredProviders } from './stored-providers.ts'

export interface CapturedStore {
  isCurrent(): boolean
  /** Stores a value. Does nothing once somebody else is signed in. */
  write(key: string, value: object): void
}

/** Stores values that can be read only with the account under which they were written. */
export function createCredentialScopedStore({
  credential,
  read: readText,
  write: writeText,
}: {
  credential: () => ProviderOwner | undefined
  read: (key: string) => string | undefined | null
  write: (key: string, text: string) => void
}) {
  function read(key: string): JsonRecord | undefined {
    const owner = credential()
    const value = owner && recordOf(parseJson(readText(key) ?? ''))
    return value?.credentialScope === owner?.id ? value : undefined
  }

  function capture(): CapturedStore {
    const captured = credential()
    const isCurrent = () => {
      const owner = credential()
      return owner !== undefined && owner.id === captured?.id && owner.tenure === captured.tenure
    }
    return {
      isCurrent,
      write(key, value) {
        if (isCurrent()) writeText(key, JSON.stringify({ ...value, credentialScope: captured?.id }))
      },
    }
  }

  return {
    read,
    capture,
    /** The provider list of the last run, which is used until the first one is read. */
    providerSeed(key: string) {
      const captured = capture()
      let stored = parseStoredProviders(read(key))
      const providers = () => (stored = captured.isCurrent() ? stored : undefined)
      return { providers, cloudConnections: () => providers() && listProviderConnectionGroups(stored ?? []) }
    },
  }
}

export type CredentialScopedStore = ReturnType<typeof createCredentialScopedStore>
