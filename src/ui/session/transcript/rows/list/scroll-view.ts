import type { LegendListRef, LegendListState } from '@legendapp/list/react'

/**
 * A transcript's scroll element, with the list's knowledge of its rows: only those around the visible ones are drawn.
 */
export interface ScrollView {
  element: HTMLElement
  list: Pick<LegendListRef, 'getState' | 'scrollToEnd' | 'scrollToIndex' | 'cancelScroll' | 'anchorVisibleContent'>
}

/**
 * The position of a row. `viewOffset` is the distance from the top of the view to the top of the row; it is negative
 * for a row that begins above.
 */
export interface RowPosition {
  rowId: string
  viewOffset: number
  /** The number of the update that made the row, by which it can be loaded again. */
  seq?: number
}

/** A scroll position to which a view can return. */
export type ScrollPosition = 'end' | RowPosition

/** A view that is at most this far from its end counts as being there. */
export const atEndPx = 2
/** How much the list's own content length may exceed the page's. */
export const END_SLACK_PX = 4

export const distanceToEnd = ({ scrollHeight, clientHeight, scrollTop }: Element): number =>
  scrollHeight - clientHeight - scrollTop

/** Whether the page has laid out all that the list knows of. The list estimates the size of rows that aren't drawn. */
export function isLaidOut({ element, list }: ScrollView): boolean {
  return element.scrollHeight + END_SLACK_PX >= list.getState().contentLength
}

export const rowAttribute = 'data-conversation-row'

export const findRow = (element: Element, rowId: string): Element | null =>
  element.querySelector(`[${rowAttribute}="${CSS.escape(rowId)}"]`)

/** The distance from the top of the view to a row; null for a row that isn't drawn. */
export function rowTop(element: Element, rowId: string): number | null {
  const row = findRow(element, rowId)
  return row && row.getBoundingClientRect().top - element.getBoundingClientRect().top
}

/** The distance from the top of the scrolled content to a row. */
export function listPosition({ element, list }: ScrollView, rowId: string): number | undefined {
  const position = list.getState().positionByKey(rowId)
  return position === undefined ? undefined : position + topInset(element, list.getState())
}

/** The height of what stands above the first row, calculated from any drawn row. */
function topInset(element: Element, { data, startBuffered, positionAtIndex }: LegendListState): number {
  const first = data[startBuffered] as { id: string } | undefined
  const top = first && rowTop(element, first.id)
  return top === undefined || top === null ? 0 : top + element.scrollTop - positionAtIndex(startBuffered)
}

export function viewOffsetOf(view: ScrollView, rowId: string): number {
  return rowTop(view.element, rowId) ?? (listPosition(view, rowId) ?? 0) - view.element.scrollTop
}

/** The first visible row. It is read from the page, because a busy list learns late which of its rows are visible. */
export function findFirstVisibleRow({ element }: Pick<ScrollView, 'element'>): RowPosition | null {
  return visibleRows(element)[0] ?? null
}

/** The visible rows, from the first to the last. */
export function visibleRows(element: Element | null): RowPosition[] {
  if (!element) return []
  const view = element.getBoundingClientRect()
  return [...element.querySelectorAll(`[${rowAttribute}]`)]
    .map((row) => ({ rowId: row.getAttribute(rowAttribute)!, bounds: row.getBoundingClientRect() }))
    .filter(({ bounds }) => bounds.height > 0 && bounds.bottom > view.top && bounds.top < view.bottom)
    .toSorted((one, other) => one.bounds.top - other.bounds.top)
    .map(({ rowId, bounds }) => ({ rowId, viewOffset: bounds.top - view.top }))
}
