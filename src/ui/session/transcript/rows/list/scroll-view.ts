import type { LegendListRef, LegendListState } from '@legendapp/list/react'

/** A transcript's scroll element, and what the list knows of its rows: only those around the visible ones are drawn. */
export interface ScrollView {
  element: HTMLElement
  list: Pick<LegendListRef, 'getState' | 'scrollToEnd' | 'scrollToIndex' | 'cancelScroll' | 'anchorVisibleContent'>
}

/** Where a row stands: how far its top lies below the top of what is visible. It is negative for a row cut off there. */
export interface RowPosition {
  rowId: string
  viewOffset: number
  /** The update that made the row, by which it is read again when it is no longer loaded. */
  seq?: number
}

/** A place in a transcript that a view can come back to. */
export type ScrollPosition = 'end' | RowPosition

/** So near to its end, a view is at its end. */
export const atEndPx = 2
/** How much more the list may count than the page has laid out. */
export const endSlackPx = 4

export const distanceToEnd = ({ scrollHeight, clientHeight, scrollTop }: Element): number =>
  scrollHeight - clientHeight - scrollTop

/** The list knows rows whose size it only guesses; their place in the page may still be missing. */
export function isLaidOut({ element, list }: ScrollView): boolean {
  return element.scrollHeight + endSlackPx >= list.getState().contentLength
}

export const rowAttribute = 'data-conversation-row'

export const findRow = (element: Element, rowId: string): Element | null =>
  element.querySelector(`[${rowAttribute}="${CSS.escape(rowId)}"]`)

/** From the top of what is visible; null for a row that isn't drawn. */
export function rowTop(element: Element, rowId: string): number | null {
  const row = findRow(element, rowId)
  return row && row.getBoundingClientRect().top - element.getBoundingClientRect().top
}

/** From the top of everything there is to scroll. */
export function listPosition({ element, list }: ScrollView, rowId: string): number | undefined {
  const position = list.getState().positionByKey(rowId)
  return position === undefined ? undefined : position + topInset(element, list.getState())
}

/** What stands above the first row. Any row that is drawn tells it. */
function topInset(element: Element, { data, startBuffered, positionAtIndex }: LegendListState): number {
  const first = data[startBuffered] as { id: string } | undefined
  const top = first && rowTop(element, first.id)
  return top === undefined || top === null ? 0 : top + element.scrollTop - positionAtIndex(startBuffered)
}

export function viewOffsetOf(view: ScrollView, rowId: string): number {
  return rowTop(view.element, rowId) ?? (listPosition(view, rowId) ?? 0) - view.element.scrollTop
}

/** As the page shows it: a busy list knows only later which of its rows are in sight. */
export function findFirstVisibleRow({ element }: Pick<ScrollView, 'element'>): RowPosition | null {
  return visibleRows(element)[0] ?? null
}

/** Of the rows that are drawn, those that reach into sight, from the first to the last. */
export function visibleRows(element: Element | null): RowPosition[] {
  if (!element) return []
  const view = element.getBoundingClientRect()
  return [...element.querySelectorAll(`[${rowAttribute}]`)]
    .map((row) => ({ rowId: row.getAttribute(rowAttribute)!, bounds: row.getBoundingClientRect() }))
    .filter(({ bounds }) => bounds.height > 0 && bounds.bottom > view.top && bounds.top < view.bottom)
    .toSorted((one, other) => one.bounds.top - other.bounds.top)
    .map(({ rowId, bounds }) => ({ rowId, viewOffset: bounds.top - view.top }))
}
