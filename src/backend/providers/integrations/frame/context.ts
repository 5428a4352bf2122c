import type { _GitRemote } from '#backend/git/records/remote.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { ApiClientContext, NoticeHooks } from '#backend/providers/clients/frame/context.ts'
import type { IntegrationReadCache } from './read-cache.ts'

export interface IntegrationStorage {
  get<Value = unknown>(key: string): Value | undefined
  store(key: string, value: unknown): Promise<void>
  deleteWithPrefix(prefix: string): Promise<void>
  getWorkspace<Value = unknown>(key: string): Value | undefined
  storeWorkspace(key: string, value: unknown): Promise<void>
  deleteWorkspace(key: string): Promise<void>
  /** Reads a secret. Fails while the keyring is locked. */
  getSecret(key: string): Promise<string | undefined>
  storeSecret(key: string, text: string): Promise<void>
  deleteSecret(key: string): Promise<void>
}

/** The owner of the connections: the signed-in account, or the local owner where there is no account service. */
export interface IntegrationAccount {
  getAccount(): Promise<{ id: string } | undefined>
  /** Connects providers. Answers whether the sign-in to them was started. */
  connect(request: { integrationIds?: readonly IntegrationId[]; source: string }): Promise<boolean>
  /** Sends a request to the token service. */
  qmApiFetch(path: string, init?: RequestInit): Promise<Response>
}

export interface RemoteConfig {
  type: string
  domain?: string
  regex?: string
  protocol?: string
  ignoreSSLErrors?: boolean
}

export interface IntegrationHooks {
  connection: {
    onStarted(event: { integrationIds?: readonly IntegrationId[] }, source: string): void
    onCompleted(
      event: { integrationIds?: readonly IntegrationId[]; connectedIntegrationIds?: IntegrationId[] },
      source: string,
    ): void
    onConnectedChanged(event: { integrationIds: IntegrationId[] }): void
    onStateChanged(event: { id: IntegrationId; key: string; connected: boolean; kind: 'hosting' | 'issue' }): void
  }
  /** Asks whether to disconnect. Without an answer, the connection stays. */
  onConfirmDisconnect(question: {
    integrationName: string
    offerSignOut: boolean
  }): Promise<{ signOut: boolean } | undefined>
  session: {
    onRefreshSkipped(event: { id: IntegrationId; reason: 'skip-non-cloud' | 'missing-expiry'; cloud: boolean }): void
    /** Called when a provider has accepted or refused a connection's token. */
    onCredentialChecked(event: { id: IntegrationId; connectionId: string; refused: boolean }): void
  }
  ui: NoticeHooks & { onDisconnectedAfterTooManyFailures(integrationName: string): void }
}

/** What the integration service and every integration are built with. */
export interface IntegrationContext extends ApiClientContext {
  config: { getRemoteConfigs(): readonly RemoteConfig[] }
  storage: IntegrationStorage
  account: IntegrationAccount
  hooks: IntegrationHooks
  cache: IntegrationReadCache
  repositories: { getOpenRemotes(): Promise<_GitRemote[]> }
}
