import type { CodeHost } from '#ui/changes/code/selection-surface.ts'
import { drawnLinesOf, rowGeometryOfLine, type LineGeometry } from '#ui/changes/code/rows/drawn-lines.ts'
import type { CommentRange } from '../comment-placement.ts'
import type { VerticalDirection } from './key-action.ts'

/** A drawn line of code, as the keys walk over it. */
export interface CodeRow extends Pick<LineGeometry, 'column' | 'kind'> {
  itemId: string
  side: CommentRange['side']
  line: number
  /** The line of the other side in the same row. */
  mirrorLine?: number
  rowIndex: number
  top: number
}

const columnOrder = { left: 0, single: 0, right: 1 }

/** In the order in which they are drawn. */
export function drawnCodeRows(hosts: readonly CodeHost[]): CodeRow[] {
  return hosts.flatMap((host) => {
    const counts = new Map<HTMLElement, number>()
    const rows = drawnLinesOf(host).flatMap((drawn): CodeRow[] => {
      const geometry = rowGeometryOfLine(drawn)
      if (!geometry) return []
      const { column, kind, block, rowIndex = counts.get(block) ?? 0 } = geometry
      counts.set(block, (counts.get(block) ?? 0) + 1)
      const { doc, line, mirror, element } = drawn
      return [
        {
          itemId: host.itemId,
          side: doc.side === 'old' ? 'deletions' : 'additions',
          line,
          ...(mirror && { mirrorLine: mirror.line }),
          column,
          kind,
          rowIndex,
          top: element.getBoundingClientRect().top,
        },
      ]
    })
    return rows.toSorted(
      (one, other) =>
        one.top - other.top || one.rowIndex - other.rowIndex || columnOrder[one.column] - columnOrder[other.column],
    )
  })
}

/** The next row up or down, in the same column; of the next file its first or last one. */
export function rowBeside(
  rows: readonly CodeRow[],
  current: CodeRow,
  direction: VerticalDirection,
  isSkipped: (itemId: string) => boolean,
): { row: CodeRow; skipped: string[] } | undefined {
  const start = rows.indexOf(current)
  if (start < 0) return undefined
  const step = direction === 'down' ? 1 : -1
  const skipped: string[] = []
  for (let at = start + step; at >= 0 && at < rows.length; at += step) {
    const row = rows[at]!
    if (isSkipped(row.itemId)) {
      if (row.itemId !== current.itemId && !skipped.includes(row.itemId)) skipped.push(row.itemId)
      continue
    }
    if (row.itemId !== current.itemId || current.column === 'single' || row.column === current.column) {
      return { row, skipped }
    }
  }
  return undefined
}

/** The row beside it in the other column; for a changed line without one, the nearest of the same change. */
export function rowAcross(rows: readonly CodeRow[], current: CodeRow, column: 'left' | 'right'): CodeRow | undefined {
  if (current.column === 'single' || current.column === column) return undefined
  const own = rows.filter(({ itemId }) => itemId === current.itemId)
  const beside = own.find((row) => row.column === column && row.rowIndex === current.rowIndex)
  if (beside || current.kind === 'context') return beside
  const contexts = own.filter(({ kind }) => kind === 'context').map(({ rowIndex }) => rowIndex)
  const above = contexts.findLast((index) => index < current.rowIndex) ?? -Infinity
  const below = contexts.find((index) => index > current.rowIndex) ?? Infinity
  let nearest: CodeRow | undefined
  const distanceOf = ({ rowIndex }: CodeRow) => Math.abs(rowIndex - current.rowIndex)
  for (const row of own) {
    if (row.column !== column || row.rowIndex <= above || row.rowIndex >= below) continue
    if (!nearest || distanceOf(row) < distanceOf(nearest)) nearest = row
  }
  return nearest
}
