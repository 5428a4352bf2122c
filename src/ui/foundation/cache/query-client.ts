import {
  defaultScheduler,
  hashKey,
  notifyManager,
  QueryClient,
  replaceEqualDeep,
  type Query,
  type QueryKey,
} from '@tanstack/react-query'
import { forgetLongLeftReads } from './forget-long-left.ts'
import { queryKeys } from './query-keys.ts'

/** The `gcTime` of what is sent from one place of a page and whose end is told in another, or to who comes back later. */
export const outcomeMs = 5 * 60_000

/**
 * The page's one cache of what it read. The event bridge brings reads up to date as soon as the back end says that they
 * changed; that an old read is also made anew when it is shown again, or the window gets the focus, is for changes that
 * nobody announced.
 */
export function createPageQueryClient(): QueryClient {
  const queryClient = new QueryClient({
    defaultOptions: {
      queries: {
        staleTime: 30_000,
        // The back end has answered for good, or the connection is lost: then everything is read anew once it is back.
        retry: false,
        refetchOnReconnect: false,
        // The back end is reached without the internet.
        networkMode: 'always',
      },
      mutations: {
        networkMode: 'always',
        // What was sent holds on to the screen that it was sent from. Whoever tells how it ended sets `outcomeMs`.
        gcTime: 1000,
      },
    },
  })
  // Their rows are compared by identity, and walking through thousands of them on each frame costs more than it saves.
  for (const family of ['sessionStream', 'sessionStreamAnchored', 'subagentPanels', 'transcriptFileWindows'] as const) {
    queryClient.setQueryDefaults(queryKeys[family]('').slice(0, -1), { structuralSharing: false })
  }
  queryClient.setQueryDefaults(queryKeys.agentSessions(), { structuralSharing: shareById })
  repeatOutdatedFirstReads(queryClient)
  forgetLongLeftReads(queryClient)
  showSendingAtOnce(queryClient)
  return queryClient
}

/**
 * The library joins a first read that is under way in place of beginning another, so whatever changed in that time would
 * be missing for good. Such a read is shown when it comes, and then made once more.
 */
function repeatOutdatedFirstReads(queryClient: QueryClient): void {
  const outdated = new WeakSet<Query>()
  queryClient.getQueryCache().subscribe((event) => {
    if (event.type !== 'updated') return
    const { action, query } = event
    const { data, fetchStatus } = query.state
    if (action.type === 'invalidate' && fetchStatus === 'fetching' && data === undefined) outdated.add(query)
    if (action.type !== 'success' || !outdated.delete(query)) return
    void queryClient.invalidateQueries({ predicate: (each) => each === query })
  })
}

/**
 * A control is busy before the next press reaches it. A moment later would be too late on a page that has much to do: both
 * presses wait for it, come right after one another, and would start two tasks.
 */
function showSendingAtOnce(queryClient: QueryClient): void {
  queryClient.getMutationCache().subscribe((event) => {
    if (event.type !== 'updated' || event.action.type !== 'pending') return
    // The library tells of this change as soon as it has called its subscribers.
    isChangeImmediate = true
    queueMicrotask(() => (isChangeImmediate = false))
  })
}

/**
 * A record that says the same keeps its identity wherever it stands in the list, and so does what somebody has selected from
 * there, which the library passes through here as well.
 */
export function shareById(previous: unknown, next: unknown): unknown {
  if (!Array.isArray(previous) || !Array.isArray(next)) {
    return replaceEqualDeep(previous, next) === previous ? previous : next
  }
  const known = new Map(previous.map((record: { id: string }) => [record.id, record]))
  const shared = next.map((record: { id: string }) => replaceEqualDeep(known.get(record.id), record))
  const isSame = shared.length === previous.length && shared.every((record, index) => record === previous[index])
  return isSame ? previous : shared
}

/**
 * Ends a read that is under way, so that it can't put an older answer over what the page knows by now. What was written
 * since it began stays. (The library's `revert: false` would leave the read as a failed one.)
 */
export const cancelRead = async (queryClient: QueryClient, queryKey: QueryKey): Promise<void> =>
  // The client would compare the keys of all reads with this one, on each event that brings a value.
  queryClient.getQueryCache().get(hashKey(queryKey))?.cancel({ revert: true })

/**
 * Makes one read anew, also while an older answer is on its way. A failure is shown to whoever uses the read. (The
 * library's `invalidateQueries` compares the keys of all reads twice, and a page has thousands.)
 */
export async function repeatRead(query: Query): Promise<void> {
  query.invalidate()
  if (!query.isDisabled() && !query.isStatic()) await query.fetch(undefined, { cancelRefetch: true }).catch(() => {})
}

let isChangeImmediate = false
notifyManager.setScheduler((notify) => (isChangeImmediate ? notify() : defaultScheduler(notify)))

/**
 * What a person chose has to reach the controls before the event of that choice is over: then React puts back each radio
 * button and checkbox whose value is still the old one. Other changes of the cache reach the page a moment later.
 */
export function changeCacheAtOnce(change: () => void): void {
  isChangeImmediate = true
  try {
    change()
  } finally {
    isChangeImmediate = false
  }
}
