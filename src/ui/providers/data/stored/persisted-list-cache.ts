import { recordOf, parseJson, finiteNumberOf } from '#common/json/read.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { firstPageRequest, type PagedList } from '../lists/paged-list.ts'

/** More rows than a window shows at first are not worth their time. */
const mostRows = 200
/** The browser has room for a few million characters, which it needs for what people write. One description may have 65,000. */
const mostCharacters = 500_000
const rewriteAfterMs = 5 * 60_000
/** After a week a list says more about the past than about the work to do. */
const expiresAfterMs = 7 * 24 * 60 * 60_000

interface Options<Row, Page> {
  storageKey: string
  parseRow: (value: unknown) => Row | undefined
  urlOf: (row: Row) => string
  toPage: (rows: Row[]) => Page
}

export interface PersistedListCache<Row, Page> {
  /** The last known list, for a new window to show until its first read has answered. */
  read(): PagedList<Page> | undefined
  write(rows: readonly Row[]): void
  /** With an origin only the rows of that installation. */
  removeProvider(providerId: ProviderId, origin?: string): void
  clear(): void
  /** The next `read` looks at what is stored, which another window may have changed. */
  forget(): void
}

export function createPersistedListCache<Row extends { providerId: ProviderId }, Page>({
  storageKey,
  parseRow,
  urlOf,
  toPage,
}: Options<Row, Page>): PersistedListCache<Row, Page> {
  interface Stored {
    savedAt: number
    rows: Row[]
    list: PagedList<Page>
  }
  /** `undefined` before the first look. */
  let held: Stored | null | undefined
  let written: readonly Row[] | undefined

  const hold = (savedAt: number, rows: Row[]): Stored => ({
    savedAt,
    rows,
    list: { pages: [toPage(rows)], pageParams: [firstPageRequest] },
  })

  function load(): Stored | null {
    const stored = recordOf(parseJson(localStorage.getItem(storageKey) ?? ''))
    const savedAt = finiteNumberOf(stored?.savedAt)
    const rows = Array.isArray(stored?.rows) ? stored.rows.map(parseRow).filter((row) => row !== undefined) : []
    return savedAt === undefined || rows.length === 0 ? null : hold(savedAt, rows)
  }

  function store({ savedAt, rows }: Stored): void {
    try {
      localStorage.setItem(storageKey, JSON.stringify({ savedAt, rows }))
    } catch (err) {
      // The next window starts without the list.
      reportError(err)
    }
  }

  function clear(): void {
    localStorage.removeItem(storageKey)
    held = null
    written = undefined
  }

  return {
    clear,
    read() {
      if (held === undefined) held = load()
      if (held && Date.now() - held.savedAt > expiresAfterMs) clear()
      return held?.list
    },
    write(rows) {
      if (rows.length === 0) return clear()
      const now = Date.now()
      if (rows === written && held) {
        if (now - held.savedAt < rewriteAfterMs) return
        held = { ...held, savedAt: now }
      } else {
        const kept = listFitting(rows.slice(0, mostRows))
        if (kept.length === 0) return clear()
        held = hold(now, kept)
        written = rows
      }
      store(held)
    },
    removeProvider(providerId, origin) {
      const known = load()
      written = undefined
      if (!known) return clear()
      const rows = known.rows.filter(
        (row) => row.providerId !== providerId || (origin !== undefined && URL.parse(urlOf(row))?.origin !== origin),
      )
      if (rows.length === 0) return clear()
      held = rows.length === known.rows.length ? known : hold(known.savedAt, rows)
      if (held !== known) store(held)
    },
    forget() {
      held = undefined
      written = undefined
    },
  }
}

function listFitting<Row>(rows: readonly Row[]): Row[] {
  let room = mostCharacters
  return rows.filter((row) => {
    const { length } = JSON.stringify(row)
    if (length > room) return false
    room -= length
    return true
  })
}
