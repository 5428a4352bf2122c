import { parseJson, recordOf } from '#common/json/read.ts'
import { pageLog } from '../diagnostics/page-log.ts'
import { holdWorkUnderWay } from '../unsaved-work.ts'

/**
 * The writes that a page had not finished when it ended. Its browser drops those that the drafts database has not begun by
 * then, which would bring an older text back. So the page leaves them in its other storage, which takes a text at once, and
 * the next page writes them.
 */

/** What an entry of the drafts database is to hold. Without a value, it is to go. */
export interface DraftWrite {
  store: string
  key: string
  value?: unknown
}

export interface LeftWrite extends Pick<DraftWrite, 'store' | 'key'> {
  /** Gives the files their bytes back, which no text can hold, if the entry had them `before`. */
  readValue: (before: unknown) => unknown
  forget: () => void
}

const prefix = 'orvane.left-draft.'

/** The latest one of each entry. */
const unfinished = new Map<string, DraftWrite>()
/** Milliseconds since the epoch. */
let endedAt: number | undefined

const entryOf = ({ store, key }: DraftWrite) => `${store}.${key}`
const itemOf = (write: DraftWrite) => `${prefix}${endedAt}.${entryOf(write)}`

function leave(write: DraftWrite): void {
  try {
    localStorage.setItem(itemOf(write), JSON.stringify(write))
  } catch (err) {
    pageLog('drafts', 'leaving a draft to the next page failed', { entry: entryOf(write), err }, 'warn')
  }
}

globalThis.addEventListener?.('pagehide', () => {
  endedAt = Date.now()
  for (const write of unfinished.values()) leave(write)
})
globalThis.addEventListener?.('pageshow', ({ persisted }) => {
  if (!persisted) return
  // The page was only set aside, and finishes them itself.
  for (const write of unfinished.values()) localStorage.removeItem(itemOf(write))
  endedAt = undefined
})

/** Does what `write` says, or leaves it to the next page. */
export async function finishOrLeave(write: DraftWrite, run: () => Promise<void>): Promise<void> {
  unfinished.set(entryOf(write), write)
  if (endedAt !== undefined) leave(write)
  const release = holdWorkUnderWay()
  try {
    await run()
    if (unfinished.get(entryOf(write)) !== write) return
    unfinished.delete(entryOf(write))
    if (endedAt !== undefined) localStorage.removeItem(itemOf(write))
  } finally {
    release()
  }
}

/** The oldest first. */
export function listLeftWrites(): LeftWrite[] {
  const items = Object.keys(localStorage).filter((item) => item.startsWith(prefix))
  return items.sort().flatMap((item) => {
    const text = localStorage.getItem(item) ?? ''
    const { store, key } = recordOf(parseJson(text)) ?? {}
    if (typeof store !== 'string' || typeof key !== 'string') return []
    return { store, key, readValue: (before) => readValue(text, before), forget: () => localStorage.removeItem(item) }
  })
}

/** Hears of pages that end while this one stays. */
export function onWritesLeft(listener: () => void): void {
  globalThis.addEventListener?.('storage', ({ key, newValue }) => {
    if (newValue !== null && key?.startsWith(prefix)) listener()
  })
}

interface StoredFile {
  id?: unknown
}

function readValue(text: string, before: unknown): unknown {
  const bytes = new Map<unknown, unknown>()
  JSON.stringify(before, function (this: StoredFile, _name, member: unknown) {
    if (member instanceof Blob) bytes.set(this.id, member)
    return member
  })
  const write = JSON.parse(text, function (this: StoredFile, name, member: unknown) {
    return name === 'blob' ? bytes.get(this.id) : member
  }) as DraftWrite
  return write.value
}
