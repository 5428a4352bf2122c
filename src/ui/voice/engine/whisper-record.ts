/*
 * Reads, writes and clears the one record of the installed Whisper model, held by the desktop
 * bridge if it offers that and by IndexedDB otherwise. The choice is made anew on each call for a
 * store, and both kinds pass what they read through the same check. In the browser, each operation
 * opens its own connection, runs one transaction and closes again.
 */
import { isVoiceModelRecord, type VoiceModelRecord } from '#common/records/speech-model.ts'
import { speechModelById } from '#contract/voice-models/whisper.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** Stores which Whisper model is installed. */
export interface WhisperRecordStore {
  get(): Promise<VoiceModelRecord | null>
  set(record: VoiceModelRecord): Promise<unknown>
  clear(): Promise<unknown>
}

const readRecord = (value: unknown) => (isVoiceModelRecord(value, speechModelById) ? value : null)

const place = { database: 'orvane-voice', store: 'models', key: 'whisper' } as const

/** Keeps the record in this browser's own database. When that can't be read, no model counts as installed. */
export function createPageRecordStore(): WhisperRecordStore {
  // Thrown at creation, before there is a promise to reject; `readOnce` in whisper-model.ts is
  // async and so turns it into a rejection.
  if (!globalThis.indexedDB) throw new Error('IndexedDB is unavailable; voice model cache cannot persist')

  async function open(): Promise<IDBDatabase> {
    const request = indexedDB.open(place.database, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(place.store)
    return new Promise((resolve, reject) => {
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => reject(request.error ?? new Error('The database did not open'))
    })
  }
  async function run(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest): Promise<unknown> {
    const database = await open()
    try {
      const transaction = database.transaction(place.store, mode)
      const request = ask(transaction.objectStore(place.store))
      return await new Promise((resolve, reject) => {
        // Waits for the commit, because a write whose request succeeded is still lost if the
        // transaction aborts afterwards.
        transaction.oncomplete = () => resolve(request.result)
        transaction.onabort = () => reject(transaction.error ?? new Error('The database took no change'))
      })
    } finally {
      database.close()
    }
  }
  return {
    get: () => run('readonly', (store) => store.get(place.key)).then(readRecord, () => null),
    set: (record) => run('readwrite', (store) => store.put(record, place.key)),
    clear: () => run('readwrite', (store) => store.delete(place.key)),
  }
}

/** The store for this page: the desktop's, which all of its windows share, or else the browser's. */
export function getWhisperRecordStore(): WhisperRecordStore {
  const runtime = getHostBridge()?.voiceRuntime
  if (!runtime?.getActiveModel) return createPageRecordStore()
  return {
    // A failed call rejects here instead of reading as null, which is what makes whisper-model.ts
    // report `unreadable` and try again.
    get: async () => readRecord(await runtime.getActiveModel?.()),
    set: async (record) => runtime.setActiveModel?.(record),
    clear: async () => runtime.clearActiveModel?.(),
  }
}
