/*
 * Keeps answers of single reads in two bounded caches, one for pull requests and linked items and
 * one for the rest, so that the former can be cleared alone. The returned read methods only choose
 * the cache, the lifetime and the parts of the key; `read` does the work. It stores an answer or
 * failure with the time it arrived, then returns or rethrows it.
 */
import { PromiseCache, type CacheController } from '#common/collections/promise-cache.ts'

export interface ReadCacheOptions {
  /** How old a cached answer may be. True: none is used. A number: at most this many milliseconds. */
  expiryOverride?: boolean | number
  connectionId?: string
  /** Identifies the session. Without it, the integration's own is used. */
  etag?: string
  expireOnError?: boolean
}

type Owner = { readonly key: string; readonly ownSessionFingerprint: string | undefined }
type Load<Value> = [
  owner: Owner,
  factory: (entry: CacheController) => { value: Promise<Value> },
  options?: ReadCacheOptions,
]

const lifetimesMs = { item: 60_000, repository: 30 * 60_000 }
const capacity = 2000

/**
 * Caches single reads of all integrations. An entry belongs to one session, so an answer is never given to another
 * token.
 */
export function createIntegrationReadCache() {
  const [pullRequests, others] = [
    new PromiseCache<string, Loaded>({ capacity }),
    new PromiseCache<string, Loaded>({ capacity }),
  ]
  type Loaded = { at: number; outcome: PromiseSettledResult<unknown> }

  async function read<Value>(
    cache: typeof others,
    kind: keyof typeof lifetimesMs,
    parts: unknown[],
    ...load: Load<Value>
  ): Promise<Value> {
    const [
      owner,
      factory,
      { expiryOverride, connectionId, etag = owner.ownSessionFingerprint, expireOnError = true } = {},
    ] = load
    // The word in front of the parts, such as `sha` or `branch`, keeps equal values of different
    // reads apart. Objects are compared by their text, so the same properties in another order
    // make another entry.
    const key = JSON.stringify([owner.key, connectionId, etag, ...parts])
    const held = typeof expiryOverride === 'number' ? await cache.get(key) : undefined
    // With an override of 5000, an answer from 8000 ms ago is deleted and loaded again, while one
    // from 3000 ms ago is kept.
    if (expiryOverride === true || (held && Date.now() - held.at > Number(expiryOverride))) cache.delete(key)
    const loadEntry = async (entry: CacheController) => {
      const [outcome] = await Promise.allSettled([factory(entry).value])
      // A rejection is settled into an ordinary value, so the entry has to be invalidated
      // explicitly. With `expireOnError` false it stays, and later reads rethrow the same reason.
      if (outcome.status === 'rejected' && expireOnError) entry.invalidate()
      return { at: Date.now(), outcome }
    }
    const { outcome } = await cache.getOrCreate(key, loadEntry, { createTTL: lifetimesMs[kind] })
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value as Value
  }

  return {
    getRepositoryMetadata: <V>(repository: object, ...load: Load<V>) =>
      read(others, 'repository', ['metadata', repository], ...load),
    getRepositoryDefaultBranch: <V>(repository: object, ...load: Load<V>) =>
      read(others, 'repository', ['default-branch', repository], ...load),
    getPullRequestForSha: <V>(sha: string, repository: object, ...load: Load<V>) =>
      read(pullRequests, 'item', ['sha', sha, repository], ...load),
    getPullRequestForBranch: <V>(branch: string, repository: object, ...load: Load<V>) =>
      read(pullRequests, 'item', ['branch', branch, repository], ...load),
    getPullRequest: <V>(id: string, repository: object, ...load: Load<V>) =>
      read(pullRequests, 'item', ['id', id, repository], ...load),
    getIssueOrPullRequest: <V>(key: string, type: string | undefined, resource: object, ...load: Load<V>) =>
      read(pullRequests, 'item', ['linked', key, type, resource], ...load),
    getIssue: <V>(id: string, resource: object, ...load: Load<V>) =>
      read(others, 'item', ['issue', id, resource], ...load),
    getCurrentAccount: <V>(...load: Load<V>) => read(others, 'repository', ['account'], ...load),
    // Entries of `getIssueOrPullRequest` go too, even those that are issues; `getIssue` uses the
    // other cache.
    deletePullRequests: () => pullRequests.clear(),
  }
}

export type IntegrationReadCache = ReturnType<typeof createIntegrationReadCache>
