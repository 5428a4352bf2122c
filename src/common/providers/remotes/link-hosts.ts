/** Which provider and which installation a git remote lies on. */
import {
  type ConnectionAddress,
  connectionBaseUrl,
  connectionKey,
  normalizeContextPath,
  startsWithPath,
} from '../addresses/base-urls.ts'
import { cloudProviderOfHost, normalizeDomain, normalizeHost, providerIdForHost } from '../addresses/hosts.ts'
import { isGitHostProvider, isSelfHostedProvider, type ProviderId } from '../provider-ids.ts'

/** A git remote, or anything else that names a repository by an address. */
export interface LinkRemote {
  url?: string
  host?: string
  owner?: string
  repoName?: string
  /** The address of the self-hosted connection that serves the remote. */
  baseUrl?: string
}

/** What these rules read of the provider list. */
export interface ListedProvider {
  id: ProviderId
  connected: boolean
  connections: readonly (ConnectionAddress & { status?: string })[]
}

/** A remote's address may hold a user, which `parseWebUrl` would refuse. */
export function parseHttpRemote(text: string | undefined): URL | undefined {
  const url = URL.parse(text?.trim() ?? '')
  return url && /^https?:$/.test(url.protocol) ? url : undefined
}

export const hostnameOf = (host: string | undefined): string => normalizeHost(host ?? '').replace(/:\d+$/, '')

function listInstallations(providers: readonly ListedProvider[]) {
  return providers
    .filter(({ id, connected }) => connected && isSelfHostedProvider(id) && isGitHostProvider(id))
    .flatMap(({ id, connections }) =>
      connections.flatMap((connection) => {
        const baseUrl = connectionBaseUrl(connection)
        if (!baseUrl) return []
        const { host, pathname } = new URL(baseUrl)
        return { providerId: id, baseUrl, authority: host, contextPath: normalizeContextPath(id, pathname) }
      }),
    )
}

/** Gives each remote of a connected server its `host` and `baseUrl`, and drops those that no provider serves. */
export function resolveLinkHosts<Remote extends LinkRemote>(
  remotes: readonly Remote[],
  providers: readonly ListedProvider[],
): (Remote & LinkRemote)[] {
  const installations = listInstallations(providers)
  const cloudDomains = providers
    .filter(({ id, connected }) => connected && !isSelfHostedProvider(id) && isGitHostProvider(id))
    .flatMap(({ connections }) => connections.map(({ domain }) => normalizeDomain(domain)))

  function resolve(remote: Remote): Remote {
    const url = parseHttpRemote(remote.url)
    if (url) {
      const onHost = installations.filter(({ authority }) => authority === normalizeHost(url.host))
      const [fitting] = onHost
        .filter(({ providerId, contextPath }) =>
          startsWithPath(normalizeContextPath(providerId, url.pathname), contextPath),
        )
        .sort((a, b) => b.contextPath.length - a.contextPath.length)
      return onHost.length === 0 ? remote : { ...remote, host: url.host, ...(fitting && { baseUrl: fitting.baseUrl }) }
    }
    // SSH has a port of its own and no context path, so only the host's name can lead to an installation.
    const hostname = hostnameOf(remote.host)
    if (cloudDomains.includes(hostname)) return remote
    const named = installations.filter(({ authority }) => hostnameOf(authority) === hostname)
    const keys = new Set(named.map(({ providerId, baseUrl }) => connectionKey(providerId, baseUrl)))
    return named[0] && keys.size === 1 ? { ...remote, host: named[0].authority, baseUrl: named[0].baseUrl } : remote
  }

  return remotes
    .map(resolve)
    .filter((remote) => remoteServesProvider(remote, providerIdForHost(remote.host, providers)))
}

/** A self-hosted provider can have any host but a public service's. */
export function remoteServesProvider(remote: LinkRemote, providerId: ProviderId | undefined): boolean {
  const host = remote.host ?? parseHttpRemote(remote.url)?.host
  if (!host || !providerId) return false
  return cloudProviderOfHost(host) === (isSelfHostedProvider(providerId) ? undefined : providerId)
}

/** Whether an item's address lies on the remote's host, and on its installation where that is known. */
export function remoteHostMatchesUrl(remote: LinkRemote, itemUrl: string | undefined, providerId: ProviderId): boolean {
  const item = parseHttpRemote(itemUrl)
  if (!item) return false
  if (!isSelfHostedProvider(providerId)) return cloudProviderOfHost(item.host) === providerId
  const base = parseHttpRemote(remote.baseUrl)
  const web = base ?? parseHttpRemote(remote.url)
  if (!web) return hostnameOf(remote.host) === hostnameOf(item.host)
  const [path, basePath] = [item.pathname, base?.pathname ?? ''].map((each) => normalizeContextPath(providerId, each))
  return normalizeHost(web.host) === normalizeHost(item.host) && startsWithPath(path ?? '', basePath ?? '')
}
