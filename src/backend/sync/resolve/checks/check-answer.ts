/*
 * Checks that proposed resolutions cover a file's conflicts and carry no conflict markers, and
 * trims context that an answer repeats. `validateChunkResolutions` judges single decisions and can
 * compare them with the sides, while `findResidualMarkers` sees only a finished text and goes by
 * the order of its marker lines. Both collect messages and turn them into a result in the same
 * way.
 */
import type { ChunkResolution, ConflictMarker, FileConflict } from '../conflicts/conflict.ts'
import { isMarkerLine } from '../conflicts/marker-lines.ts'

export interface CheckIssue {
  severity: 'error'
  message: string
}

export type CheckResult = { valid: true } | { valid: false; issues: CheckIssue[] }

/**
 * An invalid result has at least one issue.
 */
const resultOf = (messages: readonly string[]): CheckResult =>
  messages.length === 0
    ? { valid: true }
    : { valid: false, issues: messages.map((message) => ({ severity: 'error', message })) }

/** Whether a list of decisions can take the place of a file's conflicts. */
export function validateChunkResolutions(
  chunks: readonly ChunkResolution[],
  { markers }: Pick<FileConflict, 'markers'>,
): CheckResult {
  const decided = new Set<number>()
  const messages: string[] = []
  for (const { markerIndex } of chunks) {
    // Each repeat is reported: the same index three times gives two messages.
    if (decided.has(markerIndex)) messages.push(`Duplicate markerIndex ${markerIndex}.`)
    decided.add(markerIndex)
  }
  // A conflict with a `userResolution` needs no decision, even if that is an empty string.
  for (const [index, { userResolution }] of markers.entries())
    if (userResolution === undefined && !decided.has(index)) messages.push(`Missing resolution for marker ${index}.`)
  for (const { markerIndex, strategy, content = '' } of chunks) {
    const marker = markers[markerIndex]
    if (strategy !== 'merged' || !marker) continue
    for (const line of findMarkerLines(content, marker))
      messages.push(`Marker ${markerIndex}: resolved content contains conflict marker "${line}".`)
  }
  return resultOf(messages)
}

/** A side may have a line of `=` below a heading, and keeps it. */
function findMarkerLines(content: string, { ours, base, theirs }: ConflictMarker): string[] {
  // Compared without surrounding whitespace, so a separator that was indented anew is still
  // recognised as the side's own. Opening and closing lines are reported even when a side has
  // them.
  const known = new Set([ours, base ?? '', theirs].flatMap((text) => text.split('\n')).map((line) => line.trim()))
  return content
    .split('\n')
    .filter(
      (line) =>
        isMarkerLine('opening', line) ||
        isMarkerLine('closing', line) ||
        ((isMarkerLine('separator', line) || isMarkerLine('base', line)) && !known.has(line.trim())),
    )
    .map((line) => line.trim())
}

export function findResidualMarkers(content: string): CheckResult {
  const found: number[] = []
  let isInside = false
  for (const [index, line] of content.split('\n').entries()) {
    const opens = isMarkerLine('opening', line)
    const closes = isMarkerLine('closing', line)
    // Separator and base lines count only after an opening line, since a row of `=` elsewhere may
    // underline a heading.
    if (opens || closes || (isInside && (isMarkerLine('separator', line) || isMarkerLine('base', line))))
      found.push(index + 1)
    // Lines of the other two kinds leave this as it is, so a base line and a separator in one
    // conflict are both found.
    if (opens || closes) isInside = opens
  }
  return resultOf(found.length > 0 ? [`Residual conflict markers found at line(s) ${found.join(', ')}.`] : [])
}

/** The content without the surrounding lines that it repeats; written as it is, they would stand there twice. */
export function stripRepeatedContext(content: string, contextBefore: string, contextAfter: string): string {
  let lines = content.split('\n')
  // Compares only as many lines as `a` has; `b` may be longer.
  const isSame = (a: readonly string[], b: readonly string[]) => a.every((line, index) => line === b[index])
  if (contextBefore !== '') {
    const before = contextBefore.split('\n')
    // The longest overlap is tried first, so a shorter one can't leave part of the repeat behind.
    // With `a`, `b` before and content `b`, `x`, two lines don't match but one does, and `x`
    // remains.
    for (let count = Math.min(before.length, lines.length); count > 0; count--)
      if (isSame(before.slice(-count), lines)) {
        lines = lines.slice(count)
        break
      }
  }
  if (contextAfter !== '') {
    const after = contextAfter.split('\n')
    // Mirrors the step above: the first lines after the conflict against the last of what is left.
    // If nothing is left, the loop doesn't run and the result is empty.
    for (let count = Math.min(after.length, lines.length); count > 0; count--)
      if (isSame(after.slice(0, count), lines.slice(-count))) {
        lines = lines.slice(0, -count)
        break
      }
  }
  return lines.join('\n')
}
