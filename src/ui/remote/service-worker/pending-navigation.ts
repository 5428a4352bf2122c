/*
 * Reads the one place that a pressed notice left in IndexedDB, and removes it so that a second
 * call finds nothing. The callback requests are wrapped as promises, and the database is closed on
 * every way out.
 */
import { isRecord } from '#common/json/read.ts'
import { pendingNavigationPlace } from '#common/remote-access/service-worker.ts'

/** An older one was followed by another window, or by none. */
const pendingForMs = 30_000

/** Where the notice leads that the person has just pressed. It is given once. */
export async function takePendingNavigation(): Promise<string | undefined> {
  const { database: name, store, key } = pendingNavigationPlace
  const database = await openDatabase(name, store)
  try {
    // Reading and deleting share one writing transaction, so two pages can't both take the same
    // entry.
    const transaction = database.transaction(store, 'readwrite')
    const objects = transaction.objectStore(store)
    const entry: unknown = await answerOf(objects.get(key))
    if (entry === undefined) return undefined
    // Deleted before its age is judged, so a stale or malformed entry goes too.
    await answerOf(objects.delete(key))
    // An entry 20 seconds old passes, one of 45 doesn't. The absolute value also turns away a time
    // far ahead, as after a clock change.
    const isFresh = isRecord(entry) && typeof entry.at === 'number' && Math.abs(Date.now() - entry.at) <= pendingForMs
    return isFresh && typeof entry.url === 'string' ? entry.url : undefined
  } finally {
    database.close()
  }
}

function openDatabase(name: string, store: string): Promise<IDBDatabase> {
  const request = indexedDB.open(name, 1)
  // Runs when the database is first created; the store has no key path, so keys are given apart
  // from the entries.
  request.onupgradeneeded = () => request.result.createObjectStore(store)
  return answerOf(request)
}

const answerOf = <Answer>(request: IDBRequest<Answer>): Promise<Answer> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error('The database gave no answer'))
  })
