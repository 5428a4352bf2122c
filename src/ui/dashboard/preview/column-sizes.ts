/** In pixels. Columns without a size share the room. */
export interface ColumnSizes {
  /** The width of all columns alike. */
  shared: number | null
  own: Readonly<Record<string, number>>
}

export const narrowestPx = 320
export const evenSizes: ColumnSizes = { shared: null, own: {} }

/** Where a column and its strip stand when its right edge is moved. */
export interface ColumnEdge {
  index: number
  /** The column's left edge, from that of the strip's visible part. */
  anchorLeft: number
  /** The strip's visible width. */
  viewPx: number
}

export const clampWidth = (width: number, viewPx: number) =>
  Math.round(Math.max(narrowestPx, Math.min(width, Math.max(narrowestPx, viewPx))))

/**
 * The width of all columns that puts the moved column's right edge where the pointer is. Its left edge stays in place,
 * unless the strip would have to scroll to before its start for that.
 */
export function sharedWidth(width: number, { index, anchorLeft, viewPx }: ColumnEdge): number {
  const fromStart = (anchorLeft + width) / (index + 1)
  return clampWidth(index * width >= anchorLeft ? width : fromStart, viewPx)
}

/** One column more or less in view, all of one width. */
export function steppedWidth(width: number, isWider: boolean, viewPx: number, count: number): number {
  const inView = Math.round(viewPx / width) + (isWider ? -1 : 1)
  const most = Math.max(1, Math.min(count, Math.floor(viewPx / narrowestPx)))
  return Math.floor(viewPx / Math.max(1, Math.min(inView, most)))
}
