import type { FileDiffMetadata, Hunk, SelectedLineRange } from '@pierre/diffs'
import { orderSelection, type CodeSelection, type DiffItemModel } from '#ui/changes/code/code-documents.ts'
import { buildDiffRows } from '#ui/changes/code/rows/diff-rows.ts'
import type { CommentRange } from '../comment-placement.ts'

type Side = CommentRange['side']
type DiffHunks = readonly Hunk[]

export interface LinePlace {
  side: Side
  line: number
}

/** The lines that selected text touches. Nothing for text up to an end that isn't read yet. */
export function rangeOfSelection(selection: CodeSelection, lineCount: number | undefined): CommentRange | undefined {
  const { start, end } = orderSelection(selection)
  const side = selection.doc.side === 'old' ? 'deletions' : 'additions'
  if (!Number.isFinite(end.line) && lineCount === undefined) return undefined
  const last = Math.min(end.line, lineCount ?? end.line)
  const endsAtStart = end.column === 0 && last > start.line && Number.isFinite(end.line)
  return { side, startLine: Math.min(start.line, last), endLine: endsAtStart ? last - 1 : last }
}

interface DisplayRow extends LinePlace {
  row: number
}

/** In which row of the drawn hunks each line stands. */
function* displayRows(hunks: DiffHunks, split: boolean): Iterable<DisplayRow> {
  let row = 0
  for (const { hunkContent, deletionStart, additionStart, deletionCount, additionCount } of hunks) {
    let oldLine = deletionStart + (deletionCount === 0 ? 1 : 0)
    let newLine = additionStart + (additionCount === 0 ? 1 : 0)
    for (const block of hunkContent) {
      if (block.type === 'context') {
        for (let at = 0; at < block.lines; at++, row++) {
          yield { side: 'deletions', line: oldLine++, row }
          yield { side: 'additions', line: newLine++, row }
        }
        continue
      }
      const { deletions, additions } = block
      for (let at = 0; at < deletions; at++) yield { side: 'deletions', line: oldLine++, row: row + at }
      const first = split ? row : row + deletions
      for (let at = 0; at < additions; at++) yield { side: 'additions', line: newLine++, row: first + at }
      row += split ? Math.max(deletions, additions) : deletions + additions
    }
  }
}

/**
 * Picked lines on the side where the pick ends below. A pick that begins on the other side keeps what stands beside it.
 * Ends that the hunks don't hold stay as they are.
 */
export function oneSidedRange(picked: SelectedLineRange, hunks: DiffHunks | undefined, split: boolean): CommentRange {
  const side = picked.side ?? 'additions'
  const endSide = picked.endSide ?? side
  const ordered = (onSide: Side, one: number, other: number) => ({
    side: onSide,
    startLine: Math.min(one, other),
    endLine: Math.max(one, other),
  })
  if (side === endSide) return ordered(side, picked.start, picked.end)
  const rows = [...displayRows(hunks ?? [], split)]
  const rowOf = (place: LinePlace) => rows.find((row) => row.side === place.side && row.line === place.line)?.row
  const start = rowOf({ side, line: picked.start })
  const end = rowOf({ side: endSide, line: picked.end })
  if (start === undefined || end === undefined) return ordered(endSide, picked.end, picked.end)
  const isForward = end > start || (end === start && endSide === 'additions')
  const [kept, line, from] = isForward ? [endSide, picked.end, start] : [side, picked.start, end]
  const first = rows.find((row) => row.side === kept && row.row >= from)
  return ordered(kept, first?.line ?? line, line)
}

const marks = { context: ' ', deletion: '-', addition: '+' } as const

/**
 * The lines of the diff from one end to the other, each with its mark. Nothing while one of them isn't read. `crossing`: both
 * sides take part.
 */
export function excerptBetween(
  { hunks }: Pick<FileDiffMetadata, 'hunks'>,
  documents: DiffItemModel,
  [one, other]: readonly [LinePlace, LinePlace],
  crossing: boolean,
): string[] | null {
  if (!crossing && one.side !== other.side) return null
  // Far enough for a line of either side.
  const reach = Math.max(one.line, other.line) + hunks.reduce((sum, { additionLines }) => sum + additionLines, 0)
  const rows = buildDiffRows(hunks, reach).filter(
    ({ kind }) => crossing || kind !== (one.side === 'additions' ? 'deletion' : 'addition'),
  )
  const indexOf = ({ side, line }: LinePlace) =>
    rows.findIndex((row) =>
      side === 'additions'
        ? row.kind !== 'deletion' && row.newLine === line
        : row.kind !== 'addition' && row.oldLine === line,
    )
  const ends = [indexOf(one), indexOf(other)]
  if (ends.includes(-1)) return null
  const lines = rows.slice(Math.min(...ends), Math.max(...ends) + 1).map((row) => {
    const text = row.kind === 'deletion' ? documents.old.lineText(row.oldLine) : documents.new.lineText(row.newLine)
    return text === undefined ? undefined : marks[row.kind] + text
  })
  return lines.includes(undefined) ? null : (lines as string[])
}
