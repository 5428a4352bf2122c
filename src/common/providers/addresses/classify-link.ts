import { normalizeDomain, providerIdForHost, type ProviderWithDomains } from './hosts.ts'
import { issueIdentity, parseItemLink, providerIdForUrl } from './link-keys.ts'
import { isProviderId, isTrackerProvider, type ProviderId } from '../provider-ids.ts'

/** What an address shows by itself. */
export interface ClassifiedLink {
  provider: ProviderId | undefined
  kind: 'pr' | 'issue' | 'url'
  identifier: string | undefined
}

type AddedKind = ClassifiedLink['kind'] | 'artifact'

/** An item's address says what it is, whatever it was added as. Only an artifact may lie anywhere. */
export const chooseLinkKind = (given: AddedKind | undefined, found: ClassifiedLink): AddedKind =>
  given === 'artifact' || found.kind === 'url' ? (given ?? 'url') : found.kind

/** The provider that was named, else that of a public host, else that of a connected installation. */
export function resolveLinkProvider(
  { url, provider }: { url: string; provider?: string | null },
  providers: readonly ProviderWithDomains[] = [],
): ProviderId | undefined {
  if (isProviderId(provider)) return provider
  const host = normalizeDomain(url)
  const tracker = providers.find(
    ({ id, connections }) => id === 'jiraServer' && connections.some(({ domain }) => normalizeDomain(domain) === host),
  )
  const onTracker = tracker && issueIdentity(url, tracker.id) ? tracker.id : undefined
  return providerIdForUrl(url) ?? onTracker ?? providerIdForHost(host, providers, true)
}

export function classifyLink(
  link: { url: string; provider?: string | null },
  providers: readonly ProviderWithDomains[] = [],
): ClassifiedLink {
  const provider = resolveLinkProvider(link, providers)
  if (isTrackerProvider(provider)) {
    const identifier = issueIdentity(link.url, provider)?.split('/').at(-1)
    return { provider, kind: identifier ? 'issue' : 'url', identifier }
  }
  const item = provider && parseItemLink(link.url, provider)
  return { provider, kind: item?.kind ?? 'url', identifier: item?.identifier }
}
