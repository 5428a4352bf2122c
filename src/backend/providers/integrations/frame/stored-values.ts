/*
 * Puts an in-memory cache in front of the database table that holds an integration's values and
 * secrets. Plain values are cached as JSON text and parsed again on each read; secrets are cached
 * in sealed form and decrypted on each read. A write or delete first drops the cached entry and
 * then changes the database, so the next read loads the current row.
 */
import { parseJson } from '#common/json/read.ts'
import { LostKeyError } from '#common/server/lost-key-error.ts'
import type { ProviderConnectionStore } from '#backend/storage/tables/provider-connections.ts'
import type { IntegrationStorage } from './context.ts'

export interface Sealer {
  encrypt(text: string): Buffer
  decrypt(sealed: Buffer): string
}

export function readSealed(
  { getProviderSecret }: Pick<ProviderConnectionStore, 'getProviderSecret'>,
  secrets: Sealer,
  key: string,
): string | undefined {
  const sealed = getProviderSecret(key)
  // A missing secret gives undefined without a call to decrypt.
  return sealed && secrets.decrypt(Buffer.from(sealed))
}

export function createIntegrationStorage(db: ProviderConnectionStore, secrets: Sealer): IntegrationStorage {
  /** The stored values. Nobody else writes them, and each page of a long list needs some. */
  const texts = new Map<string, string>()
  // Absence is cached, too: a key that holds undefined counts as present, so the database isn't
  // asked again until that key is written or deleted.
  const sealed = new Map<string, Uint8Array | undefined>()
  const getProviderSecret = (key: string) => sealed.getOrInsertComputed(key, () => db.getProviderSecret(key))
  const readText = (key: string) => texts.getOrInsertComputed(key, () => db.getProviderValue(key) ?? '')
  const get = <Value>(key: string) => parseJson(readText(key)) as Value | undefined
  const store = async (key: string, value: unknown) => {
    // No await stands between the two steps, so no read can put the old text back.
    texts.delete(key)
    db.setProviderValue(key, JSON.stringify(value))
  }
  return {
    get,
    store,
    deleteWithPrefix: async (prefix) => {
      // Texts under other prefixes go, too, and are simply loaded again.
      texts.clear()
      db.deleteProviderValuesByPrefix(prefix)
    },
    getWorkspace: (key) => get(`workspace:${key}`),
    storeWorkspace: (key, value) => store(`workspace:${key}`, value),
    deleteWorkspace: async (key) => {
      texts.delete(`workspace:${key}`)
      db.deleteProviderValue(`workspace:${key}`)
    },
    async getSecret(key) {
      try {
        return readSealed({ getProviderSecret }, secrets, key)
      } catch (err) {
        // Its owner signs in again.
        if (err instanceof LostKeyError) return undefined
        throw err
      }
    },
    async storeSecret(key, text) {
      sealed.delete(key)
      db.setProviderSecret(key, secrets.encrypt(text))
    },
    async deleteSecret(key) {
      sealed.delete(key)
      db.deleteProviderSecret(key)
    },
  }
}
