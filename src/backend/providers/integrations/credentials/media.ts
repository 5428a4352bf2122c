/**
 * Fetches images in issues and comments. Their addresses come from strangers' texts, so the token is sent only where it
 * belongs.
 */
import {
  type ConnectionAddress,
  connectionBaseUrl,
  normalizeContextPath,
  pathIsWithinBase,
  rawSegments,
} from '#common/providers/addresses/base-urls.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import {
  isGitHubProvider,
  isGitLabProvider,
  isJiraProvider,
  isProjectScopedProvider,
  type ProviderId,
} from '#common/providers/provider-ids.ts'

const mediaSizeLimitBytes = 10 * 1024 * 1024
const maxRedirects = 5

const servesMediaToToken = (id: ProviderId) =>
  [isGitHubProvider, isGitLabProvider, isJiraProvider, isProjectScopedProvider].some((isKind) => isKind(id))

export interface MediaProviderMatch<Connection> {
  providerId: ProviderId
  connections: Connection[]
}

/**
 * The connections whose base address matches an address most closely. Null when none does, or when those of two
 * providers do.
 */
export function matchProviderForMediaUrl<Connection extends ConnectionAddress>(
  providers: readonly { id: ProviderId; connections: readonly Connection[] }[],
  address: string,
): MediaProviderMatch<Connection> | null {
  const url = parseWebUrl(address)
  if (!url) return null
  const covering = providers
    .filter(({ id }) => servesMediaToToken(id))
    .flatMap(({ id, connections }) =>
      connections.flatMap((connection) => {
        const base = URL.parse(connectionBaseUrl(connection) ?? '')
        if (base?.origin !== url.origin) return []
        const isWithin = pathIsWithinBase(
          normalizeContextPath(id, url.pathname),
          normalizeContextPath(id, base.pathname),
        )
        return isWithin ? [{ id, connection, depth: rawSegments(base.pathname).length }] : []
      }),
    )
  const greatestDepth = Math.max(...covering.map(({ depth }) => depth))
  const deepest = covering.filter(({ depth }) => depth === greatestDepth)
  const [first] = deepest
  if (!first || deepest.some(({ id }) => id !== first.id)) return null
  return { providerId: first.id, connections: deepest.map(({ connection }) => connection) }
}

/**
 * Judges an address. `authed`: it may get the token. `anonymous`: it may be fetched without one. Undefined: it may not
 * be fetched.
 */
export type ClassifyMediaUrl = (url: URL) => 'authed' | 'anonymous' | undefined

/** Fetches an image. `fetch` must not follow redirects itself, because every address on the way has to be judged. */
export async function fetchAuthorizedMedia(
  fetch: (address: string, headers: Record<string, string>) => Promise<Response>,
  address: string,
  headers: Record<string, string>,
  classify: ClassifyMediaUrl,
): Promise<{ response: Response } | { refused: number }> {
  let url = URL.parse(address)
  if (!url || classify(url) !== 'authed') return { refused: 403 }
  let response = await fetch(url.href, headers)
  for (let followed = 0; response.status >= 300 && response.status <= 399; followed++) {
    const location = response.headers.get('location')
    const next: URL | null = location && followed < maxRedirects ? URL.parse(location, url.href) : null
    const verdict = next && classify(next)
    await response.body?.cancel().catch(() => {})
    if (!next || !verdict) return { refused: response.status }
    url = next
    response = await fetch(url.href, verdict === 'authed' ? headers : {})
  }
  return { response }
}

/** Reads a body; null when it is empty or too large. Never reads more than the limit. */
export async function readBodyWithinLimit(response: Response): Promise<Buffer | null> {
  if (Number(response.headers.get('content-length')) > mediaSizeLimitBytes) {
    await response.body?.cancel()
    return null
  }
  const chunks: Uint8Array[] = []
  let size = 0
  // Leaving the loop cancels the body.
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    if (size > mediaSizeLimitBytes) return null
    chunks.push(chunk)
  }
  return size === 0 ? null : Buffer.concat(chunks)
}
