/*
 * Holds the picked lines, moves them with the keys and keeps them on the same text when the file
 * changes. Each choice goes through `choose`, which also remembers what the lines and their
 * surroundings said. When the item of the pick is replaced by a new object, an effect looks for
 * that text again and shifts or drops the pick. The keys work on the rows as they are drawn at
 * that moment: find the current row, find its neighbour, choose it, then place the caret there.
 */
import type { CodeViewLineSelection } from '@pierre/diffs'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { CodeSelection } from '#ui/changes/code/code-documents.ts'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import type { ViewerItem } from '#ui/changes/code/viewer-item.ts'
import type { CommentPlacement, CommentRange } from '../comment-placement.ts'
import { drawnCodeRows, rowAcross, rowBeside, type CodeRow } from './code-rows.ts'
import type { KeyAction, VerticalDirection } from './key-action.ts'

/** Lines that the person has picked, by their numbers or with the keys. */
export type LinePick = CodeViewLineSelection

interface LinePickOptions {
  items: readonly ViewerItem[]
  surface: SelectionSurface | undefined
  caret: () => CodeSelection | undefined
  /** What the person does next, such as an edit, begins at this line. */
  placeCaret: (itemId: string, side: CommentRange['side'], line: number) => void
  /** Where lines went when the file changed. */
  follow: (item: ViewerItem, range: CommentRange, quoted: readonly string[]) => CommentPlacement
  /** Reads the lines between the hunks. Answers false when they can't be had. */
  readWhole: (item: ViewerItem) => Promise<boolean>
}

/** A few lines above and below tell picked lines from others that say the same. */
const neighbours = 3

const singleLine = ({ itemId, side, line }: CodeRow): LinePick => ({
  id: itemId,
  range: { start: line, side, end: line, endSide: side },
})

