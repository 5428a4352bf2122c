import { diffWordsWithSpace, structuredPatch } from 'diff'
import type { ToolCallContent } from '#common/session/acp.ts'
import { readOverwriteMark, type OverwriteMark } from '#common/session/overwrite-mark.ts'
import { baseName } from '#common/text/base-name.ts'

export type DiffContent = Extract<ToolCallContent, { type: 'diff' }>

/** What a tool call changes in one file, or in a part of it. */
export interface FileChange {
  path: string
  /** When the whole file is written: what is known of its earlier content. */
  overwrites: OverwriteMark | undefined
  oldText: string
  newText: string
  added: number
  removed: number
  hunks: readonly DiffHunk[]
}

export interface DiffHunk {
  /** How many unchanged lines are left out before this part. */
  skipped: number
  lines: readonly DiffLine[]
}

export interface DiffLine {
  kind: 'same' | 'added' | 'removed'
  text: string
  /** The line's index in `oldText` if it was removed, else in `newText`. */
  index: number
  /** The parts that differ from the line that it replaces. */
  changed?: readonly TextRange[]
}

export type TextRange = readonly [start: number, end: number]

const contextLines = 3
/**
 * The most milliseconds for comparing a change. When that isn't enough, the old text is shown as replaced by the new
 * one.
 */
const maxDiffTime = 80
/** For more pairs of lines, no differences inside the lines are marked. */
const maxPairedLines = 60
/** In longer lines no differences are marked: they are generated. */
const maxMarkedLength = 1_000
/** When a smaller share of a line has stayed, marking the differences in it would tell nothing. */
const minKeptShare = 0.35

/** The results for diffs that were compared already, because rows leave the page and come back. */
const known = new WeakMap<DiffContent, FileChange>()

export function describeChange(content: DiffContent): FileChange {
  const change = known.get(content) ?? compare(content)
  known.set(content, change)
  return change
}

function compare({ path, oldText, newText, _meta }: DiffContent): FileChange {
  const before = withPlainLineEnds(oldText ?? '')
  const after = withPlainLineEnds(newText ?? '')
  const hunks = findHunks(before, after)
  const count = (kind: DiffLine['kind']) =>
    hunks.reduce((sum, { lines }) => sum + lines.filter((line) => line.kind === kind).length, 0)
  return {
    path,
    overwrites: readOverwriteMark(_meta),
    oldText: before,
    newText: after,
    added: count('added'),
    removed: count('removed'),
    hunks,
  }
}

const withPlainLineEnds = (text: string) => text.replaceAll('\r\n', '\n')

/** Adds a final line break. Agents send a replaced passage without one, which would show its last line as changed. */
const withLastLineEnd = (text: string) => (text.endsWith('\n') ? text : `${text}\n`)

function findHunks(before: string, after: string): DiffHunk[] {
  if (before === '' || after === '') return wholeTexts(before, after)
  const options = { context: contextLines, timeout: maxDiffTime }
  const patch = structuredPatch('', '', withLastLineEnd(before), withLastLineEnd(after), '', '', options)
  if (!patch) return wholeTexts(before, after)
  let end = 0
  return patch.hunks.map(({ oldStart, newStart, oldLines, lines }) => {
    const places = { old: oldStart - 1, new: newStart - 1 }
    const skipped = places.old - end
    end = places.old + oldLines
    return { skipped, lines: markWords(lines.flatMap((line) => readLine(line, places))) }
  })
}

/** Reads a line of the patch, and advances the line numbers. */
function readLine(line: string, places: { old: number; new: number }): DiffLine[] {
  const text = line.slice(1)
  switch (line[0]) {
    case '-':
      return [{ kind: 'removed', text, index: places.old++ }]
    case '+':
      return [{ kind: 'added', text, index: places.new++ }]
    case ' ':
      places.old += 1
      return [{ kind: 'same', text, index: places.new++ }]
    // Such as "\ No newline at end of file".
    default:
      return []
  }
}

function wholeTexts(before: string, after: string): DiffHunk[] {
  const lines = [...linesOf('removed', before), ...linesOf('added', after)]
  return lines.length > 0 ? [{ skipped: 0, lines }] : []
}

function linesOf(kind: DiffLine['kind'], text: string): DiffLine[] {
  if (text === '') return []
  return text
    .replace(/\n$/, '')
    .split('\n')
    .map((line, index) => ({ kind, text: line, index }))
}

/** Marks the differing words. Removed lines that are followed by as many added ones are compared pair by pair. */
function markWords(lines: readonly DiffLine[]): DiffLine[] {
  const marked = [...lines]
  for (let start = 0; start < lines.length; start++) {
    const removed = countFrom(lines, start, 'removed')
    const added = countFrom(lines, start + removed, 'added')
    if (removed > 0 && removed === added && removed <= maxPairedLines) {
      for (let pair = start; pair < start + removed; pair++) {
        const words = compareWords(lines[pair]!.text, lines[pair + removed]!.text)
        if (!words) continue
        marked[pair] = { ...lines[pair]!, changed: words.removed }
        marked[pair + removed] = { ...lines[pair + removed]!, changed: words.added }
      }
    }
    start += Math.max(0, removed + added - 1)
  }
  return marked
}

function countFrom(lines: readonly DiffLine[], start: number, kind: DiffLine['kind']): number {
  let count = 0
  while (lines[start + count]?.kind === kind) count += 1
  return count
}

function compareWords(before: string, after: string): { removed: TextRange[]; added: TextRange[] } | undefined {
  if (Math.max(before.length, after.length) > maxMarkedLength) return undefined
  const parts = diffWordsWithSpace(before, after)
  const removed: TextRange[] = []
  const added: TextRange[] = []
  let [old, current, kept] = [0, 0, 0]
  for (const { value, added: isAdded, removed: isRemoved } of parts) {
    if (isRemoved) removed.push([old, (old += value.length)])
    else if (isAdded) added.push([current, (current += value.length)])
    else {
      old += value.length
      current += value.length
      kept += value.trim().length
    }
  }
  const length = Math.max(before.trim().length, after.trim().length)
  return kept < length * minKeptShare ? undefined : { removed, added }
}

/** Whether a text contains the file's name. */
export const namesFile = (text: string, path: string): boolean => text.includes(baseName(path))

/** The changes of a tool call, in the order in which it names the files. */
export function listChanges(content: readonly ToolCallContent[] | undefined): FileChange[] {
  return (content ?? []).filter((entry) => entry.type === 'diff').map(describeChange)
}
