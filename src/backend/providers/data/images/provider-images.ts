/*
 * Loads item images and avatars with the token of a provider connection and answers them as base64
 * with a type read from their bytes. For an item image, the item's address gives a target, the
 * target's provider gives a token, and both give a place: the address to fetch and the base within
 * which the token may travel. An avatar skips the place and is fetched from its own address. Both
 * paths run through one wrapper, which answers null for a refusal and throws a coded error for any
 * other failure.
 */
import { lookup } from 'node:dns/promises'
import { BlockList, isIPv6 } from 'node:net'
import { recordOf } from '#common/json/read.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { ProviderImage } from '#common/providers/item-texts.ts'
import { isProviderId, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { isPrivateNetworkAddress } from '#backend/foundation/utilities/private-network.ts'
import {
  fetchAuthorizedMedia,
  matchProviderForMediaUrl,
  readBodyWithinLimit,
} from '#backend/providers/integrations/credentials/media.ts'
import { createApiRequest, liesWithin, UpstreamStatusError } from '../comments/api-requests.ts'
import type { ItemReadNeighbours } from '../comments/issue-comments.ts'
import { imageSourceTargetFor, type GitHubTarget, type ImageSourceTarget } from '../comments/item-targets.ts'
import type { ItemToken } from '../comments/item-tokens.ts'
import {
  azureImagePlace,
  gitHubImagePlace,
  gitLabImagePlace,
  jiraImagePlace,
  signedGitHubImage,
  type ImagePlace,
} from './image-places.ts'
import { sniffImageType } from './sniff-image-type.ts'

/**
 * Ranges that are checked in addition to `isPrivateNetworkAddress`.
 */
const nearby = new BlockList()
nearby.addSubnet('0.0.0.0', 8)
nearby.addSubnet('127.0.0.0', 8)
nearby.addSubnet('100.64.0.0', 10)
// With 127 fixed bits only the last one is free, so this covers `::` and `::1`.
nearby.addSubnet('::', 127, 'ipv6')

/**
 * Whether a host lies in a private network. When its name can't be looked up here, the request is left to the proxy,
 * and fails without one.
 */
async function isPrivateHost({ hostname }: URL): Promise<boolean> {
  // `URL.hostname` keeps the brackets of an IPv6 address, which `lookup` doesn't understand. All
  // addresses are requested because a single private one is enough to refuse the host.
  const found = await lookup(hostname.replace(/^\[|\]$/g, ''), { all: true }).catch(() => [])
  return found.some(
    ({ address }) => isPrivateNetworkAddress(address) || nearby.check(address, isIPv6(address) ? 'ipv6' : 'ipv4'),
  )
}

const avatarPath = /avatar|identityImage|\/uploads\/-\/system\//i

/**
 * Reads images that a page can't load itself because they need the token. Null for an address that is refused, or that
 * is no image.
 */
export function createProviderImages(
  neighbours: ItemReadNeighbours & { listProviders: () => Promise<ProviderSummary[]> },
) {
  const { logger, fetch, resolveToken, jiraApiBase, listProviders } = neighbours

  /**
   * Downloads an image. Hosts answer files with a redirect to their storage, which is followed without the token, and
   * only over TLS.
   */
  async function download({ address, base }: ImagePlace, token?: ItemToken): Promise<ProviderImage | null> {
    // The base's own origin skips the private network check, since a self-hosted installation may
    // well lie in such a network.
    const ownOrigin = new URL(base).origin
    async function send(next: string, headers: Record<string, string>) {
      const url = new URL(next)
      if (url.origin !== ownOrigin && (await isPrivateHost(url))) throw new UpstreamStatusError(403)
      // Redirects are not followed by `fetch` itself, because it would go on to hosts that the
      // check above hasn't seen.
      return fetch(next, { headers, redirect: 'manual' })
    }
    const credential: Record<string, string> = token ? { Authorization: token.authorization } : {}
    const outcome = await fetchAuthorizedMedia(send, address, credential, (url) => {
      // The token goes only to addresses within the base. The rest of the same origin is read
      // without it, and another origin must use HTTPS.
      if (liesWithin(url, base)) return 'authed'
      return parseWebUrl(url.href) && (url.protocol === 'https:' || url.origin === ownOrigin) ? 'anonymous' : undefined
    })
    if ('refused' in outcome) return null
    if (!outcome.response.ok) {
      // An unread body would keep its connection occupied.
      await outcome.response.body?.cancel()
      throw new UpstreamStatusError(outcome.response.status)
    }
    const bytes = await readBodyWithinLimit(outcome.response)
    // The bytes decide the type, so a login page answered with status 200 yields null instead of a
    // broken image.
    const mimeType = bytes && sniffImageType(bytes)
    return bytes && mimeType ? { mimeType, data: bytes.toString('base64') } : null
  }

  async function findPlace(providerId: ProviderId, target: ImageSourceTarget, token: ItemToken, src: string) {
    if (target.kind === 'github') return gitHubImagePlace(target, src)
    if (target.kind === 'gitlab') return gitLabImagePlace(target.url, target.projectPath, token.domain, src)
    if (target.kind === 'azure') {
      const { origin, hostname, pathname } = target.url
      const organization = hostname === 'dev.azure.com' ? `${origin}/${pathname.split('/')[1]}` : origin
      return azureImagePlace(token.domain ?? (target.pullRequest ? target.base : organization), src)
    }
    // The connection's own base address takes precedence over the one derived from the item's
    // address.
    const site = { url: target.url, base: token.domain ?? target.base }
    const base = await jiraApiBase(site, providerId === 'jira' ? 'jira' : 'jiraServer', token)
    return base ? jiraImagePlace(target, base, createApiRequest(fetch, base, token), src) : undefined
  }

  async function downloadSigned(target: GitHubTarget, token: ItemToken, src: string, commentId: unknown) {
    // This media type makes GitHub include `body_html`, where the signed address is searched.
    const request = createApiRequest(fetch, 'https://api.github.com', token, {
      Accept: 'application/vnd.github.html+json',
    })
    const address = await signedGitHubImage(target, src, commentId, request)
    // No token is passed, because the signature in the address already grants access.
    return address ? download({ address, base: new URL(address).origin }) : null
  }

  /** Reads an image and remembers the answer. A failure is thrown, because pages would remember "no image". */
  async function readImage(
    providerId: ProviderId,
    url: URL,
    read: (token: ItemToken) => Promise<ProviderImage | null>,
  ) {
    try {
      const token = await resolveToken(providerId, url)
      return token ? await read(token) : null
    } catch (err) {
      // A refusal is a lasting answer and becomes null. Everything else is logged with the host
      // alone, not the full address, and thrown.
      if (err instanceof UpstreamStatusError && err.refused) return null
      logger.warn('provider image read failed', { host: url.host, provider: providerId, err })
      throw new CodedError('image_unavailable', 'Unable to load the image from the provider.', { kind: 'unavailable' })
    }
  }

  return {
    async getProviderImage(this: void, request: unknown): Promise<ProviderImage | null> {
      const { providerId, itemUrl, src, commentId } = recordOf(request) ?? {}
      if (!isProviderId(providerId) || typeof itemUrl !== 'string' || typeof src !== 'string') return null
      const target = imageSourceTargetFor(providerId, itemUrl)
      if (!target) return null
      const image = await readImage(providerId, target.url, async (token) => {
        const place = await findPlace(providerId, target, token, src)
        return place ? download(place, token) : null
      })
      // The second attempt is made only when the first one answered null. A thrown failure ends
      // the call before this line.
      if (image || target.kind !== 'github' || providerId !== 'github') return image
      return readImage(providerId, target.url, (token) => downloadSigned(target, token, src, commentId))
    },

    async getProviderAvatar(this: void, address: string): Promise<{ dataUrl: string } | null> {
      const url = parseWebUrl(address)
      // The connections are listed only once the path looks like an avatar's. An address that
      // matches no connection is never requested.
      const match = url && avatarPath.test(url.pathname) && matchProviderForMediaUrl(await listProviders(), address)
      if (!url || !match) return null
      const image = await readImage(match.providerId, url, (token) =>
        download({ address: url.href, base: token.domain ?? url.origin }, token),
      )
      return image && { dataUrl: `data:${image.mimeType};base64,${image.data}` }
    },
  }
}
