import type { ProviderId } from './provider-ids.ts'

/** What checking a token against its provider showed. Only a `verified` token is known to work. */
export type TokenVerification = 'verified' | 'rejected' | 'unreachable' | 'unexpected-response'

/** Why a registration has not reached the account cloud. */
export const registrationReasons = [
  'cloud-conflict',
  'unreachable',
  'cleanup-required',
  'previous-removal-pending',
  'primary-not-restored',
  'account-rejected',
  'cloud-refused',
  'domain-taken-by-oauth',
] as const
export type RegistrationReason = (typeof registrationReasons)[number]

/** A copy of a token that the account cloud may still hold, and that is to be removed. */
export interface CleanupStatus {
  domain: string
  tokenId?: string
  /** The row exists in the cloud. */
  available: boolean
  /** The row is gone from the cloud, so the note about it can be dismissed. */
  canResolveMissing: boolean
}

export interface RegistrationState {
  /** `local`: kept on this device only. `synced`: held by the account cloud. */
  sync: 'local' | 'synced' | 'pending'
  verification: TokenVerification
  reason?: RegistrationReason
  cleanup?: CleanupStatus
  previousRemoved?: true
}

export interface ProviderConnection {
  tokenId: string
  primary: boolean
  /** `pat` or `oauth`. */
  type?: string
  accountName?: string
  /** The Jira site or Azure DevOps organization that the token was given for. */
  resourceName?: string
  resourceId?: string
  domain?: string
  baseUrl?: string
  primaryForHost?: boolean
  /** The installation key, for a self-hosted provider. */
  installation?: string
  /** A `pending` connection is not usable yet. */
  status?: 'ok' | 'pending' | 'auth-failed'
  registration?: RegistrationState
}

export interface PendingRegistrationEntry {
  connectionId: string
  domain: string
  replacesConnectionId?: string
  accountName?: string
  /** Stands for no connection, only for a copy in the cloud that is to be removed. */
  cleanupOnly?: true
  registration: RegistrationState
}

/** One entry of the provider list. */
export interface ProviderSummary {
  id: ProviderId
  name: string
  connected: boolean
  connections: ProviderConnection[]
  pendingRegistrations?: PendingRegistrationEntry[]
  /** The connection that reads for the provider, where the person chose one. */
  readTokenId?: string
  /** The connection that reads for each installation of a self-hosted provider. */
  readTokenIds?: string[]
  /** The connections as which the maker's own tools act. */
  qmMcpActsAs?: { providerId: ProviderId; readTokenId: string }[]
}
