import { normalizeBaseUrl } from '#common/providers/addresses/base-urls.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import type { TokenResource } from '#common/providers/cloud-connection-rows.ts'
import { isSelfHostedIntegration, publicDomainOf, type IntegrationId } from '#common/providers/integration-ids.ts'
import { tokenFingerprint } from '#backend/providers/clients/core/token.ts'

/** The credential of one connection. */
export interface ProviderSession {
  /** The id of the connection. */
  id: string
  accessToken: string
  account: { id: string; label: string }
  scopes: string[]
  /** Whether the token service issued it, either the account cloud's or the one in this process. */
  cloud: boolean
  expiresAt?: Date
  domain: string
  baseUrl?: string
  /** The protocol with its colon. */
  protocol?: string
  /** The kind of token: `pat` or `oauth`. */
  type?: string
  /** Trello's application key. */
  appKey?: string
  /** The only Jira site or Azure DevOps organization for which a personal token is valid. */
  resource?: TokenResource
}

export type StoredSession = Partial<Omit<ProviderSession, 'expiresAt'>> & {
  id: string
  accessToken: string
  expiresAt?: string
}

/** Names a session. Without a connection id it is the primary one; for a self-hosted kind, that of the domain. */
export interface SessionDescriptor {
  domain?: string
  connectionId?: string
  /** True: only sessions of the token service. False: only local ones. */
  cloud?: boolean
}

/** Says that a session is about to be stored, replaced or removed. */
export interface SessionPublication {
  session?: ProviderSession
  /** Whether a session of the token service is meant, when there is none in the publication. */
  cloud?: boolean
  previousSessionId?: string
  connectionId?: string
  retireAll?: boolean
  replacePrimary?: boolean
}

/** Answered when the session for a read can't be opened. */
export class ReadSessionFailure {
  readonly error: Error

  constructor(error: Error) {
    this.error = error
  }
}

export interface CloudConnection {
  id: string
  provider: string
  domain: string
  primary?: boolean
  accountName?: string
  resource?: TokenResource
}

export interface CloudProviderToken {
  accessToken: string
  /** The token's scopes, separated by commas. */
  scopes?: string
  type?: string
  /** The lifetime in seconds; 0 for a token without a stated end. */
  expiresIn: number
  appKey?: string
}

const defaultLifetimeSeconds = 365 * 24 * 3600

/** A text that differs exactly when requests would go to another place, or come from somebody else. */
export const sessionIdentity = (
  session: Pick<StoredSession, 'id' | 'accessToken' | 'cloud' | 'baseUrl' | 'appKey'> | null | undefined,
) =>
  session
    ? tokenFingerprint(
        JSON.stringify([session.id, session.accessToken, !!session.cloud, session.baseUrl, session.appKey]),
      )
    : undefined

export const isExpired = (session: ProviderSession | null | undefined): boolean =>
  session?.expiresAt !== undefined && session.expiresAt.getTime() <= Date.now()

export const baseUrlOf = ({
  baseUrl,
  domain,
  protocol = 'https:',
}: Pick<StoredSession, 'baseUrl' | 'domain' | 'protocol'>) =>
  normalizeBaseUrl(baseUrl) ?? normalizeBaseUrl(!domain || domain.includes('://') ? domain : `${protocol}//${domain}`)

/** Whether two domains belong together. Only self-hosted kinds have different ones. */
export const domainsMatch = (id: IntegrationId, a: string | undefined, b: string | undefined): boolean =>
  !isSelfHostedIntegration(id) || normalizeDomain(a) === normalizeDomain(b)

export function sessionFromStored(
  stored: StoredSession,
  descriptor: SessionDescriptor,
  cloud: boolean,
): ProviderSession {
  return {
    ...stored,
    account: { id: stored.account?.id ?? '', label: stored.account?.label ?? '' },
    scopes: stored.scopes ?? [],
    cloud: stored.cloud ?? cloud,
    expiresAt: stored.expiresAt ? new Date(stored.expiresAt) : undefined,
    domain: stored.domain ?? descriptor.domain ?? '',
    baseUrl: stored.baseUrl && baseUrlOf(stored),
  }
}

export function sessionFromCloudToken(
  id: IntegrationId,
  connection: CloudConnection,
  token: CloudProviderToken,
): ProviderSession {
  // A public service's token goes to that service alone, whatever address its row names.
  const baseUrl = isSelfHostedIntegration(id) ? normalizeBaseUrl(connection.domain) : undefined
  return {
    id: connection.id,
    accessToken: token.accessToken,
    account: { id: '', label: connection.accountName ?? '' },
    scopes: token.scopes ? token.scopes.split(',') : [],
    cloud: true,
    type: token.type,
    expiresAt: new Date(Date.now() + (token.expiresIn || defaultLifetimeSeconds) * 1000),
    domain: normalizeDomain(baseUrl) ?? publicDomainOf(id),
    ...(baseUrl && { baseUrl, protocol: new URL(baseUrl).protocol }),
    ...(token.appKey && { appKey: token.appKey }),
    ...(connection.resource && { resource: connection.resource }),
  }
}
