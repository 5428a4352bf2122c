import { ListenerSet } from '../client/event-hub.ts'

/** A place in a list that outlasts changes of its rows: the first visible row, and how far below the top it stands. */
export interface ScrollAnchor {
  rowId: string
  viewOffset: number
}

const smallestMovePx = 1

const anchors = new Map<string, ScrollAnchor>()
const changes = new ListenerSet<string>()

/** Where each list of this page stood. @uncalled */
export const scrollAnchors = {
  read: (key: string): ScrollAnchor | null => anchors.get(key) ?? null,
  write(key: string, anchor: ScrollAnchor | null): void {
    const held = anchors.get(key)
    if (held?.rowId === anchor?.rowId && held?.viewOffset === anchor?.viewOffset) return
    if (anchor) anchors.set(key, anchor)
    else anchors.delete(key)
    changes.call(key)
  },
  subscribe: (key: string, listener: () => void) => changes.add((changed) => changed === key && listener()),
}

interface ListView {
  atEdge: boolean
  firstVisibleRowId: string | null
  viewOffset: number
}

/** @uncalled */
export const captureScrollAnchor = ({ atEdge, firstVisibleRowId: rowId, viewOffset }: ListView): ScrollAnchor | null =>
  atEdge || rowId === null ? null : { rowId, viewOffset }

/** @uncalled */
export function scrollAnchorRestoreTarget(
  anchor: ScrollAnchor | null,
  rows: readonly { id: string }[],
): 'end' | { index: number; viewOffset: number } {
  const index = rows.findIndex(({ id }) => id === anchor?.rowId)
  return anchor && index >= 0 ? { index, viewOffset: anchor.viewOffset } : 'end'
}

interface RowPlace {
  /** Null for a row that isn't drawn. */
  rowTop: number | null
  rowPosition: number
  viewOffset: number
  scrollTop: number
}

/** Where to scroll so that a row stands at `viewOffset`; null when it stands there. */
export function anchorScrollTop({ rowTop, rowPosition, viewOffset, scrollTop }: RowPlace): number | null {
  const target = rowTop === null ? rowPosition - viewOffset : scrollTop + rowTop - viewOffset
  return Math.abs(target - scrollTop) < smallestMovePx ? null : target
}

/** Only the person's own scrolling moves the remembered place. @uncalled */
export function scrollAnchorWriteMode(change: { reason: string; anchor: ScrollAnchor | null }) {
  if (change.reason === 'automatic') return 'none'
  return change.anchor ? 'write' : 'clear'
}
