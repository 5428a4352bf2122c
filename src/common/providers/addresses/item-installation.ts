/*
 * Works out which self-hosted installation an item belongs to, as a key. The stated base URL is
 * tried first, then what the item's address reveals by itself, then the known connections, and
 * last a fallback to the base or origin of the address.
 */
import { isHostBearingProvider, isSelfHostedProvider } from '../provider-ids.ts'
import { installationKey, installationOf, type ConnectionAddress } from './base-urls.ts'
import { parseWebUrl } from './hosts.ts'
import { parseInstallationItemUrl } from './item-urls.ts'
import { matchRemoteUrlToConnections } from './match-remote.ts'

/** What an item tells of where it lies. */
export interface ItemLocation {
  baseUrl?: string
  url?: string
}

/** The installation key of a self-hosted provider's item. Nothing when it can't be told. */
export function installationBaseUrlForItem(
  providerId: string,
  { baseUrl, url }: ItemLocation,
  connections: readonly ConnectionAddress[],
): string | undefined {
  if (!isSelfHostedProvider(providerId)) return undefined
  const keyOf = (address: string | undefined) => installationKey(providerId, address)
  if (keyOf(baseUrl) || !url) return keyOf(baseUrl)

  const [web, item] = [parseWebUrl(url), parseInstallationItemUrl(url, providerId)]
  if (providerId === 'bitbucketServer' && item) return keyOf(item.baseUrl)
  if (providerId === 'jiraServer' && web?.pathname.includes('/browse/')) {
    return keyOf(web.origin + web.pathname.slice(0, web.pathname.lastIndexOf('/browse/')))
  }
  // The set merges connections that share an installation. If several different ones remain, the
  // answer is ambiguous and nothing is returned.
  const [first, ...others] = new Set(
    matchRemoteUrlToConnections(connections, url, providerId).map((found) => installationOf(providerId, found)),
  )
  if (first) return others.length === 0 ? first : undefined
  return keyOf(item?.baseUrl ?? (isHostBearingProvider(providerId) ? web?.origin : undefined))
}
