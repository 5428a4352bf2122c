import { StringDelimiterIterator } from '#common/collections/iterators.ts'
import { splitPathPair, unquotePath } from './path-quoting.ts'

export const fileHeaderStart = 'diff --git '

/** Where each file's section of a diff begins. No line of a hunk can look like this: it begins with its marker. */
export function findSectionStarts(diff: string): number[] {
  const starts = diff.startsWith(fileHeaderStart) ? [0] : []
  const marker = `\n${fileHeaderStart}`
  for (let at = diff.indexOf(marker); at >= 0; at = diff.indexOf(marker, at + 1)) starts.push(at + 1)
  return starts
}

export const splitFileSections = (diff: string): string[] =>
  findSectionStarts(diff).map((start, index, starts) => diff.slice(start, starts[index + 1]))

/** A file's section, cut before its first `@@` line. The header keeps its last line break. */
export function splitSection(section: string): { header: string; hunks: string } {
  const end = section.indexOf('\n@@ -') + 1 || section.length
  return { header: section.slice(0, end), hunks: section.slice(end) }
}

/** `originalPath` equals `path` unless the file was renamed or copied. */
export function readDiffFileHeader(header: string): { path: string; originalPath: string } | undefined {
  let newPath, oldPath, target, source, bothSides: string | undefined
  for (const line of new StringDelimiterIterator(header, '\n')) {
    if (line.startsWith('@@ ') || line === 'GIT binary patch') break
    const [, marker, value = ''] = /^(\+\+\+|---|(?:rename|copy) (?:to|from)|diff --git) (.*)$/s.exec(line) ?? []
    if (marker === '+++') newPath = sidePath(value, 'b/')
    else if (marker === '---') oldPath = sidePath(value, 'a/')
    else if (marker?.endsWith('to')) target = unquotePath(value)
    else if (marker?.endsWith('from')) source = unquotePath(value)
    else if (marker) bothSides ??= value
  }
  const path = newPath ?? target ?? oldPath
  if (path !== undefined) return { path, originalPath: source ?? oldPath ?? path }
  return bothSides === undefined ? undefined : readBothSides(bothSides)
}

/** Git ends the line with a tab when the name holds a blank. */
function sidePath(text: string, prefix: string): string | undefined {
  return text === '/dev/null' ? undefined : withoutPrefix(unquotePath(text.replace(/\t$/, '')), prefix)
}

const withoutPrefix = (path: string, prefix: string) => (path.startsWith(prefix) ? path.slice(prefix.length) : path)

/** Names may hold blanks, so the line can be cut safely only where its halves name the same file. */
function readBothSides(text: string): { path: string; originalPath: string } | undefined {
  const middle = (text.length - 1) / 2
  const [left, right] = [withoutPrefix(text.slice(0, middle), 'a/'), withoutPrefix(text.slice(middle + 1), 'b/')]
  if (left === right && text[middle] === ' ') return { path: unquotePath(left), originalPath: unquotePath(left) }
  const pair = splitPathPair(text, text.includes('"') ? ' ' : ' b/')
  if (!pair) return undefined
  return {
    path: text.includes('"') ? withoutPrefix(pair[1], 'b/') : pair[1],
    originalPath: withoutPrefix(pair[0], 'a/'),
  }
}

export interface HunkRange {
  count: number
  /** Lines are counted from 1. An empty range starts at the line before it. */
  position: { start: number; end: number }
}

/** `func` is the text after the ranges, by which git says where in the file the hunk is. */
export function parseHunkHeader(line: string): { previous: HunkRange; current: HunkRange; func: string } | undefined {
  const match = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@ ?(.*)$/s.exec(line)
  if (!match) return undefined
  const range = (start = '', count = '1'): HunkRange => ({
    count: Number(count),
    position: { start: Number(start), end: Number(start) + Math.max(Number(count) - 1, 0) },
  })
  return { previous: range(match[1], match[2]), current: range(match[3], match[4]), func: match[5]! }
}
