import type { ChangedFileDiff } from '#common/git/diffs.ts'
import { parseHunkHeader } from '#ui/changes/code/patch/hunk-lines.ts'

/** Lines that stand in place of others. A side may have none: its start is then where they would be. */
export interface ChangeRange {
  oldStart: number
  oldCount: number
  newStart: number
  newCount: number
}

/** How the lines of a file's two texts belong together. */
export interface ChangeMap {
  changes: readonly ChangeRange[]
  /** The last line of the new text, where the diff shows it. */
  newEnd: number | null
}

type DiffOfFile = Pick<ChangedFileDiff, 'status' | 'hunks' | 'truncated'>

const maps = new WeakMap<DiffOfFile, ChangeMap | 'none'>()

/** Nothing for a diff that doesn't tell where lines went. */
export function changeMapOf(file: DiffOfFile): ChangeMap | undefined {
  const map = maps.getOrInsertComputed(file, (diff) => buildChangeMap(diff) ?? 'none')
  return map === 'none' ? undefined : map
}

function buildChangeMap({ status, hunks, truncated }: DiffOfFile): ChangeMap | undefined {
  if (truncated) return undefined
  if (hunks.length === 0)
    return status === 'modified' || status === 'renamed' ? { changes: [], newEnd: null } : undefined
  const changes: ChangeRange[] = []
  let newEnd: number | null = null
  for (const { header, body } of hunks) {
    const span = parseHunkHeader(header)
    if (!span) return undefined
    let [oldLine, newLine] = [span.oldBase + 1, span.newBase + 1]
    let open: ChangeRange | undefined
    let hasContext = false
    // The note that a last line has no line break is no line.
    for (const line of body.split('\n').filter((text) => !text.startsWith('\\'))) {
      const isAdded = line.startsWith('+')
      if (isAdded || line.startsWith('-')) {
        open ??= { oldStart: oldLine, oldCount: 0, newStart: newLine, newCount: 0 }
        if (isAdded) {
          open.newCount++
          newLine++
        } else {
          open.oldCount++
          oldLine++
        }
        continue
      }
      if (open) changes.push(open)
      open = undefined
      hasContext = true
      oldLine++
      newLine++
    }
    if (open) changes.push(open)
    newEnd = open && hasContext ? newLine - 1 : null
  }
  return { changes, newEnd }
}

/**
 * Where a line of one diff's new text stands in that of another one. Both have the same old text; without a diff, the new
 * text is the old one.
 */
export function carryLine(line: number, from: DiffOfFile | undefined, to: DiffOfFile | undefined): number {
  const wanted = Number.isFinite(line) ? Math.max(1, Math.trunc(line)) : 1
  if (from === to || JSON.stringify(from?.hunks) === JSON.stringify(to?.hunks)) return wanted
  const [before, after] = [from, to].map((diff) => (diff ? changeMapOf(diff) : { changes: [], newEnd: null }))
  if (!before || !after) return wanted
  const carried = carry(wanted, before.changes, after.changes)
  return Math.max(1, after.newEnd === null ? carried : Math.min(carried, after.newEnd))
}

function carry(line: number, before: readonly ChangeRange[], after: readonly ChangeRange[]): number {
  const inside = before.find(({ newStart, newCount }) => line >= newStart && line < newStart + newCount)
  if (!inside) {
    const passed = before.filter(({ newStart, newCount }) => newStart + newCount <= line)
    return toNewLine(line + passed.reduce((sum, { oldCount, newCount }) => sum + oldCount - newCount, 0), after)
  }
  const { oldStart, oldCount, newStart } = inside
  const counterpart = after.find(
    (range) => range.oldStart <= oldStart + oldCount && oldStart <= range.oldStart + range.oldCount,
  )
  if (!counterpart) return toNewLine(oldStart, after)
  return counterpart.newStart + Math.min(line - newStart, Math.max(0, counterpart.newCount - 1))
}

function toNewLine(oldLine: number, changes: readonly ChangeRange[]): number {
  let shift = 0
  for (const { oldStart, oldCount, newStart, newCount } of changes) {
    if (oldLine < oldStart) break
    if (oldLine < oldStart + oldCount) return newStart + Math.min(oldLine - oldStart, Math.max(0, newCount - 1))
    shift += newCount - oldCount
  }
  return oldLine + shift
}
