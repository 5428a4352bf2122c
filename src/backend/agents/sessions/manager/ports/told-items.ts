/*
 * Stores, per session, a map from item id to the version last told, and can take a notice back
 * item by item.
 */
import type { ToldItems, ToldItemsStore } from '#backend/agents/sessions/context/context-delivery.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Keeps what each session was told of its task's items, on the session's row. */
export function createToldItemsStore(
  db: Pick<AppDatabase, 'getSessionMetadata' | 'updateSessionMetadata'>,
): ToldItemsStore {
  const read = (id: string): ToldItems => db.getSessionMetadata(id)?.contextNotifiedItems ?? {}
  return {
    markNotified(id, items) {
      // Built from `items` alone, without merging in what was told before.
      const contextNotifiedItems = Object.fromEntries(items.map((item) => [item.id, item.version]))
      db.updateSessionMetadata(id, { contextNotifiedItems })
    },
    revertNotified(id, before, after) {
      const told = read(id)
      const reverted = { ...told }
      // With before {a: 1}, after {a: 2, b: 1} and told {a: 2, b: 3}, `a` returns to 1 and `b`
      // stays at 3.
      for (const itemId of new Set([...Object.keys(before), ...Object.keys(after)])) {
        // What was delivered since then counts.
        if (told[itemId] !== after[itemId]) continue
        if (itemId in before) reverted[itemId] = before[itemId]!
        else delete reverted[itemId]
      }
      // The copy keeps the key order of `told`, so untouched entries give equal strings and no
      // write.
      const isChanged = JSON.stringify(reverted) !== JSON.stringify(told)
      if (isChanged) db.updateSessionMetadata(id, { contextNotifiedItems: reverted })
      return isChanged
    },
  }
}
