import { eraseOldBytes } from '../erase-old-bytes.ts'
import type { TableContext } from '../table-context.ts'

/**
 * Data of git hosts and trackers. They have tables of their own, because every page can read and write the settings.
 */
export interface ProviderConnectionStore {
  getProviderValue(key: string): string | undefined
  setProviderValue(key: string, value: string): void
  deleteProviderValue(key: string): void
  deleteProviderValuesByPrefix(prefix: string): void
  getProviderSecret(key: string): Uint8Array | undefined
  /** Stores a secret and erases the old one's bytes. Like the deletion, it must not run inside a transaction. */
  setProviderSecret(key: string, sealed: Uint8Array): void
  deleteProviderSecret(key: string): void
}

export function createProviderConnectionStore({ db }: TableContext): ProviderConnectionStore {
  const selectValue = db.prepare<{ value: string }>('SELECT value FROM provider_values WHERE key = ?')
  const upsertValue = db.prepare(
    'INSERT INTO provider_values (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
  )
  const deleteValue = db.prepare('DELETE FROM provider_values WHERE key = ?')
  const deleteValues = db.prepare('DELETE FROM provider_values WHERE substr(key, 1, length(?1)) = ?1')
  const selectSecret = db.prepare<{ sealed: Uint8Array }>('SELECT sealed FROM provider_secrets WHERE key = ?')
  const upsertSecret = db.prepare(
    'INSERT INTO provider_secrets (key, sealed) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET sealed = excluded.sealed',
  )
  const deleteSecret = db.prepare('DELETE FROM provider_secrets WHERE key = ?')

  return {
    getProviderValue: (key) => selectValue.get(key)?.value,
    setProviderValue: (key, value) => void upsertValue.run(key, value),
    deleteProviderValue: (key) => void deleteValue.run(key),
    deleteProviderValuesByPrefix: (prefix) => void deleteValues.run(prefix),
    getProviderSecret: (key) => selectSecret.get(key)?.sealed,
    setProviderSecret: (key, sealed) => void eraseOldBytes(db, () => upsertSecret.run(key, sealed)),
    deleteProviderSecret(key) {
      if (selectSecret.get(key)) eraseOldBytes(db, () => deleteSecret.run(key))
    },
  }
}
