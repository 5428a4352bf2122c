import type { RowPosition } from './scroll-view.ts'

const anchors = new Map<string, RowPosition>()

/** By session: the row that the person was reading when they last scrolled away from the end. */
export const readerAnchors = {
  get: (key: string): RowPosition | null => anchors.get(key) ?? null,
  set(key: string, anchor: RowPosition | null): void {
    if (anchor) anchors.set(key, anchor)
    else anchors.delete(key)
  },
}
