import type { ChangedFileDiff } from '#common/git/diffs.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import { parseHunkHeader, readHunkLines } from '#ui/changes/code/patch/hunk-lines.ts'

interface LineSpan {
  start: number
  end: number
}

/** Lines that changed together. Its own lines are those of the new text, or of the old one when it only removes. */
export interface ChangeBlock extends LineSpan {
  side: 'additions' | 'deletions'
  /** The line of the new text where it stands. */
  at: number
  /** The last line of the new text that it reaches; one less than `at` when it only removes, null when unknown. */
  through: number | null
  removed?: LineSpan
}

type DiffOfFile = Pick<ChangedFileDiff, 'status' | 'hunks' | 'truncated'> &
  Partial<Pick<ChangedFileDiff, 'additions' | 'deletions'>>

const blocks = new WeakMap<DiffOfFile, readonly ChangeBlock[]>()

export const changeBlocksOf = (file: DiffOfFile): readonly ChangeBlock[] =>
  blocks.getOrInsertComputed(file, findChangeBlocks)

function findChangeBlocks({ status, hunks, truncated, additions, deletions }: DiffOfFile): ChangeBlock[] {
  if (truncated) return []
  if (hunks.length === 0) {
    if (status === 'added' && additions !== 0) {
      return [{ side: 'additions', start: 1, end: additions ?? 1, at: 1, through: additions ?? null }]
    }
    if (status !== 'deleted' || !deletions) return []
    const removed = { start: 1, end: deletions }
    return [{ side: 'deletions', ...removed, at: 1, through: 0, removed }]
  }
  return hunks.flatMap((hunk) => {
    const span = parseHunkHeader(hunk.header)
    if (!span) return []
    const found: ChangeBlock[] = []
    let at = span.newBase + 1
    let added: LineSpan | undefined
    let removed: LineSpan | undefined
    const close = () => {
      if (added)
        found.push({ side: 'additions', ...added, at: added.start, through: added.end, ...(removed && { removed }) })
      else if (removed) found.push({ side: 'deletions', ...removed, at, through: at - 1, removed })
      added = removed = undefined
    }
    for (const { type, oldLineNumber, newLineNumber } of readHunkLines(hunk)) {
      if (type === 'context') close()
      else if (type === 'add') added = { start: added?.start ?? newLineNumber!, end: newLineNumber! }
      else removed = { start: removed?.start ?? oldLineNumber!, end: oldLineNumber! }
      if (newLineNumber !== null) at = newLineNumber + 1
    }
    close()
    return found
  })
}

export interface FileBlocks {
  key: FileKey
  blocks: readonly ChangeBlock[]
}

/** A place in a file, or several lines of it. */
export interface ChangeAnchor extends LineSpan {
  key: FileKey
}

export type Direction = 1 | -1

export interface ChangePlace {
  key: FileKey
  /** Among the changes of the file. */
  index: number
}

export const isSameFile = (one: FileKey, other: FileKey): boolean =>
  one.path === other.path && one.section === other.section

/** The next change from a place; `edge` when no file has one further on. */
export function moveFromAnchor(
  files: readonly FileBlocks[],
  anchor: ChangeAnchor | undefined,
  direction: Direction,
): ChangePlace | 'edge' {
  const from = anchor ? files.findIndex(({ key }) => isSameFile(key, anchor.key)) : -1
  if (anchor && from >= 0) {
    const { key, blocks: own } = files[from]!
    const index =
      direction === 1
        ? own.findIndex(({ at }) => at > anchor.end)
        : own.findLastIndex(({ through }) => through !== null && through < anchor.start)
    if (index >= 0) return { key, index }
  }
  const others = direction === 1 ? files.slice(from + 1) : files.slice(0, from < 0 ? undefined : from).toReversed()
  const next = others.find((file) => file.blocks.length > 0)
  return next ? { key: next.key, index: direction === 1 ? 0 : next.blocks.length - 1 } : 'edge'
}

/** The folder whose files these are, all of them and no others. */
export function folderOfSelection(selected: readonly FileKey[], listed: readonly FileKey[]): string | undefined {
  const [first] = selected
  if (!first || selected.length < 2 || selected.length > listed.length) return undefined
  const parentOf = (folder: string) => folder.slice(0, folder.lastIndexOf('/', folder.length - 2) + 1)
  let folder = first.path.slice(0, first.path.lastIndexOf('/') + 1)
  while (folder !== '' && !selected.every(({ path }) => path.startsWith(folder))) folder = parentOf(folder)
  if (folder === '') return undefined
  const nameOf = ({ path, section }: FileKey) => `${section}\0${path}`
  const chosen = new Set(selected.map(nameOf))
  const inside = listed.filter(({ path }) => path.startsWith(folder))
  const isWhole = inside.length === selected.length && inside.every((key) => chosen.has(nameOf(key)))
  return isWhole ? folder.slice(0, -1) : undefined
}
