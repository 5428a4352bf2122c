import type { Query, QueryCacheNotifyEvent, QueryClient } from '@tanstack/react-query'
import type { CapabilityWireRecord } from '#common/agents/capabilities.ts'
import { pageVisibility, type PageVisibility } from '#ui/foundation/cache/page-visibility.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'

/** Without a stamp, only the order in which the page gets the records counts. */
export type CapabilityRecord = Omit<CapabilityWireRecord, 'observation'> &
  Partial<Pick<CapabilityWireRecord, 'observation'>>

/**
 * Decides which of an agent's capability records stays in the cache. Reads and pushed events race, so a record counts by
 * the number that the back end gave it; that of another run of the back end can't be compared, and is left out.
 */
export interface AdapterCapabilitySync {
  /** For a query function. Answers what the cache is to hold. */
  read(adapterId: string, fetch: () => Promise<CapabilityRecord | null>, signal?: AbortSignal): Promise<Answer>
  /** Answers whether the record was written now. */
  push(adapterId: string, record: CapabilityRecord): boolean
  /** The connection was lost: another run of the back end may answer from now on. */
  reconnect(): void
}

type Answer = CapabilityRecord | null

interface AdapterState {
  /** What began to write before it changed may write no more. */
  barrier: number
  /** Records without a stamp that were asked for before it changed are out of date. */
  revision: number
  /** Of the last stamped record that was written. */
  order: number
  /** The next write to the cache is our own. */
  writing: boolean
  /** Until a read has told where the back end stands, pushed records are held. */
  needsRead: boolean
  /** The end of the reads that wait for one another. */
  tail: Promise<unknown> | undefined
  /** By lifetime: the newest record that was pushed too early. */
  pendingEvents: Map<string, CapabilityRecord>
  /** They release the reads under way. */
  readers: Set<() => void>
  recoveryPending: boolean
}

const syncs = new WeakMap<QueryClient, AdapterCapabilitySync>()

/** One for each query client, for as long as that lives. */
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
  /** The data of each read as it was last seen. */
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

  /** With `isReplaced`, the cache holds something that did not come from here: the next read tells the order anew. */
  function invalidate(state: AdapterState, { isReplaced = false, recovery = true } = {}): void {
    state.revision++
    state.recoveryPending = recovery
    if (!isReplaced) return
    state.barrier++
    state.order = 0
    state.needsRead = true
  }

  /** The record to write in place of the given one; nothing when something newer is known. */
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
    // What was owed while a read was under way, or nobody looked, is due when that ends.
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
        // Others may have written while it waited.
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

/** Whether somebody else has changed what the cache holds, or has said that it is out of date. */
function isForeignChange(event: QueryCacheNotifyEvent, hasOtherData: boolean): boolean {
  if (event.type === 'removed') return true
  if (event.type !== 'updated') return false
  const { action } = event
  if (action.type === 'setState') return hasOtherData
  return action.type === 'invalidate' || (action.type === 'success' && action.manual === true)
}

/** For the query function of an agent's capabilities: answers what the cache is to hold. */
export const fetchAdapterCapabilities = (
  queryClient: QueryClient,
  adapterId: string,
  fetch: () => Promise<CapabilityRecord | null>,
  signal?: AbortSignal,
) => createAdapterCapabilitySync(queryClient).read(adapterId, fetch, signal)

/** Answers whether the record was written now. */
export const applyPushedCapabilities = (queryClient: QueryClient, adapterId: string, record: CapabilityRecord) =>
  createAdapterCapabilitySync(queryClient).push(adapterId, record)
