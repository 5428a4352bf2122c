import { logFailure, pageLog } from '../diagnostics/page-log.ts'
import { finishOrLeave, listLeftWrites, onWritesLeft, type LeftWrite } from './left-writes.ts'

/** Whoever keeps another kind of draft adds a store, and raises the version. */
const storeNames = [
  'texts',
  'attachments',
  'sentPrompts',
  'taskDrafts',
  'taskDraftIndexes',
  'launches',
  'newTasks',
  'unfinished',
] as const
const version = 5

export type DraftsStoreName = (typeof storeNames)[number]

/** What a person has written and not sent, in this browser's own database. */
export async function openDraftsDatabase(): Promise<IDBDatabase> {
  try {
    return await open(version)
  } catch (err) {
    // A page of a newer Orvane was here, or still is. It has only added stores.
    if (err instanceof DOMException && err.name === 'VersionError') return open()
    throw err
  }
}

function open(wantedVersion?: number): Promise<IDBDatabase> {
  const request = indexedDB.open('orvane-drafts', wantedVersion)
  request.onupgradeneeded = () => {
    const { result: database } = request
    for (const name of storeNames) {
      if (!database.objectStoreNames.contains(name)) database.createObjectStore(name)
    }
  }
  return new Promise((resolve, reject) => {
    request.onerror = () => reject(request.error ?? new Error('Failed to open orvane-drafts IndexedDB'))
    request.onsuccess = () => {
      const { result: database } = request
      database.onversionchange = () => database.close()
      resolve(database)
    }
  })
}

export interface DraftsTable<Value> {
  get(key: string): Promise<Value | undefined>
  getAll(): Promise<Value[]>
  /** Nothing takes the entry away. */
  put(key: string, value: Value | undefined): Promise<void>
  /** Puts what `next` makes of the entry, which nobody else changes meanwhile. A page that ends may leave it undone. */
  change(key: string, next: (stored: Value | undefined) => Value | undefined): Promise<void>
}

let opened: Promise<IDBDatabase> | undefined

function getDatabase(): Promise<IDBDatabase> {
  opened ??= openDraftsDatabase().then(async (database) => {
    const forget = () => (opened = undefined)
    database.addEventListener('versionchange', forget)
    database.addEventListener('close', forget)
    // Before anybody reads an older draft.
    await storeLeftWrites(database)
    return database
  })
  opened.catch(() => (opened = undefined))
  return opened
}

async function storeLeftWrites(database: IDBDatabase): Promise<void> {
  const storeOne = async ({ store, key, readValue, forget }: LeftWrite) => {
    // That of a newer Orvane, whose next page will know it.
    if (!database.objectStoreNames.contains(store)) return
    try {
      await changeEntry(database, store, key, readValue)
      forget()
    } catch (err) {
      pageLog('drafts', 'storing what another page has left failed', { key, err }, 'warn')
    }
  }
  // The database is asked for all of them now, and does them in this order.
  await Promise.all(listLeftWrites().map(storeOne))
}

function changeEntry(database: IDBDatabase, name: string, key: string, next: (stored: unknown) => unknown) {
  const transaction = database.transaction(name, 'readwrite')
  const store = transaction.objectStore(name)
  const stored = store.get(key)
  stored.onsuccess = () => {
    const value = next(stored.result)
    if (value === undefined) store.delete(key)
    else if (value !== stored.result) store.put(value, key)
  }
  return completionOf(transaction)
}

// At once, or it would later take the place of what this page writes from now on.
onWritesLeft(() => logFailure('opening the drafts', getDatabase().then(storeLeftWrites)))

const completionOf = (transaction: IDBTransaction) =>
  new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error ?? new Error('The browser did not store the draft'))
  })

export function createDraftsTable<Value>(name: DraftsStoreName): DraftsTable<Value> {
  async function run<Answer>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest): Promise<Answer> {
    const transaction = (await getDatabase()).transaction(name, mode)
    const request = ask(transaction.objectStore(name))
    // Not left to the page's next turn, which a page that is being closed doesn't have.
    transaction.commit()
    await completionOf(transaction)
    return request.result as Answer
  }
  const write = (key: string, value: Value | undefined) =>
    run<void>('readwrite', (store) => (value === undefined ? store.delete(key) : store.put(value, key)))
  return {
    get: (key) => run('readonly', (store) => store.get(key)),
    getAll: () => run('readonly', (store) => store.getAll()),
    put: (key, value) => finishOrLeave({ store: name, key, value }, () => write(key, value)),
    change: async (key, next) => changeEntry(await getDatabase(), name, key, next as (stored: unknown) => unknown),
  }
}
