import type { Query, QueryCacheNotifyEvent, QueryClient } from '@tanstack/react-query'
import type { CapabilityWireRecord } from '#common/agents/capabilities.ts'
import { pageVisibility, type PageVisibility } from '#ui/foundation/cache/page-visibility.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'

/**
 * A capability record. Older back ends send none of the `observation`s that number the records; then only their order
 * of arrival counts.
 */
export type CapabilityRecord = Omit<CapabilityWireRecord, 'observation'> &
  Partial<Pick<CapabilityWireRecord, 'observation'>>

/**
 * Decides which of an agent's capability records stays in the cache. Reads and pushed events race, so records are
 * compared by the number that the back end gave them. Numbers of different runs of the back end can't be compared: a
 * record of another run is dropped.
 */
export interface AdapterCapabilitySync {
  /** For a query function: reads the record, and answers what the cache is to hold. */
  read(adapterId: string, fetch: () => Promise<CapabilityRecord | null>, signal?: AbortSignal): Promise<Answer>
  /** Takes a pushed record; answers whether it was written to the cache now. */
  push(adapterId: string, record: CapabilityRecord): boolean
  /** Call it after the connection was lost: another run of the back end may answer from now on. */
  reconnect(): void
}

type Answer = CapabilityRecord | null

interface AdapterState {
  /** A write that began under another number than this is dropped. */
  barrier: number
  /** A record without an `observation` that was requested under another number than this is out of date. */
  revision: number
  /** The number of the last record that was written. */
  order: number
  /** True during this module's own write to the cache, to tell it from those of others. */
  writing: boolean
  /** Pushed records are held back until a read has told which run of the back end answers. */
  needsRead: boolean
  /** The last of the reads that wait for one another. */
  tail: Promise<unknown> | undefined
  /** The newest record that was pushed before the first read, by the back end's run (`lifetime`). */
  pendingEvents: Map<string, CapabilityRecord>
  /** Functions that end the running reads' waiting. */
  readers: Set<() => void>
  recoveryPending: boolean
}

const syncs = new WeakMap<QueryClient, AdapterCapabilitySync>()

/** The sync of a query client; the same one for each call. */
export function createAdapterCapabilitySync(
  queryClient: QueryClient,
  visibility: PageVisibility = pageVisibility,
): AdapterCapabilitySync {
  const sync = syncs.get(queryClient) ?? startSync(queryClient, visibility)
  syncs.set(queryClient, sync)
  return sync
}

