import { useMemo } from 'react'
import { createPageValue, usePageValue, type PageValue } from '#ui/foundation/page-value.ts'

const noFolders: ReadonlySet<string> = new Set()
const stores = new Map<string, PageValue<ReadonlySet<string>>>()

/** The untracked folders whose files are shown, by the repository's path. All views of the page share them. */
export const shownFoldersOf = (storeKey: string): PageValue<ReadonlySet<string>> =>
  stores.getOrInsertComputed(storeKey, () => createPageValue(noFolders))

export interface ShownFolders {
  shown: ReadonlySet<string>
  show: (path: string) => void
  hide: (path: string) => void
}

/** `current`: the untracked folders that there are, once they are known. */
export function useShownFolders(storeKey: string, current: readonly string[] | undefined): ShownFolders {
  const store = shownFoldersOf(storeKey)
  const stored = usePageValue(store)
  return useMemo(() => {
    const known = current && new Set(current)
    const shown = known ? stored.intersection(known) : stored
    return {
      shown: shown.size === stored.size ? stored : shown,
      show: (path) => store.set(new Set(store.read()).add(path)),
      hide: (path) => store.set(new Set([...store.read()].filter((each) => each !== path))),
    }
  }, [store, stored, current])
}

/** Forgets the folders that are gone, so that a new one of the same name begins hidden. */
export function reconcileShownFolders(storeKey: string, current: readonly string[]): void {
  const store = shownFoldersOf(storeKey)
  const kept = store.read().intersection(new Set(current))
  if (kept.size !== store.read().size) store.set(kept)
}
