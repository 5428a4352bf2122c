/*
 * Chooses the token for a host in two steps. The first settles on one provider and gathers the
 * tokens that fit the host; the second lets the catalogue decide among such candidates. Neither
 * fetches anything, so a choice is only as fresh as the lists passed in.
 */
import { connectionKey } from '#common/providers/addresses/base-urls.ts'
import { cloudProviderOfHost, normalizeDomain, normalizeHost } from '#common/providers/addresses/hosts.ts'
import { isProviderId, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderCatalogue } from '../connections/catalogue.ts'
import type { ListedProviderToken } from './token-source.ts'

interface CandidateOptions {
  providerId?: ProviderId
  accepts?: (domain: string, provider: ProviderId) => boolean
  /** Ranks tokens. The one with the highest rank is preferred. */
  rank?: (token: ListedProviderToken) => number
  requireSingleInstallation?: boolean
}

export function selectProviderCandidatesForHost(
  host: string,
  tokens: readonly ListedProviderToken[],
  supported: readonly string[],
  { providerId: wanted, accepts = () => true, rank = () => 0, requireSingleInstallation }: CandidateOptions = {},
): { providerId: ProviderId; candidates: ListedProviderToken[] } | undefined {
  const isAllowed = (provider: string) => supported.includes(provider) && (wanted ?? provider) === provider
  const usable = tokens.filter(
    ({ provider, domain }) => isProviderId(provider) && isAllowed(provider) && accepts(domain, provider),
  )
  const cloud = cloudProviderOfHost(host)
  // On a cloud host only tokens without a domain count. An allowed provider with no such token
  // still gives an answer, with empty candidates; undefined means that the provider isn't allowed.
  if (cloud) {
    const candidates = usable.filter(({ provider, domain }) => provider === cloud && !domain)
    return isAllowed(cloud) ? { providerId: cloud, candidates } : undefined
  }
  const onHost = usable
    .filter(({ domain }) => normalizeDomain(domain) === normalizeHost(host))
    .sort((a, b) => rank(b) - rank(a))
  const installations = new Set(onHost.map(({ provider, domain }) => connectionKey(provider, domain)))
  // Sorting is stable, so among equal ranks the earlier listed token decides the provider. Tokens
  // of another provider on the same host are then dropped.
  const providerId = onHost[0]?.provider
  if (!isProviderId(providerId) || (requireSingleInstallation && installations.size !== 1)) return undefined
  return { providerId, candidates: onHost.filter(({ provider }) => provider === providerId) }
}

export function pickTokenCandidate(
  providerId: ProviderId,
  candidates: readonly ListedProviderToken[],
  services: Pick<ProviderCatalogue, 'listedConnections' | 'readConnectionFor'>,
): ListedProviderToken | undefined {
  const listed = services
    .listedConnections(providerId)
    .filter(({ tokenId }) => candidates.some((each) => each.tokenId === tokenId))
  // Tokens the catalogue doesn't list still take part, but keep their primary mark only when it
  // lists none of the candidates. Otherwise they could compete with the primary connection it
  // knows.
  const others = candidates
    .filter(({ tokenId }) => !listed.some((each) => each.tokenId === tokenId))
    .map((candidate) => ({ ...candidate, primary: candidate.primary && listed.length === 0 }))
  const chosen = services.readConnectionFor(providerId, [...listed, ...others])
  return candidates.find(({ tokenId }) => tokenId === chosen?.tokenId)
}