function startSync(queryClient: QueryClient, visibility: PageVisibility): AdapterCapabilitySync {
  const cache = queryClient.getQueryCache()
  const adapters = new Map<string, AdapterState>()
  /** The last known data of each query, by which changes of others are noticed. */
  const queryData = new WeakMap<Query, Pick<Query['state'], 'data' | 'dataUpdateCount'>>()
  const see = (query: Query) => queryData.set(query, query.state)
  let generation = 0
  let lifetime: string | undefined
  let recoveryScheduled = false

  const optionsOf = (adapterId: string) =>
    queryClient.defaultQueryOptions({ queryKey: queryKeys.adapterCapabilities(adapterId) })

  function stateOf(adapterId: string): AdapterState {
    const { queryHash } = optionsOf(adapterId)
    return adapters.getOrInsertComputed(queryHash, () => {
      const query = cache.get(queryHash)
      if (query) see(query)
      return {
        barrier: 0,
        revision: 0,
        order: 0,
        writing: false,
        needsRead: true,
        tail: undefined,
        pendingEvents: new Map(),
        readers: new Set(),
        recoveryPending: false,
      }
    })
  }

  /**
   * Marks the cached record as out of date. `isReplaced`: something else than this module has written it, so the next
   * read has to tell the current number.
   */
  function invalidate(state: AdapterState, { isReplaced = false, recovery = true } = {}): void {
    state.revision++
    state.recoveryPending = recovery
    if (!isReplaced) return
    state.barrier++
    state.order = 0
    state.needsRead = true
  }

  /**
   * Chooses the record to write: the given one, or a newer one that was held back. Undefined when the given one is out
   * of date.
   */
  function resolve(state: AdapterState, record: Answer, isRead: boolean, revision: number): Answer | undefined {
    const { observation } = record ?? {}
    if (!observation) {
      if (state.revision !== revision) return undefined
      if (!isRead) invalidate(state, { recovery: false })
      else if (record) state.recoveryPending = false
      else invalidate(state, { recovery: state.recoveryPending })
      return record
    }
    if (isRead) lifetime ??= observation.lifetime
    if (observation.lifetime !== lifetime || observation.order < state.order) return undefined
    if (isRead) {
      state.needsRead = false
      state.recoveryPending = false
    }
    const held = state.pendingEvents.get(lifetime)
    state.pendingEvents.clear()
    const newest = held && held.observation!.order > observation.order ? held : record
    state.order = newest!.observation!.order
    return newest
  }

  function beginPublication(adapterId: string) {
    const state = stateOf(adapterId)
    const { barrier, revision } = state
    const begunIn = generation
    const options = optionsOf(adapterId)
    const query = cache.build(queryClient, options)
    const isActive = () =>
      generation === begunIn && state.barrier === barrier && cache.get(options.queryHash) === (query as Query)
    return {
      isActive,
      publish(record: Answer, isRead = true): boolean {
        const chosen = isActive() ? resolve(state, record, isRead, revision) : undefined
        if (chosen === undefined) return false
        state.writing = true
        try {
          queryClient.setQueryData(options.queryKey, chosen)
        } finally {
          state.writing = false
        }
        return true
      },
    }
  }

  function scheduleRecovery(): void {
    if (recoveryScheduled) return
    recoveryScheduled = true
    queueMicrotask(() => {
      recoveryScheduled = false
      if (!visibility.isVisible()) return
      for (const [hash, state] of adapters) {
        const query = cache.get(hash)
        if (!state.recoveryPending || !query?.isActive()) continue
        if (query.state.fetchStatus !== 'idle' || !query.options.queryFn) continue
        state.recoveryPending = false
        const { queryKey } = query
        void queryClient.refetchQueries({ queryKey, exact: true, type: 'active' }, { cancelRefetch: false })
      }
    })
  }

  function watchCache(event: QueryCacheNotifyEvent): void {
    const { query } = event
    const state = adapters.get(query.queryHash)
    if (!state) return
    const before = queryData.get(query)
    if (state.writing || event.type === 'added' || event.type === 'updated' || event.type === 'removed') see(query)
    if (state.writing) return
    const current = cache.get(query.queryHash)
    if (current && current !== query) return

    const hasOtherData =
      query.state.data !== before?.data || query.state.dataUpdateCount !== (before?.dataUpdateCount ?? 0)
    if (isForeignChange(event, hasOtherData)) {
      const isSameData =
        event.type === 'updated' && event.action.type === 'success' && query.state.data === before?.data
      invalidate(state, { isReplaced: current !== undefined && !isSameData })
    }
    // A recovery that could not run during a read, or while nobody looked, is due now.
    if (state.recoveryPending) scheduleRecovery()
  }

  cache.subscribe(watchCache)
  visibility.onVisible(scheduleRecovery)

  return {
    async read(adapterId, fetch, signal) {
      const state = stateOf(adapterId)
      const started = beginPublication(adapterId)
      const { promise: released, resolve: end } = Promise.withResolvers<void>()
      const release = () => {
        end()
        state.readers.delete(release)
        signal?.removeEventListener('abort', release)
      }
      state.readers.add(release)
      signal?.addEventListener('abort', release)
      const isCurrent = () => state.readers.has(release) && started.isActive() && !signal?.aborted
      const shown = () => queryClient.getQueryData<Answer>(queryKeys.adapterCapabilities(adapterId))
      try {
        if (lifetime === undefined) {
          const before = state.tail
          state.tail = Promise.all([before, released])
          if (before) await before
        }
        if (!isCurrent()) return shown() ?? null
        // The publication begins only here, because others may have written while this read waited.
        const publication = beginPublication(adapterId)
        state.recoveryPending = false
        const record = await fetch()
        if (isCurrent()) publication.publish(record)
        return shown() ?? record
      } finally {
        release()
      }
    },

    push(adapterId, record) {
      const { observation } = record
      const state = stateOf(adapterId)
      if (!observation || (lifetime !== undefined && !state.needsRead)) {
        return beginPublication(adapterId).publish(record, false)
      }
      const held = state.pendingEvents.get(observation.lifetime)
      if (!held || held.observation!.order < observation.order) state.pendingEvents.set(observation.lifetime, record)
      state.recoveryPending = true
      scheduleRecovery()
      return false
    },

    reconnect() {
      generation++
      lifetime = undefined
      for (const state of adapters.values()) {
        for (const release of state.readers) release()
        state.tail = undefined
        state.pendingEvents.clear()
        invalidate(state, { isReplaced: true })
      }
      scheduleRecovery()
    },
  }
}

/** Whether something else than this module has changed the cached data or marked it as stale. */
function isForeignChange(event: QueryCacheNotifyEvent, hasOtherData: boolean): boolean {
  if (event.type === 'removed') return true
  if (event.type !== 'updated') return false
  const { action } = event
  if (action.type === 'setState') return hasOtherData
  return action.type === 'invalidate' || (action.type === 'success' && action.manual === true)
}

/** The query function for an agent's capabilities. */
export const fetchAdapterCapabilities = (
  queryClient: QueryClient,
  adapterId: string,
  fetch: () => Promise<CapabilityRecord | null>,
  signal?: AbortSignal,
) => createAdapterCapabilitySync(queryClient).read(adapterId, fetch, signal)

/** Takes a pushed record; answers whether it was written to the cache now. */
export const applyPushedCapabilities = (queryClient: QueryClient, adapterId: string, record: CapabilityRecord) =>
  createAdapterCapabilitySync(queryClient).push(adapterId, record)
