import {
  hashKey,
  notifyManager,
  type QueryCache,
  type QueryClient,
  type QueryKey,
  type QueryState,
} from '@tanstack/react-query'
import { ListenerSet } from '../client/event-hub.ts'

/** Reads cached answers, and keeps in mind which queries it was asked for. It never makes a read itself. */
export interface QueryReader {
  data<Data>(key: QueryKey): Data | undefined
  failed(key: QueryKey): Error | null
  /** Whether the query's first answer is on the way. */
  loading(key: QueryKey): boolean
  readonly hashes: ReadonlySet<string>
}

/** Follows thousands of queries with one subscription. */
export interface QueryReadStore {
  /** Another object whenever a watched query has changed. */
  getSnapshot: () => object
  subscribe: (listener: () => void) => () => void
  watch: (hashes: ReadonlySet<string>) => void
  reader: () => QueryReader
}

const restMs = 1000
const stores = new WeakMap<QueryCache, QueryReadStore>()

/** The library's own hash, made several times faster for keys that hold no objects. */
const hashOf = (key: QueryKey): string =>
  key.some((part) => typeof part === 'object') ? hashKey(key) : JSON.stringify(key)

export function queryReadStore(queryClient: QueryClient): QueryReadStore {
  const cache = queryClient.getQueryCache()
  const known = stores.get(cache)
  if (known) return known

  const changes = new ListenerSet<void>((err) => reportError(err))
  let snapshot = {}
  let watched: ReadonlySet<string> = new Set()
  const tell = notifyManager.batchCalls(() => changes.call())
  // The first change is told of at once. Whoever reads thousands of queries anew isn't asked to with each further one.
  let isBehind = false
  let isResting = false
  const note = () => {
    snapshot = {}
    isBehind = false
    isResting = true
    queueMicrotask(tell)
    setTimeout(() => {
      isResting = false
      if (isBehind) note()
    }, restMs)
  }
  cache.subscribe(({ type, query }) => {
    if (!watched.has(query.queryHash)) return
    if (type !== 'updated' && type !== 'added' && type !== 'removed') return
    if (isResting) isBehind = true
    else note()
  })
  const store: QueryReadStore = {
    getSnapshot: () => snapshot,
    subscribe: changes.add,
    watch(hashes) {
      watched = hashes
    },
    reader() {
      const hashes = new Set<string>()
      let last: { key: QueryKey; state: QueryState | undefined } | undefined
      const stateOf = (key: QueryKey) => {
        if (last?.key === key) return last.state
        const hash = hashOf(key)
        hashes.add(hash)
        last = { key, state: cache.get(hash)?.state }
        return last.state
      }
      return {
        hashes,
        data: <Data>(key: QueryKey) => stateOf(key)?.data as Data | undefined,
        failed: (key) => stateOf(key)?.error ?? null,
        loading(key) {
          const state = stateOf(key)
          return state?.data === undefined && state?.fetchStatus === 'fetching'
        },
      }
    },
  }
  stores.set(cache, store)
  return store
}
