import {
  queryOptions,
  replaceEqualDeep,
  type Query,
  type QueryClient,
  type QueryFunctionContext,
  type QueryKey,
} from '@tanstack/react-query'

/** Raised whenever the read's state is set from outside, or the read is removed. */
interface WriteRecord {
  generation: number
}

const recordsOf = new WeakMap<QueryClient, Map<string, WriteRecord>>()

export function queryWriteGeneration(queryClient: QueryClient, hash: string): WriteRecord {
  let records = recordsOf.get(queryClient)
  if (!records) {
    const known = new Map<string, WriteRecord>()
    recordsOf.set(queryClient, (records = known))
    queryClient.getQueryCache().subscribe((event) => {
      const { queryHash } = event.query
      const record = known.get(queryHash)
      if (!record) return
      if (event.type === 'removed' || (event.type === 'updated' && event.action.type === 'setState'))
        record.generation++
      if (event.type === 'removed') known.delete(queryHash)
    })
  }
  const record = records.get(hash) ?? { generation: 0 }
  records.set(hash, record)
  return record
}

export interface FetchSnapshot {
  queryClient: QueryClient
  hash: string
  /** What to keep: the fetched data, or what was written while it was fetched. */
  resolve(fetched: unknown): unknown
}

export function snapshotBeforeFetch(queryClient: QueryClient, queryKey: QueryKey): FetchSnapshot {
  const hash = queryClient.defaultQueryOptions({ queryKey }).queryHash
  const cache = queryClient.getQueryCache()
  const query = cache.get(hash)
  const updates = query?.state.dataUpdateCount ?? 0
  const record = queryWriteGeneration(queryClient, hash)
  const { generation } = record
  return {
    queryClient,
    hash,
    resolve(fetched) {
      const current = cache.get(hash)
      const wasReplaced =
        queryWriteGeneration(queryClient, hash) !== record || record.generation !== generation || current !== query
      if (wasReplaced) return current?.state.data
      const { data, dataUpdateCount } = current?.state ?? { data: undefined, dataUpdateCount: 0 }
      return data !== undefined && dataUpdateCount > updates ? data : fetched
    },
  }
}

/** The snapshots of answers on their way into the cache; null, which is no object, is known by its read. */
const snapshots = new WeakMap<object, FetchSnapshot>()

/** A read whose answer gives way to what was written while it was fetched: an event is newer than a slow answer. */
export function yieldingQueryOptions<Answer>(
  queryClient: QueryClient,
  queryKey: QueryKey,
  read: (context: QueryFunctionContext) => Promise<Answer>,
) {
  const cache = queryClient.getQueryCache()
  const { queryHash } = queryClient.defaultQueryOptions({ queryKey })
  return queryOptions({
    queryKey,
    async queryFn(context) {
      const snapshot = snapshotBeforeFetch(queryClient, queryKey)
      const query = cache.get(queryHash)
      const request = query?.promise
      const answer = await read(context)
      if (typeof answer !== 'object') return answer
      if (answer === null) {
        if (query && query.promise === request) snapshots.set(query, snapshot)
        return answer
      }
      // A copy is surely known to nobody else.
      const copy = (Array.isArray(answer) ? [...(answer as unknown[])] : { ...answer }) as Answer & object
      snapshots.set(copy, snapshot)
      return copy
    },
    structuralSharing(before, next) {
      const owner = next === null ? (cache.get(queryHash) as Query | undefined) : (next as object)
      const snapshot = typeof owner === 'object' ? snapshots.get(owner) : undefined
      if (!owner || snapshot?.queryClient !== queryClient || snapshot.hash !== queryHash) {
        return replaceEqualDeep(before, next)
      }
      snapshots.delete(owner)
      return replaceEqualDeep(before, snapshot.resolve(next))
    },
  })
}
