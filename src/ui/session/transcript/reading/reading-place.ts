import { useSyncExternalStore } from 'react'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { paneStates, type PaneIdentity } from '#ui/session/view/pane-state.ts'
import type { ScrollPosition } from '../rows/list/scroll-view.ts'

/**
 * Where a person reads in a session. The list, the search, jumps and paging all read and write it, and nothing else
 * stores it. It outlives the page's view, and names a row, so that the live conversation can take over from loaded
 * history at the same row.
 */
export interface ReadingPlace {
  /** Identifies the place: a view whose key changes shows another one. */
  key: string
  /** Null when the session wasn't read here yet. */
  read(): ScrollPosition | null
  /** Call it when the person has scrolled, or was scrolled somewhere. */
  write(position: ScrollPosition): void
}

const positionKey = (sessionId: string) => `scroll:${sessionId}`
const maxSessions = 500
/** Where each session was last read, in any pane. */
const lastRead = new Map<string, ScrollPosition>()
/** Sessions that somebody has read in this page. Of the others, another window may know more. */
const readHere = new Set<string>()

/**
 * The reading place of one pane. Without a pane, it is that of the session. A new pane begins where the session was
 * last read.
 */
export function readingPlaceOf(sessionId: string, pane: PaneIdentity | null): ReadingPlace {
  const key = positionKey(sessionId)
  return {
    key: pane ? [pane.viewId, pane.itemId, sessionId].join('\n') : sessionId,
    read: () => (pane && parsePosition(paneStates.read(pane, key))) ?? lastRead.get(sessionId) ?? null,
    write(position) {
      readHere.add(sessionId)
      lastRead.delete(sessionId)
      lastRead.set(sessionId, position)
      if (lastRead.size > maxSessions) lastRead.delete(lastRead.keys().next().value!)
      if (pane) paneStates.write(pane, key, storedPosition(position))
    },
  }
}

const storedPosition = (position: ScrollPosition) =>
  position === 'end' ? { end: true } : { anchor: position.rowId, offset: position.viewOffset, seq: position.seq }

function parsePosition(stored: unknown): ScrollPosition | null {
  const { end, anchor, offset, seq } = recordOf(stored) ?? {}
  if (end === true) return 'end'
  const rowId = textOf(anchor)
  if (rowId === undefined || typeof offset !== 'number') return null
  return { rowId, viewOffset: offset, ...(typeof seq === 'number' && { seq }) }
}

const storageKey = 'orvane.reading'
const maxStored = 100

/** The sessions that were left somewhere before their end, the latest last. */
function readStored(): [sessionId: string, place: unknown][] {
  const stored = parseJson(localStorage.getItem(storageKey) ?? '')
  if (!Array.isArray(stored)) return []
  return stored.flatMap((each) => (Array.isArray(each) && typeof each[0] === 'string' ? [[each[0], each[1]]] : []))
}

/** Lets the next page begin where this one was read. */
export function storeReadingPlaces(): void {
  const own = [...lastRead].filter(([id, position]) => readHere.has(id) && position !== 'end')
  const places = [
    ...readStored().filter(([id]) => !readHere.has(id)),
    ...own.map(([id, position]) => [id, storedPosition(position)]),
  ]
  localStorage.setItem(storageKey, JSON.stringify(places.slice(-maxStored)))
}

/** For who was in none of these sessions since the page was loaded. */
export function restoreReadingPlaces(): void {
  for (const [id, place] of readStored()) {
    const position = parsePosition(place)
    if (position && !lastRead.has(id)) lastRead.set(id, position)
  }
}

export const forgetStoredPlaces = (): void => localStorage.removeItem(storageKey)

/** The row at which a session opens, after a click on a search result or link. */
export interface TranscriptStart {
  /** The searched text. */
  query: string
  /** The number of an update that the row holds; null when it isn't known. */
  anchorSeq: number | null
}

/**
 * The row at which each session will open. It is kept until a view has shown it. Without `anchorSeq`, the row's number
 * is still being looked up.
 */
const wantedRows = new Map<string, Pick<TranscriptStart, 'query'> & Partial<TranscriptStart>>()
const changed = new ListenerSet<void>()

const isFound = (wanted: Partial<TranscriptStart> | undefined): wanted is TranscriptStart =>
  wanted?.anchorSeq !== undefined

export const wantedRow = {
  get(sessionId: string): TranscriptStart | null {
    const wanted = wantedRows.get(sessionId)
    return isFound(wanted) ? wanted : null
  },
  set(sessionId: string, wanted: Pick<TranscriptStart, 'query'> & Partial<TranscriptStart>): void {
    wantedRows.set(sessionId, wanted)
    changed.call()
  },
  forget(sessionId: string): void {
    if (wantedRows.delete(sessionId)) changed.call()
  },
}

export const useWantedRow = (sessionId: string): TranscriptStart | null =>
  useSyncExternalStore(changed.add, () => wantedRow.get(sessionId))

/** Reads and sets only the row; the searched text stays. */
export const sessionViewAnchor = {
  get: (sessionId: string): number | null => wantedRow.get(sessionId)?.anchorSeq ?? null,
  set(sessionId: string, seq: number | null): void {
    if (seq === null) wantedRow.forget(sessionId)
    else wantedRow.set(sessionId, { query: wantedRows.get(sessionId)?.query ?? '', anchorSeq: seq })
  },
}
