import type { ProviderId } from './provider-ids.ts'
import type { RegistrationState } from './provider-summary.ts'

/** Connects a provider with a personal token. */
export interface RegistrationRequest {
  providerId: ProviderId
  /** The installation's address. For a public service: its own, the Jira site's or the Azure DevOps organization's. */
  domain: string
  /** The token; for Bitbucket and Jira `email:token`, for Trello `key:token`. */
  pat: string
  /** The account that the page was showing; `local` without an account service. */
  expectedAccountId: string
  reconnectTokenId?: string
  /** The connection that the person expects to overwrite. */
  expectedExistingTokenId?: string | null
  storage?: 'cloud' | 'local'
}

/** Moves a connection between the account cloud and this device. */
export interface MoveRequest {
  providerId: ProviderId
  expectedAccountId: string
  tokenId: string
  storage: 'cloud' | 'local'
}

export interface RegistrationRefusal {
  ok: false
  reason:
    | 'invalid-provider'
    | 'invalid-url'
    | 'missing-pat'
    | 'invalid-pat'
    /** The provider refused the token. */
    | 'token-rejected'
    | 'unreachable'
    /** Something answered at the address, but not such a provider. */
    | 'unexpected-response'
    | 'account-changed'
    | 'not-signed-in'
    | 'account-unavailable'
    | 'storage-unavailable'
    | 'not-offered'
    | 'not-found'
    | 'cloud-conflict'
    | 'cloud-copy-replaced'
    | 'cloud-removal-unconfirmed'
  /** Set when the connections have changed all the same. */
  allVisibleDropToken?: unknown
}

export type RegistrationResult =
  | { ok: true; connectionId: string; status: RegistrationState['sync']; allVisibleDropToken?: unknown }
  | RegistrationRefusal
