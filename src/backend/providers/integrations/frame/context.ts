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
  /** Fails while the keyring is locked. */
  getSecret(key: string): Promise<string | undefined>
  storeSecret(key: string, text: string): Promise<void>
  deleteSecret(key: string): Promise<void>
}

/** Whoever owns the connections: the signed-in account, or the local owner where there is no account service. */
export interface IntegrationAccount {
  getAccount(): Promise<{ id: string } | undefined>
  /** Answers whether a sign-in to the providers went ahead. */
  connect(request: { integrationIds?: readonly IntegrationId[]; source: string }): Promise<boolean>
  /** A request to the token service. */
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
  /** No answer cancels the disconnect. */
  onConfirmDisconnect(question: {
    integrationName: string
    offerSignOut: boolean
  }): Promise<{ signOut: boolean } | undefined>
  session: {
    onRefreshSkipped(event: { id: IntegrationId; reason: 'skip-non-cloud' | 'missing-expiry'; cloud: boolean }): void
    /** Whether a provider last refused a connection's token or took it. */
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
