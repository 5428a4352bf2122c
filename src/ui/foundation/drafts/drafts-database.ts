/** Whoever keeps another kind of draft adds a store, and raises the version. */
const storeNames = [
  'texts',
  'attachments',
  'sentPrompts',
  'taskDrafts',
  'taskDraftIndexes',
  'launches',
  'newTasks',
] as const
const version = 4

export type DraftsStoreName = (typeof storeNames)[number]

/** What a person has written and not sent, in this browser's own database. */
export function openDraftsDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open('orvane-drafts', version)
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
}

let opened: Promise<IDBDatabase> | undefined

function getDatabase(): Promise<IDBDatabase> {
  opened ??= openDraftsDatabase().then((database) => {
    const forget = () => (opened = undefined)
    database.addEventListener('versionchange', forget)
    database.addEventListener('close', forget)
    return database
  })
  opened.catch(() => (opened = undefined))
  return opened
}

export function createDraftsTable<Value>(name: DraftsStoreName): DraftsTable<Value> {
  async function run<Answer>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest): Promise<Answer> {
    const transaction = (await getDatabase()).transaction(name, mode)
    const request = ask(transaction.objectStore(name))
    // Not left to the page's next turn, which a page that is being closed doesn't have.
    transaction.commit()
    return new Promise((resolve, reject) => {
      transaction.oncomplete = () => resolve(request.result as Answer)
      transaction.onabort = () => reject(transaction.error ?? new Error('The browser did not store the draft'))
    })
  }
  return {
    get: (key) => run('readonly', (store) => store.get(key)),
    getAll: () => run('readonly', (store) => store.getAll()),
    put: (key, value) => run('readwrite', (store) => (value === undefined ? store.delete(key) : store.put(value, key))),
  }
}
