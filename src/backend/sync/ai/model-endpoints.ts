import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { LostKeyError } from '#common/server/lost-key-error.ts'
import { workSettings } from '#contract/settings/values.ts'
import type { MakerServices } from '#backend/foundation/maker-services.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Secrets } from '#platform/services.ts'
import type { ModelEndpoint } from './ai-proxy-model.ts'

const keyName = 'model-endpoint-key'

/** The one place that says where model calls go. It reads its settings anew each time. */
export interface ModelEndpoints {
  isConfigured: () => boolean
  /** Undefined without an endpoint. `no-credentials`: it is the maker's, and nobody is signed in. */
  resolve: () => Promise<ModelEndpoint | 'no-credentials' | undefined>
  /** For the origin of the address that is set now, and no other. It is never read back; null forgets it. */
  setKey: (key: string | null) => void
  hasKey: () => boolean
}

interface EndpointParts extends Pick<ModelEndpoint, 'fetch' | 'log' | 'onCall' | 'onError'> {
  db: AppDatabase
  secrets: Pick<Secrets, 'decrypt' | 'encrypt'>
  makerServices: MakerServices
  getAccessToken: () => string | null | undefined
  getOrgId: () => Promise<string | null>
}

export function createModelEndpoints(parts: EndpointParts): ModelEndpoints {
  const { db, secrets, makerServices, getAccessToken, getOrgId, ...shared } = parts
  const setting = (name: 'agents.model-endpoint' | 'agents.model-id') =>
    textOf(db.getSettingParsed(workSettings[name].key))?.trim() ?? ''
  // The account's token goes only to an address that no page and no agent can change.
  const makersBase = makerServices.account && makerServices.aiProxy

  function ownAddress(): URL | undefined {
    const url = URL.parse(setting('agents.model-endpoint'))
    return url && /^https?:$/.test(url.protocol) ? url : undefined
  }

  function openKey(): string | undefined {
    const sealed = db.getProviderSecret(keyName)
    try {
      return sealed && secrets.decrypt(Buffer.from(sealed))
    } catch (err) {
      // The person enters it again.
      if (err instanceof LostKeyError) return undefined
      throw err
    }
  }
  function readKey(): string | undefined {
    const stored = recordOf(parseJson(openKey() ?? ''))
    return stored && stored.origin === ownAddress()?.origin ? textOf(stored.key) : undefined
  }

  const hasOwn = () => ownAddress() !== undefined && setting('agents.model-id') !== ''

  return {
    isConfigured: () => hasOwn() || makersBase !== '',
    async resolve() {
      const model = setting('agents.model-id')
      if (hasOwn()) {
        const apiBase = ownAddress()!.href.replace(/\/+$/, '')
        return { ...shared, apiBase, model, userToken: readKey(), orgId: undefined }
      }
      if (!makersBase) return undefined
      const userToken = getAccessToken()
      const orgId = userToken && (await getOrgId())
      if (userToken && orgId) return { ...shared, apiBase: makersBase, model, userToken, orgId }
      const missing = [!userToken && 'token', !orgId && 'orgId'].filter(Boolean).join(', ')
      shared.log.info('no credentials for the model', { missing })
      return 'no-credentials'
    },
    setKey(key) {
      if (!key?.trim()) return db.deleteProviderSecret(keyName)
      const origin = ownAddress()?.origin
      if (!origin) throw invalidRequest('Set the address of the model endpoint first: the key is sent only there.')
      db.setProviderSecret(keyName, secrets.encrypt(JSON.stringify({ origin, key: key.trim() })))
    },
    hasKey() {
      try {
        return readKey() !== undefined
      } catch {
        // A locked keyring guards it, as the next call of the model will tell.
        return true
      }
    },
  }
}
