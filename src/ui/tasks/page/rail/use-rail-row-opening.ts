/*
 * Decides which selections a click in the rail opens. A plain click opens one row and leaves its
 * key as the anchor, and a later click with Shift opens the rows between the anchor and the
 * clicked one. The anchor is a key and not an index, so it still fits after rows have come or
 * gone, and it sits in a ref because nothing drawn depends on it.
 */
import { useRef } from 'react'
import { selectionKey, type OpenMode, type TaskSelection } from '#ui/work/tasks/selection.ts'
import { selectionOfItem, type RailRow } from './rail-sections.ts'

interface RailRowOpening {
  onClick: (row: RailRow, mode: OpenMode) => void
  onShiftClick: (row: RailRow) => void
}

const keyOfRow = ({ item }: RailRow) => item && selectionKey(selectionOfItem(item))

/** A click opens a row; one with Shift all rows from the last clicked one on. */
export function useRailRowOpening(
  rows: readonly RailRow[],
  shownKey: string | null,
  open: (selection: TaskSelection, mode: OpenMode) => void,
  openMany?: (selections: readonly TaskSelection[]) => void,
): RailRowOpening {
  const anchor = useRef<string>(undefined)
  return {
    onClick(row, mode) {
      anchor.current = row.key
      if (row.item) open(selectionOfItem(row.item), mode)
    },
    onShiftClick(row) {
      if (!row.item) return
      if (!openMany) return open(selectionOfItem(row.item), 'preview')
      // Positions are counted among rows with an item, so an added row between two sections never
      // becomes part of a range.
      const openable = rows.filter(({ item }) => item !== undefined)
      const to = openable.indexOf(row)
      const clicked = openable.findIndex(({ key }) => key === anchor.current)
      const shown = openable.findIndex((each) => keyOfRow(each) === shownKey)
      // The range starts at the last clicked row, else at the shown one, else it is the clicked
      // row alone. A Shift click doesn't move the anchor, so the next one starts from the same
      // row.
      const from = [clicked, shown].find((index) => index >= 0) ?? to
      const range = openable.slice(Math.min(from, to), Math.max(from, to) + 1)
      // The clicked row comes last in either direction. From 4 to 2 the slice holds 2, 3, 4 and is
      // turned into 4, 3, 2.
      const ordered = from <= to ? range : range.toReversed()
      openMany(ordered.flatMap(({ item }) => (item ? [selectionOfItem(item)] : [])))
    },
  }
}
