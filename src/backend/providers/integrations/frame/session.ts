import { normalizeBaseUrl } from '#common/providers/addresses/base-urls.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import type { TokenResource } from '#common/providers/cloud-connection-rows.ts'
import { isSelfHostedIntegration, publicDomainOf, type IntegrationId } from '#common/providers/integration-ids.ts'
import { tokenFingerprint } from '#backend/providers/clients/core/token.ts'

/** The credential of one connection. */
export interface ProviderSession {
  /** The connection's. */
  id: string
  accessToken: string
  account: { id: string; label: string }
  scopes: string[]
  /** Handed out by the token service, whether that is the account cloud's or the one in this process. */
  cloud: boolean
  expiresAt?: Date
  domain: string
  baseUrl?: string
  /** With its colon. */
  protocol?: string
  /** `pat` or `oauth`. */
  type?: string
  /** Trello's application key. */
  appKey?: string
  /** The one Jira site or Azure DevOps organization that a personal token holds for. */
  resource?: TokenResource
}

export type StoredSession = Partial<Omit<ProviderSession, 'expiresAt'>> & {
  id: string
  accessToken: string
  expiresAt?: string
}

/** Which session is meant. Without a connection id it is the primary one, of the domain for a self-hosted kind. */
export interface SessionDescriptor {
  domain?: string
  connectionId?: string
  /** True: the cloud side only. False: the local side only. */
  cloud?: boolean
}

/** A session is about to be stored, replaced or removed. */
export interface SessionPublication {
  session?: ProviderSession
  /** The side, where there is no session to tell it. */
  cloud?: boolean
  previousSessionId?: string
  connectionId?: string
  retireAll?: boolean
  replacePrimary?: boolean
}

/** Answered in place of a session that can't be had. */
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
  /** Separated by commas. */
  scopes?: string
  type?: string
  /** Seconds; 0 for a token that names no end. */
  expiresIn: number
  appKey?: string
}

const defaultLifetimeSeconds = 365 * 24 * 3600

/** Differs exactly when requests would go elsewhere or as somebody else. */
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

/** Only a self-hosted kind has domains to tell apart. */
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
