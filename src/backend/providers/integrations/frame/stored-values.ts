import { parseJson } from '#common/json/read.ts'
import type { ProviderConnectionStore } from '#backend/storage/tables/provider-connections.ts'
import type { IntegrationStorage } from './context.ts'

export interface Sealer {
  encrypt(text: string): Buffer
  decrypt(sealed: Buffer): string
}

export function readSealed(db: ProviderConnectionStore, secrets: Sealer, key: string): string | undefined {
  const sealed = db.getProviderSecret(key)
  return sealed && secrets.decrypt(Buffer.from(sealed))
}

export function createIntegrationStorage(db: ProviderConnectionStore, secrets: Sealer): IntegrationStorage {
  const get = <Value>(key: string) => parseJson(db.getProviderValue(key) ?? '') as Value | undefined
  const store = async (key: string, value: unknown) => db.setProviderValue(key, JSON.stringify(value))
  return {
    get,
    store,
    deleteWithPrefix: async (prefix) => db.deleteProviderValuesByPrefix(prefix),
    getWorkspace: (key) => get(`workspace:${key}`),
    storeWorkspace: (key, value) => store(`workspace:${key}`, value),
    deleteWorkspace: async (key) => db.deleteProviderValue(`workspace:${key}`),
    getSecret: async (key) => readSealed(db, secrets, key),
    storeSecret: async (key, text) => db.setProviderSecret(key, secrets.encrypt(text)),
    deleteSecret: async (key) => db.deleteProviderSecret(key),
  }
}
