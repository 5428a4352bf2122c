/** Finds the integration for a write through a named connection. Only GitHub supports such writes. */
import { connectionBaseUrl, pathIsWithinBase } from '#common/providers/addresses/base-urls.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { IntegrationBase } from '../frame/integration-base.ts'
import type { GitHubIntegration, WriteExpectation } from './github-integration.ts'

export interface WriteRoute {
  providerId: IntegrationId
  connectionId: string
  /** The host or an address at which the person saw the item. */
  domain?: string
  /**
   * May be left out; an empty login or one with spaces around it is refused as invalid input.
   */
  expectedLogin?: string
}

export interface RouteRefusal {
  ok: false
  reason: 'unsupported' | 'invalid-input' | 'no-connection' | 'unknown'
  /**
   * Set when no integration could be obtained. The write callback has not run by then.
   */
  mutationDispatched?: false
}

export type RoutedWrite<Answer> = (integration: GitHubIntegration, expected: WriteExpectation) => Promise<Answer>

interface Connections {
  getConfigured(id: IntegrationId): readonly { id: string; domain?: string; baseUrl?: string }[]
  get(id: IntegrationId, domain?: string): Promise<IntegrationBase | undefined>
}

const publicOrigin = 'https://github.com'
const publicHosts = new Set(['github.com', 'api.github.com'])

/**
 * The checks run in order: provider, input, connection, installation address, integration. The
 * write runs after all of them have passed, and its own rejection reaches the caller, because the
 * catch covers just the lookup of the integration.
 */
export async function routeWrite<Answer>(
  connections: Connections,
  { providerId, connectionId, domain, expectedLogin }: WriteRoute,
  write: RoutedWrite<Answer>,
): Promise<Answer | RouteRefusal> {
  const isEnterprise = providerId === 'cloud-github-enterprise'
  if (!isEnterprise && providerId !== 'github') return { ok: false, reason: 'unsupported' }
  const seenAt = domain === undefined ? undefined : parseWebUrl(domain.includes('://') ? domain : `https://${domain}`)
  // An enterprise write must name an address, and not one on a public host. For the public service
  // the address is optional, but one with http is refused, since an origin includes the scheme.
  const fitsProvider = isEnterprise
    ? seenAt && !publicHosts.has(seenAt.hostname)
    : domain === undefined || seenAt?.origin === publicOrigin
  const isLogin = expectedLogin === undefined || (expectedLogin !== '' && expectedLogin === expectedLogin.trim())
  if (!connectionId.trim() || !isLogin || !fitsProvider) return { ok: false, reason: 'invalid-input' }

  const connection = connections.getConfigured(providerId).find(({ id }) => id === connectionId)
  if (!connection) return { ok: false, reason: 'no-connection' }
  const base = isEnterprise ? parseWebUrl(connectionBaseUrl(connection) ?? '') : undefined
  // A matching id is not enough for an enterprise write: the address where the item was seen must
  // also belong to that connection's installation.
  if (isEnterprise && !(base && seenAt && liesUnder(seenAt, base, domain)))
    return { ok: false, reason: 'no-connection' }

  // A rejected lookup is treated like a missing integration, so both give the same refusal.
  const integration = await connections.get(providerId, connection.domain).catch(() => undefined)
  if (!integration) return { ok: false, reason: 'unknown', mutationDispatched: false }
  return write(integration as GitHubIntegration, { expectedLogin, installationOrigin: base?.origin })
}

/** Whether an address lies below a base address. A host without a scheme matches every scheme. */
const liesUnder = (address: URL, base: URL, written = '') =>
  (written.includes('://') ? address.origin === base.origin : address.host === base.host) &&
  pathIsWithinBase(address.pathname, base.pathname)
