import { diffWordsWithSpace, structuredPatch } from 'diff'
import type { ToolCallContent } from '#common/session/acp.ts'
import { readOverwriteMark, type OverwriteMark } from '#common/session/overwrite-mark.ts'
import { baseName } from '#common/text/base-name.ts'

export type DiffContent = Extract<ToolCallContent, { type: 'diff' }>

/** What a tool call does to one file, or to a part of it. */
export interface FileChange {
  path: string
  /** Of a whole file that is written anew, what it held. */
  overwrites: OverwriteMark | undefined
  oldText: string
  newText: string
  added: number
  removed: number
  hunks: readonly DiffHunk[]
}

export interface DiffHunk {
  /** How many unchanged lines are left out before it. */
  skipped: number
  lines: readonly DiffLine[]
}

export interface DiffLine {
  kind: 'same' | 'added' | 'removed'
  text: string
  /** Its place in `oldText` for a removed line, else in `newText`. */
  index: number
  /** What differs from the line that it takes the place of. */
  changed?: readonly TextRange[]
}

export type TextRange = readonly [start: number, end: number]

const contextLines = 3
/** Milliseconds for which the page may stand still; a change that needs more shows as one text in place of another. */
const maxDiffTime = 80
/** Pairs of lines beyond are marked as a whole. */
const maxPairedLines = 60
/** Longer lines were written by no person. */
const maxMarkedLength = 1_000
/** Where less than this share of a line has stayed, marks inside it say nothing. */
const minKeptShare = 0.35

/** Rows leave the page and come back; the same content is compared once. */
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

/** Agents send the passage that they replace, whose last line mostly goes without its end. */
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

/** Moves the places on, past the line that it reads. */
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
    // "\ No newline at end of file"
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

/** Lines that were removed, with as many added behind them, are taken as the same lines in a new form. */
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

/** Whether a text says already which file it is. */
export const namesFile = (text: string, path: string): boolean => text.includes(baseName(path))

/** The changes of a tool call by file, in the order in which it names them. */
export function listChanges(content: readonly ToolCallContent[] | undefined): FileChange[] {
  return (content ?? []).filter((entry) => entry.type === 'diff').map(describeChange)
}
