import { structuredPatch } from 'diff'
import { recordOf } from '#common/json/read.ts'
import { isToolUpdate, type ToolCallContent, type ToolCallLocation } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/**
 * A changed file in an update. Agents report an edit of a large file with the whole text before and after it. The log
 * keeps only the changed regions with some lines around them, and of a change that is still too large only where it
 * happened.
 */

type Diff = Extract<ToolCallContent, { type: 'diff' }>
type WholeDiff = Diff & { oldText: string }

const trimFromLength = 16_384
const contextLines = 3
/**
 * Texts of at least this length are compared line by line when changes are scattered, so that no unchanged beginning or
 * end can be cut off.
 */
const diffFromBytes = 256 * 1024
const maxStoredBytes = 1024 * 1024
/**
 * The most changed lines for such a comparison. With more it would block the event loop for longer than the saved space
 * is worth.
 */
const maxEditedLines = 500

/** The entry as the log keeps it; the same object when there is nothing to trim. */
export function storedForm(entry: SessionUpdate): SessionUpdate {
  if (entry.type === 'permission_request') {
    const shaped = shapeContent(entry.toolCall.content)
    return shaped ? { ...entry, toolCall: { ...entry.toolCall, content: shaped.content } } : entry
  }
  if (entry.type !== 'session_update') return entry
  const { update } = entry
  if (!isToolUpdate(update)) return entry
  const shaped = shapeContent(update.content)
  if (!shaped) return entry
  const locations = update.locations?.length ? update.locations : shaped.locations
  return { ...entry, update: { ...update, content: shaped.content, locations } }
}

interface ShapedContent {
  content: ToolCallContent[]
  /** The place of each diff: first of the kept ones, then of those that were left out. */
  locations: ToolCallLocation[]
}

function shapeContent(content: ToolCallContent[] | null | undefined): ShapedContent | null {
  if (!Array.isArray(content)) return null
  const kept: { entry: ToolCallContent; location: ToolCallLocation | null }[] = []
  const dropped: ToolCallLocation[] = []
  let changed = false

  for (const entry of content) {
    if (entry.type !== 'diff') {
      kept.push({ entry, location: null })
      continue
    }
    const pieces = isLargeDiff(entry) ? trimDiff(entry) : null
    if (!pieces) {
      kept.push({ entry, location: { path: entry.path } })
      continue
    }
    changed = true
    if (pieces.length === 0) dropped.push({ path: entry.path })
    for (const { line, ...texts } of pieces) {
      kept.push({ entry: { ...entry, ...texts }, location: { path: entry.path, ...(line && { line }) } })
    }
  }
  if (!changed) return null

  const fallbackPath = kept.find(({ location }) => location)?.location?.path ?? dropped[0]?.path ?? ''
  return {
    content: kept.map(({ entry }) => entry),
    locations: [...kept.map(({ location }) => location ?? { path: fallbackPath }), ...dropped],
  }
}

function isLargeDiff(entry: Diff): entry is WholeDiff {
  if (recordOf(entry._meta)?.kind !== 'update') return false
  if (typeof entry.oldText !== 'string' || typeof entry.newText !== 'string') return false
  return entry.oldText.length + entry.newText.length > trimFromLength
}

interface DiffPiece {
  oldText: string
  newText: string
  /** The line of the new text at which the piece begins. */
  line?: number
}

/**
 * The parts of a diff that the log keeps. Null when it can stay as it is; an empty list when it is too large for any
 * part.
 */
function trimDiff({ oldText, newText }: WholeDiff): DiffPiece[] | null {
  if (oldText === newText) return [{ oldText: '', newText: '' }]
  const pieces = changedRegions(oldText, newText)
  if (pieces.reduce((bytes, piece) => bytes + bytesOf(piece), 0) > maxStoredBytes) return []
  const [only, ...others] = pieces
  const isWhole = others.length === 0 && only?.oldText === oldText && only.newText === newText
  return isWhole ? null : pieces
}

function changedRegions(oldText: string, newText: string): DiffPiece[] {
  const oldLines = linesOf(oldText)
  const newLines = linesOf(newText)
  const shorter = Math.min(oldLines.length, newLines.length)
  let atStart = 0
  while (atStart < shorter && oldLines[atStart] === newLines[atStart]) atStart += 1
  let atEnd = 0
  while (atEnd < shorter - atStart && oldLines.at(-1 - atEnd) === newLines.at(-1 - atEnd)) atEnd += 1

  const whole = { oldText, newText }
  if (atStart <= contextLines && atEnd <= contextLines && bytesOf(whole) <= diffFromBytes) return [whole]

  const skipped = Math.max(0, atStart - contextLines)
  const cutOff = Math.max(0, atEnd - contextLines)
  const middleOf = (lines: string[]) => lines.slice(skipped, lines.length - cutOff).join('')
  const middle = { oldText: middleOf(oldLines), newText: middleOf(newLines) }
  const patch = structuredPatch('', '', middle.oldText, middle.newText, '', '', {
    context: contextLines,
    maxEditLength: maxEditedLines,
  })
  if (!patch) return [{ ...middle, line: skipped + 1 }]
  return patch.hunks.map(({ lines, newStart }) => ({
    oldText: sideOf(lines, '-'),
    newText: sideOf(lines, '+'),
    line: skipped + newStart,
  }))
}

/** The lines of a text with their line ends, so that joining them gives the text again. */
const linesOf = (text: string) => text.split(/(?<=\n)/)

/** One side of a hunk: the lines that both sides share, and those marked as its own. */
function sideOf(hunkLines: string[], own: '-' | '+'): string {
  let text = ''
  hunkLines.forEach((line, index) => {
    if (line[0] !== ' ' && line[0] !== own) return
    const endsText = hunkLines[index + 1]?.startsWith('\\')
    text += endsText ? line.slice(1) : `${line.slice(1)}\n`
  })
  return text
}

const bytesOf = ({ oldText, newText }: DiffPiece) => Buffer.byteLength(oldText) + Buffer.byteLength(newText)
