/*
 * Turns the response to a file edit into hunks and the places to show. `fileChangeOfResponse`
 * compares the original text in the response with the file on disk and gives undefined when in
 * doubt. `v2ChangeOfResponse` tries that first, then falls back on the content or patch that the
 * response carries.
 */
import type { ToolCallLocation } from '@agentclientprotocol/sdk/unstable'
import { structuredPatch } from 'diff'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, listOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'

export interface Hunk {
  oldStart: number
  newStart: number
  lines: string[]
}

/** A change for receivers that apply patches themselves. */
export interface PatchChange {
  content: { type: 'file_change'; form: 'air' | 'v2'; operation: 'create' | 'update'; path: string; hunks: Hunk[] }[]
  locations: ToolCallLocation[]
}

const largestBytes = 1_048_576
const contextLines = 3
const diffTimeoutMs = 200

/**
 * Each line keeps its newline, so a last line without one differs from the same line with one. An
 * empty text gives no lines.
 */
const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+/g) ?? []
const isSmallText = (text: unknown): text is string => isText(text) && Buffer.byteLength(text) <= largestBytes
const changedNothing = ({ type, oldString, originalFile, content }: JsonRecord) =>
  type === undefined
    ? oldString === '' && originalFile === ''
    : type === 'update' && isText(content) && content === originalFile

function changeOf(form: 'air' | 'v2', isCreate: boolean, path: string, hunks: Hunk[]): PatchChange {
  return {
    content: [{ type: 'file_change', form, operation: isCreate ? 'create' : 'update', path, hunks }],
    locations: isCreate || hunks.length === 0 ? [{ path }] : hunks.map(({ newStart }) => ({ path, line: newStart })),
  }
}

/** A file's text; null when it is missing, undefined when its text would not give a true diff. */
export async function readSmallTextFile(path: string): Promise<string | null | undefined> {
  try {
    await using file = await openOutsideFile(path)
    const { size } = await file.stat()
    if (size > largestBytes) return undefined
    // Asking for one byte more than the size reveals a file that has grown since `stat`; one that
    // has shrunk gives fewer. Both end in undefined.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size + 1), 0, size + 1, 0)
    if (bytesRead !== size) return undefined
    // Invalid UTF-8 throws and so ends in undefined. `ignoreBOM` keeps a byte order mark in the
    // text, where `fileChangeOfResponse` checks for it.
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(buffer.subarray(0, size))
    return text.includes('\r') ? undefined : text
  } catch (err) {
    return isMissing(err) ? null : undefined
  }
}

/**
 * The lines that differ, with those around them. Compares only the middle, where the texts differ; undefined when that
 * takes too long.
 */
export function lineHunks(oldText: string | undefined, newText: string): Hunk[] | undefined {
  const after = linesOf(newText)
  // Undefined stands for a new file, where each line is an addition. An empty old text is compared
  // like any other.
  if (oldText === undefined) {
    const lines = after.map((line) => `+${line.replace(/\n$/, '')}`)
    return lines.length > 0 ? [{ oldStart: 0, newStart: 1, lines }] : []
  }
  const before = linesOf(oldText)
  const shorter = Math.min(before.length, after.length)
  let [first, last] = [0, 0]
  while (first < shorter && before[first] === after[first]) first++
  // Counting `first` in keeps the two ends from overlapping: when two equal lines become one, that
  // one is matched from the front only.
  while (first + last < shorter && before.at(-1 - last) === after.at(-1 - last)) last++
  const skipped = Math.max(0, first - contextLines)
  const middle = (lines: string[]) => lines.slice(skipped, lines.length - Math.max(0, last - contextLines)).join('')
  const patch = structuredPatch('', '', middle(before), middle(after), '', '', {
    context: contextLines,
    timeout: diffTimeoutMs,
  })
  // Line numbers count from the start of the middle, so `skipped` is added back: 1 becomes 7 in
  // that example. A timeout gives no patch, hence undefined.
  return patch?.hunks.map(({ oldStart, newStart, lines }) => ({
    oldStart: oldStart + skipped,
    newStart: newStart + skipped,
    lines,
  }))
}

/** The change as the file on disk has it now; undefined when that cannot be told for sure. */
export async function fileChangeOfResponse(given: unknown, form: 'air' | 'v2'): Promise<PatchChange | undefined> {
  const response = recordOf(given) ?? {}
  const path = textOf(response.filePath)
  const isCreate = response.type === 'create'
  const before = !isCreate && isSmallText(response.originalFile) ? response.originalFile : undefined
  if (!path || changedNothing(response) || (!isCreate && before === undefined)) return undefined
  const now = await readSmallTextFile(path)
  // A created file must still hold what the response wrote. For an update the text on disk is what
  // gets compared, so it includes later edits.
  if (!isText(now) || now.startsWith('\uFEFF') || (isCreate && now !== response.content)) return undefined
  const hunks = lineHunks(before, now)
  // An empty list passes this check and gives a change without hunks; only undefined means that no
  // diff was made.
  return hunks && changeOf(form, isCreate, path, hunks)
}

/** The exact change, or else what the response itself says. */
export async function v2ChangeOfResponse(given: unknown): Promise<PatchChange> {
  const exact = await fileChangeOfResponse(given, 'v2')
  if (exact) return exact
  const response = recordOf(given) ?? {}
  const path = textOf(response.filePath)
  if (!path || changedNothing(response)) return { content: [], locations: [] }
  if (response.type === 'create') {
    // Content that is too large or no text still reports the creation, with the path but no hunks.
    return changeOf('v2', true, path, (isSmallText(response.content) && lineHunks(undefined, response.content)) || [])
  }
  const hunks = recordsOf(response.structuredPatch).map(({ oldStart, newStart, lines }) => ({
    oldStart: finiteNumberOf(oldStart) ?? 1,
    newStart: finiteNumberOf(newStart) ?? 1,
    lines: listOf(lines).filter(isText),
  }))
  return changeOf('v2', false, path, hunks)
}
