import { hashKey, type QueryClient, type QueryKey } from '@tanstack/react-query'

interface Listed {
  id: string
}

interface Watcher<Item> {
  known: Set<string>
  match: (item: Item) => boolean
  onAppear: (item: Item) => void
}

export interface ListAppearanceWatcher<Item> {
  /**
   * Calls `onAppear` for each new item that matches. While the page hasn't read the list, nobody can tell what is new,
   * so only an item with a known launch key is reported then.
   */
  watch(match: Watcher<Item>['match'], onAppear: Watcher<Item>['onAppear'], options?: WatchOptions): () => void
  dispose(): void
}

interface WatchOptions {
  byLaunchKey?: boolean
}

/** How long an item is waited for. Cloning a large repository may take minutes. */
const expiryMs = 15 * 60_000

export function createListAppearanceWatcher<Item extends Listed>(
  queryClient: QueryClient,
  queryKey: QueryKey,
): ListAppearanceWatcher<Item> {
  const hash = hashKey(queryKey)
  const removers = new Map<Watcher<Item>, () => void>()
  let unsubscribe: (() => void) | undefined

  function report({ known, match, onAppear }: Watcher<Item>, list: readonly Item[]): void {
    for (const item of list) {
      if (known.has(item.id)) continue
      try {
        if (!match(item)) continue
        known.add(item.id)
        onAppear(item)
      } catch (err) {
        // Thrown later, so that the cache goes on telling its other listeners.
        queueMicrotask(() => {
          throw err
        })
      }
    }
  }
  const subscribe = () =>
    queryClient.getQueryCache().subscribe(({ type, query }) => {
      if (type !== 'updated' || query.queryHash !== hash) return
      const list = query.state.data as readonly Item[] | undefined
      for (const watcher of removers.keys()) report(watcher, list ?? [])
    })

  return {
    watch(match, onAppear, { byLaunchKey = false } = {}) {
      const list = queryClient.getQueryData<readonly Item[]>(queryKey)
      if (!list && !byLaunchKey) return () => {}
      const watcher = { known: new Set(list?.map(({ id }) => id)), match, onAppear }
      const timer = setTimeout(() => remove(), expiryMs)
      const remove = () => {
        clearTimeout(timer)
        removers.delete(watcher)
        if (removers.size > 0) return
        unsubscribe?.()
        unsubscribe = undefined
      }
      removers.set(watcher, remove)
      unsubscribe ??= subscribe()
      return remove
    },
    dispose: () => removers.forEach((remove) => remove()),
  }
}
