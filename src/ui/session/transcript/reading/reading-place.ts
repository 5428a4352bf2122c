import { useSyncExternalStore } from 'react'
import { recordOf, textOf } from '#common/json/read.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { paneStates, type PaneIdentity } from '#ui/session/view/pane-state.ts'
import type { ScrollPosition } from '../rows/list/scroll-view.ts'

/**
 * Where a person reads in a session. List, search, jumps and paging all read and write this, and nothing else knows it.
 * It outlives the page that shows it, and the rows: the live conversation takes over from a stretch of history at the
 * same row.
 */
export interface ReadingPlace {
  /** Another key is another place. */
  key: string
  /** Null for who has not read here yet. */
  read(): ScrollPosition | null
  /** The person has scrolled, or was brought there. */
  write(position: ScrollPosition): void
}

const positionKey = (sessionId: string) => `scroll:${sessionId}`
const maxSessions = 500
/** By session: where it was last read, in whatever pane. */
const lastRead = new Map<string, ScrollPosition>()

/** Of one pane, or of the session wherever no pane keeps a place. A new pane goes on where the session was last read. */
export function readingPlaceOf(sessionId: string, pane: PaneIdentity | null): ReadingPlace {
  const key = positionKey(sessionId)
  return {
    key: pane ? [pane.viewId, pane.itemId, sessionId].join('\n') : sessionId,
    read: () => (pane && parsePosition(paneStates.read(pane, key))) ?? lastRead.get(sessionId) ?? null,
    write(position) {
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

/** A row that somebody wants to see, since they opened it from a search or a link. */
export interface TranscriptStart {
  /** What they searched for. */
  query: string
  /** An update that the row holds; null when nobody knows which. */
  anchorSeq: number | null
}

/** By session, until a view has come to it, also when that opens only later. Without `anchorSeq`, it is still looked for. */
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

/** The wanted row alone. What was searched for stays with it. */
export const sessionViewAnchor = {
  get: (sessionId: string): number | null => wantedRow.get(sessionId)?.anchorSeq ?? null,
  set(sessionId: string, seq: number | null): void {
    if (seq === null) wantedRow.forget(sessionId)
    else wantedRow.set(sessionId, { query: wantedRows.get(sessionId)?.query ?? '', anchorSeq: seq })
  },
}
