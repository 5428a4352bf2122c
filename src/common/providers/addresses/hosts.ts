import { isTrackerProvider, type ProviderId } from '../provider-ids.ts'

/** One spelling for a host, with or without a port. */
export const normalizeHost = (host: string): string =>
  host
    .trim()
    .toLowerCase()
    .replace(/\.(?=$|:\d+$)/, '')
    .replace(/^www\.(?=(?:github\.com|gitlab\.com|bitbucket\.org)$)/, '')

/** The provider of each public host, including those that serve SSH on the HTTPS port. */
const cloudHosts = new Map<string, ProviderId>([
  ['github.com', 'github'],
  ['ssh.github.com', 'github'],
  ['gitlab.com', 'gitlab'],
  ['altssh.gitlab.com', 'gitlab'],
  ['bitbucket.org', 'bitbucket'],
  ['altssh.bitbucket.org', 'bitbucket'],
])

const azureSshHosts = ['ssh.dev.azure.com', 'vs-ssh.visualstudio.com']

export const isAzureSshHost = (host: string): boolean => azureSshHosts.includes(normalizeHost(host))

/** The organization of a legacy host, `ORGANIZATION.visualstudio.com`. */
export const azureOrganizationOfHost = (host: string): string | undefined =>
  isAzureSshHost(host) ? undefined : /^([a-z\d-]+)\.visualstudio\.com$/.exec(normalizeHost(host))?.[1]

/** A host of the Azure DevOps service: for the web or for SSH, present or legacy. */
export const isAzureCloudHost = (host: string): boolean =>
  normalizeHost(host) === 'dev.azure.com' || isAzureSshHost(host) || azureOrganizationOfHost(host) !== undefined

/** The cloud git host that a public host belongs to. */
export const cloudProviderOfHost = (host: string): ProviderId | undefined =>
  cloudHosts.get(normalizeHost(host)) ?? (isAzureCloudHost(host) ? 'azure' : undefined)

/** The tracker that a public host belongs to. */
export function cloudTrackerOfHost(host: string): ProviderId | undefined {
  const name = normalizeHost(host).replace(/^www\./, '')
  if (name === 'linear.app') return 'linear'
  if (name === 'trello.com') return 'trello'
  if (name === 'app.asana.com') return 'asana'
  return name.endsWith('.atlassian.net') ? 'jira' : undefined
}

/** An HTTP or HTTPS address without user information. */
export function parseWebUrl(text: string): URL | undefined {
  const url = URL.parse(text.trim())
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : undefined
}

/** A connection's domain is a bare host or a whole address; one without a scheme means HTTPS. */
export const parseDomain = (domain: string): URL | undefined =>
  parseWebUrl(domain.includes('://') ? domain : `https://${domain.trim()}`)

/** The host and port of a domain, in normal form. */
export function normalizeDomain(domain: string | undefined): string | undefined {
  const url = domain ? parseDomain(domain) : undefined
  return url && normalizeHost(url.host)
}

export interface ProviderWithDomains {
  id: ProviderId
  connections: readonly { domain?: string }[]
}

/** Unless `strict`, a host without its port also finds a connection that has one. Ambiguity gives no answer. */
export function providerIdForHost(
  host: string | undefined,
  providers: readonly ProviderWithDomains[] = [],
  strict = false,
): ProviderId | undefined {
  if (!host) return undefined
  const cloud = cloudProviderOfHost(host)
  if (cloud) return cloud

  const wanted = normalizeHost(host)
  const matching = (part: 'host' | 'hostname') =>
    providers.filter(
      ({ id, connections }) =>
        !isTrackerProvider(id) &&
        connections.some(({ domain }) => domain && normalizeHost(parseDomain(domain)?.[part] ?? '') === wanted),
    )
  const exact = matching('host')
  const found = exact.length > 0 || strict ? exact : matching('hostname')
  return found.length === 1 ? found[0]!.id : undefined
}
