import { diffArrays } from 'diff'
import { findMovedLines } from './find-quoted-lines.ts'

/** The first and the last line, from 1. Both are within the range. */
export interface LineRange {
  startLine: number
  endLine: number
}

/** Lines that are added or gone; a text that differs in more is another one. */
const maxEditLength = 2000

export const linesOf = (text: string): string[] => text.split(/\r?\n/)

/**
 * Where lines stand once `before` has become `after`: by what was added and removed around them, not by what they say, as
 * others may say the same. `isLeft`: some of them are still there. Otherwise it is what took their place. Undefined for texts
 * that have nothing to do with each other.
 */
export function followLines(
  before: readonly string[],
  after: readonly string[],
  { startLine, endLine }: LineRange,
): (LineRange & { isLeft: boolean }) | undefined {
  const changes = diffArrays([...before], [...after], { maxEditLength })
  if (!changes) return undefined
  const added: LineRange[] = []
  let left: LineRange | undefined
  let replaced: LineRange | undefined
  let [old, now] = [1, 1]
  for (const [index, change] of changes.entries()) {
    const { count } = change
    if (change.added) {
      added.push({ startLine: now, endLine: now + count - 1 })
      now += count
      continue
    }
    const first = Math.max(startLine, old)
    const last = Math.min(endLine, old + count - 1)
    if (change.removed) {
      if (first <= last && !replaced) {
        const next = changes[index + 1]
        const end = now + (next?.added ? next.count : 1) - 1
        const start = Math.min(now + first - old, end)
        replaced = { startLine: start, endLine: Math.min(start + endLine - startLine, end) }
      }
    } else {
      if (first <= last) left = { startLine: left?.startLine ?? now + first - old, endLine: now + last - old }
      now += count
    }
    old += count
  }
  if (left) return { ...left, isLeft: true }

  // Cut out in one place, and put in at another.
  const quoted = before.slice(startLine - 1, endLine)
  const isAdded = (line: number) => added.some((range) => range.startLine <= line && line <= range.endLine)
  const readAdded = (line: number) => (isAdded(line) ? after[line - 1] : undefined)
  const moved = findMovedLines({ quoted, startLine, endLine }, readAdded, after.length)
  if (moved) return { ...moved, isLeft: true }
  const at = replaced ?? { startLine, endLine }
  const clamp = (line: number) => Math.max(1, Math.min(line, after.length))
  return { startLine: clamp(at.startLine), endLine: clamp(at.endLine), isLeft: false }
}
