/*
 * Keeps up to 1000 issues and pull requests in memory, loads them from the store on first use and
 * writes changes back after a short delay. The map's order is the order of recording, on which
 * both the search for the newest entry and the eviction of the oldest rely.
 */
import type { ProviderIssue, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { CredentialScopedStore } from '../records/credential-store.ts'
import {
  parseItemSnapshot,
  writeItemSnapshot,
  type StoredEntry,
  type StoredItems,
} from '../records/stored-snapshots.ts'

export type Item = ProviderIssue | ProviderPullRequestRow

const storedKey = 'items'
const mostItems = 1000
const saveDelayMs = 2000

/** Keeps the last answer for each issue and pull request, over restarts. */
export function createItemStore(store: CredentialScopedStore, onEvict: (key: string) => void) {
  let loaded: Map<string, StoredEntry<Item>> | undefined
  let pendingSave: { timer: NodeJS.Timeout; save: () => void } | undefined

  function entries() {
    const stored = loaded ? undefined : parseItemSnapshot(store.read(storedKey), Date.now())
    return (loaded ??= new Map(
      [...(stored?.issues ?? []), ...(stored?.pullRequests ?? [])].map((entry) => [entry.key, entry]),
    ))
  }

  function flush(): void {
    clearTimeout(pendingSave?.timer)
    pendingSave?.save()
    pendingSave = undefined
  }

  // The store is captured and the map taken at the time of the change, so a later unload doesn't
  // alter what this save writes. The first timer stays: changes at 0 and 1500 ms are written
  // together at 2000 ms.
  function saveSoon(): void {
    const [captured, all] = [store.capture(), entries()]
    const withPrefix = (prefix: string) => [...all.values()].filter(({ key }) => key.startsWith(prefix))
    const save = () =>
      captured.write(
        storedKey,
        writeItemSnapshot({ issues: withPrefix('issue:'), pullRequests: withPrefix('pr:') } as StoredItems, Date.now()),
      )
    pendingSave = { timer: pendingSave?.timer ?? setTimeout(flush, saveDelayMs).unref(), save }
  }

  return {
    flush,
    get: (key: string) => entries().get(key),
    findNewest: (test: (entry: StoredEntry<Item>) => boolean) => [...entries().values()].findLast(test),
    record(key: string, value: Item | null): void {
      const all = entries()
      // Setting an existing key would leave it at its old place, so it is deleted first and moves
      // to the end.
      all.delete(key)
      all.set(key, { key, recordedAt: Date.now(), value })
      // At 1001 entries one key is taken, the one recorded longest ago.
      for (const oldest of all
        .keys()
        .take(Math.max(all.size - mostItems, 0))
        .toArray()) {
        all.delete(oldest)
        onEvict(oldest)
      }
      saveSoon()
    },
    forget(test: (entry: StoredEntry<Item>) => boolean): void {
      const gone = [...entries().values()].filter(test)
      for (const { key } of gone) entries().delete(key)
      if (gone.length > 0) saveSoon()
    },
    /** Forgets the loaded items, because another account has signed in. */
    unload: (): void => (loaded = undefined),
  }
}
