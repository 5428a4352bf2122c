import { z } from 'zod'
import { issueAddressScope, issueIdentity } from '#common/providers/addresses/link-keys.ts'

/** A move of an issue from an earlier address to a later one. */
interface MoveEdge {
  aliasKey: string
  alias: string
  key: string
  url: string
}

export interface IssueMoveIndex {
  /** The present address of an issue. */
  canonicalOf: (url: string) => string
  /** The present address, followed by all addresses that the issue has had. */
  expansionOf: (url: string) => string[]
}

/** A move as a page knows it. `redirectedFrom` is the key that the issue had before, on the same site. */
const redirectSchema = z.object({ providerId: z.string(), url: z.string(), redirectedFrom: z.string() })

function parseIssueRedirects(entries: readonly unknown[]): MoveEdge[] {
  return entries.flatMap((entry) => {
    const redirect = redirectSchema.safeParse(entry).data
    if (!redirect) return []
    const { providerId, url, redirectedFrom } = redirect
    const key = issueIdentity(url, providerId)
    if (!key) return []
    const ownKey = key.slice(key.lastIndexOf('/') + 1)
    const alias = url.replace(/(?<=[/=])[^/=?&#]+/g, (part) =>
      part.toLowerCase() === ownKey.toLowerCase() ? encodeURIComponent(redirectedFrom) : part,
    )
    const aliasKey = issueIdentity(alias, providerId)
    const isSameSite = issueAddressScope(providerId, alias) === issueAddressScope(providerId, url)
    return aliasKey && aliasKey !== key && isSameSite ? { aliasKey, alias, key, url } : []
  })
}

/** Creates an index of moves. What the caller has just read is preferred to what is stored. */
export function buildIssueMoveIndex(redirects: readonly unknown[], storedMoves: readonly unknown[]): IssueMoveIndex {
  const given = parseIssueRedirects(redirects)
  const known = new Set(given.flatMap(({ aliasKey, key }) => [aliasKey, key]))
  const all = [...given, ...parseIssueRedirects(storedMoves).filter(({ aliasKey }) => !known.has(aliasKey))]
  const distinct = new Map(all.map((edge) => [`${edge.aliasKey} ${edge.key}`, edge]))
  const edgesFrom = Map.groupBy(distinct.values(), ({ aliasKey }) => aliasKey)

  const canonicals = new Map<string, string>()
  const expansions = new Map<string, string[]>()
  for (const start of edgesFrom.keys()) {
    const chain: MoveEdge[] = []
    let key = start
    while (edgesFrom.get(key)?.length === 1 && !chain.some(({ aliasKey }) => aliasKey === key)) {
      chain.push(edgesFrom.get(key)![0]!)
      key = chain.at(-1)!.key
    }
    // A fork or a circle leads nowhere.
    if (edgesFrom.has(key)) continue
    const canonical = canonicals.get(key) ?? chain.at(-1)!.url
    for (const onChain of [key, ...chain.map(({ aliasKey }) => aliasKey)]) canonicals.set(onChain, canonical)
    const seen = chain.flatMap(({ url, alias }) => [url, alias])
    expansions.set(canonical, [...new Set([canonical, ...(expansions.get(canonical) ?? []), ...seen])])
  }
  return {
    canonicalOf: (url) => canonicals.get(issueIdentity(url) ?? url) ?? url,
    expansionOf: (url) => expansions.get(url) ?? [url],
  }
}