export function useLinePick({ items, surface, caret, placeCaret, follow, readWhole }: LinePickOptions) {
  const [pick, setPick] = useState<LinePick | null>(null)
  /** What the picked lines and those around them said, and of which state of the file. */
  const seen = useRef<{ item: ViewerItem; above: string[]; quoted: string[]; below: string[] }>(undefined)

  const readItem = (id: string) => items.find((item) => item.id === id)
  // A file shown whole has one document for both sides; a diff has an old and a new one.
  const documentAt = ({ id, range: { side } }: LinePick) => {
    const documents = surface?.documents(id)
    if (documents?.kind === 'file') return documents.file
    return side === 'deletions' ? documents?.old : documents?.new
  }

  function choose(next: LinePick | null) {
    const item = next ? readItem(next.id) : undefined
    seen.current = undefined
    // A range has to stay on one side for its text to be read from one document. For a pick that
    // spans both sides nothing is remembered, and `followPick` then leaves it as it is.
    if (next && item && next.range.side === (next.range.endSide ?? next.range.side)) {
      // A pick made upwards has its start below its end, so the two are put in order before
      // reading.
      const [first, last] = [next.range.start, next.range.end].toSorted((one, other) => one - other) as [number, number]
      const document = documentAt(next)
      const read = (start: number, count: number) =>
        Array.from({ length: count }, (_, at) => document?.lineText(start + at))
      const isHeld = (text: string | undefined) => text !== undefined
      seen.current = {
        item,
        above: read(first - neighbours, neighbours).filter(isHeld),
        quoted: read(first, last - first + 1).map((text = '') => text),
        below: read(last + 1, neighbours).filter(isHeld),
      }
    }
    setPick(next)
  }

  const picked = pick && readItem(pick.id)
  const followPick = useEffectEvent(async (isCurrent: () => boolean) => {
    const before = seen.current
    // Items are compared by identity. Right after `choose` the remembered item is the current one,
    // so there is nothing to follow until a new object takes its place.
    if (!pick || !picked || !before || before.item === picked) return
    const { side = 'additions', start, end } = pick.range
    const range = { side, startLine: Math.min(start, end), endLine: Math.max(start, end) }
    const { above, quoted, below } = before
    function findWithNeighbours(): CommentPlacement | undefined {
      // The search covers the neighbours too, and the result is cut back by the same counts. With
      // three lines on either side, a pick of 10 to 12 is searched as 7 to 15; found at 9 to 17,
      // it becomes 12 to 14.
      const [startLine, endLine] = [range.startLine - above.length, range.endLine + below.length]
      const found = follow(picked!, { side, startLine, endLine }, [...above, ...quoted, ...below])
      if (found.state !== 'exact' && found.state !== 'moved') return undefined
      return { ...found, startLine: found.startLine + above.length, endLine: found.endLine - below.length }
    }
    let placement = findWithNeighbours()
    if (!placement) {
      const isWhole = await readWhole(picked)
      // The pick or the item may have changed during the wait. Going on would put an old result
      // over a newer choice.
      if (!isCurrent() || seen.current !== before) return
      // The picked lines alone are the last resort, tried only once the whole file is read, since
      // short lines can match in several places.
      if (isWhole) placement = findWithNeighbours() ?? follow(picked, range, quoted)
    }
    if (!placement || placement.state === 'outdated') return choose(null)
    // Marks this state of the file as handled, even if the lines didn't move. The remembered text
    // stays that of the original choice.
    seen.current = { ...before, item: picked }
    const { startLine, endLine } = placement
    if (startLine === range.startLine && endLine === range.endLine) return
    // The end is what the keys move, so the direction must survive. A pick from 12 up to 10 that
    // shifts by two becomes 14 up to 12.
    const isDownward = start <= end
    setPick({
      ...pick,
      range: { ...pick.range, start: isDownward ? startLine : endLine, end: isDownward ? endLine : startLine },
    })
  })
  // Runs when the picked item changes, not on every new range. The effect event still reads the
  // latest pick and options.
  useEffect(() => {
    let isCurrent = true
    void followPick(() => isCurrent)
    return () => {
      isCurrent = false
    }
  }, [picked])

  const isSkipped = (id: string) => readItem(id)?.collapsed === true || !surface?.documents(id)

  const findRow = (rows: readonly CodeRow[], itemId: string, side: CommentRange['side'] | undefined, line: number) =>
    rows.find(
      (row) =>
        row.itemId === itemId &&
        ((row.side === side && row.line === line) ||
          (row.column === 'single' && row.side !== side && row.mirrorLine === line)),
    )

  /** The row at the moving end of the pick, or where the person has clicked. */
  function currentRow(rows: readonly CodeRow[]): CodeRow | undefined {
    if (pick) return findRow(rows, pick.id, pick.range.endSide ?? pick.range.side, pick.range.end)
    const place = caret()
    const side = place?.doc.side === 'old' ? 'deletions' : 'additions'
    return place && findRow(rows, place.doc.itemId, side, place.active.line)
  }

  function firstVisibleRow(rows: readonly CodeRow[]): CodeRow | undefined {
    const top = surface?.scroller?.getBoundingClientRect().top ?? 0
    return rows.find((row) => row.top >= top && !isSkipped(row.itemId))
  }

  function reveal({ itemId, side, line }: CodeRow) {
    const isWhole = surface?.documents(itemId)?.kind === 'file'
    const doc = {
      itemId,
      side: isWhole ? ('file' as const) : side === 'deletions' ? ('old' as const) : ('new' as const),
    }
    surface?.revealPosition(doc, { line, column: 0 }, { align: 'nearest', focus: false })
  }

  function step(direction: VerticalDirection, extend: boolean): boolean {
    const rows = drawnCodeRows(surface?.hosts() ?? [])
    const current = currentRow(rows)
    // The first press picks where the person reads.
    const next = current ? rowBeside(rows, current, direction, isSkipped)?.row : !pick && firstVisibleRow(rows)
    // A range has one item id, so extending stops at the edge of the file, while a plain move goes
    // on into the next. A pick whose end isn't drawn has no current row and doesn't move either.
    if (!next || (extend && pick && next.itemId !== pick.id)) return false
    // Extending changes only the end, so turning back shrinks the pick: from 5 to 8, one step up
    // gives 5 to 7.
    choose(
      extend && pick ? { ...pick, range: { ...pick.range, end: next.line, endSide: next.side } } : singleLine(next),
    )
    placeCaret(next.itemId, next.side, next.line)
    reveal(next)
    return true
  }

  return {
    pick,
    choose,
    /** Whether the line is drawn, and not scrolled away. */
    isInSight(itemId: string, { side, endLine }: CommentRange): boolean {
      // Only the last line of the range counts, and its top edge must lie within the scroller.
      const row = findRow(drawnCodeRows(surface?.hosts() ?? []), itemId, side, endLine)
      const view = surface?.scroller?.getBoundingClientRect()
      return row !== undefined && view !== undefined && row.top >= view.top && row.top < view.bottom
    },
    /** Answers whether there was somewhere to go. */
    run(action: KeyAction): boolean {
      if (action.kind === 'move' || action.kind === 'extend') return step(action.direction, action.kind === 'extend')
      if (action.kind !== 'column') return false
      const rows = drawnCodeRows(surface?.hosts() ?? [])
      const current = currentRow(rows)
      const next = current && rowAcross(rows, current, action.column)
      if (!next) return false
      choose(singleLine(next))
      placeCaret(next.itemId, next.side, next.line)
      return true
    },
  }
}
