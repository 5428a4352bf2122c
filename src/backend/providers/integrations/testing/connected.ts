import { createRecordingLogger } from '#backend/foundation/logging/scoped-logger.ts'
import { builtInRemoteProviders, matchRemoteProvider } from '#backend/git/providers/remotes/provider-matchers.ts'
import { parseRemotes } from '#backend/git/providers/remotes/remotes.ts'
import type { CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import {
  isSelfHostedIntegration,
  providerIdOf,
  publicDomainOf,
  type IntegrationId,
} from '#common/providers/integration-ids.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import type { StandIn } from '#test/kit/hosts/stand-in.ts'
import { createLoggedNotices } from '#backend/providers/clients/frame/context.ts'
import { checkToken, toCloudToken } from '../connections/token-check.ts'
import type { IntegrationStorage } from '../frame/context.ts'
import { IntegrationService } from '../frame/integration-service.ts'
import { createIntegrationReadCache } from '../frame/read-cache.ts'
import type { CloudProviderToken } from '../frame/session.ts'

/** The real integration service before stand-ins, with its storage and its tokens in memory. */
export async function startConnected(standIns: StandIn[], options?: { timeoutMs?: number; openRemotes?: string[] }) {
  const hosts = await startHosts(standIns, options)
  const rows: CloudConnectionRow[] = []
  const tokens = new Map<string, CloudProviderToken>()
  const ignore = () => {}
  const service = new IntegrationService({
    http: hosts.http,
    config: { getRemoteConfigs: () => [] },
    storage: createMemoryStorage(),
    cache: createIntegrationReadCache(),
    repositories: { getOpenRemotes: async () => (options?.openRemotes ?? []).flatMap(toRemote) },
    account: {
      getAccount: async () => ({ id: 'local' }),
      connect: async () => false,
      async qmApiFetch(path) {
        const tokenId = /\/tokens\/([^/]+)/.exec(path)?.[1]
        const groups = [...Map.groupBy(rows, ({ provider }) => provider).values()]
        return Response.json({
          data: tokenId ? tokens.get(tokenId) : groups.map(([row, ...secondaries]) => ({ ...row, secondaries })),
        })
      },
    },
    hooks: {
      connection: { onStarted: ignore, onCompleted: ignore, onConnectedChanged: ignore, onStateChanged: ignore },
      onConfirmDisconnect: async () => undefined,
      session: { onRefreshSkipped: ignore, onCredentialChecked: ignore },
      ui: { ...createLoggedNotices(createRecordingLogger().logger), onDisconnectedAfterTooManyFailures: ignore },
    },
  })

  return {
    hosts,
    service,
    /** Checks a personal token as a person's would be, and answers the id of its connection. */
    async connect(id: IntegrationId, pat: string, domain = `https://${publicDomainOf(id)}`): Promise<string> {
      const entered = { providerId: providerIdOf(id), domain, pat } as Parameters<typeof checkToken>[1]
      const { verification, accountName, resource, scopes } = await checkToken(service, entered)
      if (verification !== 'verified') throw new Error(`The token for ${id} was not taken: ${verification}`)
      const tokenId = `connection-${rows.length + 1}`
      rows.push({
        tokenId,
        provider: entered.providerId,
        domain: isSelfHostedIntegration(id) ? domain : '',
        accountName,
        resource,
      })
      tokens.set(tokenId, toCloudToken({ ...entered, scopes }))
      await service.syncCloudIntegrations(false)
      return tokenId
    },
    async [Symbol.asyncDispose]() {
      service.dispose()
      await hosts[Symbol.asyncDispose]()
    },
  }
}

const toRemote = (url: string) =>
  parseRemotes(`origin\t${url} (fetch)\n`, '/repo', matchRemoteProvider.bind(null, builtInRemoteProviders), 'origin')

function createMemoryStorage(): IntegrationStorage {
  const values = new Map<string, unknown>()
  const get = <Value>(key: string) => structuredClone(values.get(key)) as Value | undefined
  const store = async (key: string, value: unknown) => void values.set(key, structuredClone(value))
  const remove = async (key: string) => void values.delete(key)
  return {
    get,
    store,
    async deleteWithPrefix(prefix) {
      for (const key of values.keys()) if (key.startsWith(prefix)) values.delete(key)
    },
    getWorkspace: get,
    storeWorkspace: store,
    deleteWorkspace: remove,
    getSecret: async (key) => get<string>(key),
    storeSecret: store,
    deleteSecret: remove,
  }
}
