import { posix } from 'node:path'
import { isZeroSha } from '#common/git/revisions.ts'
import type { GitChangeLetter } from '#backend/git/records/file-change.ts'
import { parseHunkHeader, readDiffFileHeader, type HunkRange } from './diff-header.ts'
import { splitPathPair, unquotePath } from './path-quoting.ts'

interface LineRange {
  startLine: number
  endLine: number
}

/** A file as a log lists it after a commit's fields. */
export interface LogFileItem {
  path: string
  /** Absent where git was asked for the names alone. */
  status?: GitChangeLetter
  originalPath?: string
  additions?: number
  deletions?: number
  range?: LineRange
  originalRange?: LineRange
  mode?: string
  /** The commits of a submodule. */
  oid?: string
  previousOid?: string
}

const submoduleMode = '160000'

/** The lines of `--summary`. */
export function parseSummaryLines(text: string): LogFileItem[] {
  return text.split('\n').flatMap((line): LogFileItem[] => {
    const [, moved, names] = /^ ?(rename|copy) (.*)$/s.exec(line) ?? []
    if (names) return [{ ...parseRenameText(names.replace(/ \(\d+%\)\s*$/, '')), status: moved === 'copy' ? 'C' : 'R' }]
    const [, verb, path] = /^ ?(create|delete) mode \d+ (.*)$/s.exec(line) ?? []
    return path ? [{ path: unquotePath(path), status: verb === 'create' ? 'A' : 'D' }] : []
  })
}

/** Git's notation of a rename: `old => new`, with braces around what differs unless a name needs quotes. */
export function parseRenameText(text: string): { path: string; originalPath?: string } {
  const [, prefix, before, after, suffix] =
    (!text.includes('"') && /^(.*\/|)\{(.*) => (.*)\}(\/.*|)$/s.exec(text)) || []
  if (prefix !== undefined) {
    const whole = (part = '') => posix.join(prefix, part, suffix ?? '').replace(/^\//, '')
    return { path: whole(after), originalPath: whole(before) }
  }
  const pair = splitPathPair(text, ' => ')
  return pair ? { path: pair[1], originalPath: pair[0] } : { path: unquotePath(text) }
}

/** The lines of `--name-only`. */
export const parseFileNames = (text: string): LogFileItem[] =>
  text
    .split('\n')
    .filter(Boolean)
    .map((line) => ({ path: unquotePath(line) }))

/** The lines of `--raw --numstat`, without `-z`. Git prints all of the first kind, then the second in the same order. */
export function parseChangeLines(text: string): LogFileItem[] {
  const files: LogFileItem[] = []
  let counted = 0
  for (const line of text.split('\n')) {
    const [first = '', second, third] = line.split('\t')
    if (second === undefined) continue
    if (first.startsWith(':')) files.push(parseRawLine(first, unquotePath(second), third && unquotePath(third)))
    else {
      // A binary file has dashes for its counts.
      const counts = { additions: Number(first) || 0, deletions: Number(second) || 0 }
      Object.assign(files[counted++] ?? {}, counts)
    }
  }
  return files
}

function parseRawLine(facts: string, firstPath: string, secondPath: string | undefined): LogFileItem {
  const [oldMode, newMode, previousOid = '', oid, status = 'M'] = facts.slice(1).split(' ')
  const mode = status === 'D' ? oldMode : newMode
  return {
    path: secondPath ?? firstPath,
    status: status[0] as GitChangeLetter,
    mode,
    ...(secondPath !== undefined && { originalPath: firstPath }),
    ...(mode === submoduleMode && { oid, previousOid: isZeroSha(previousOid) ? undefined : previousOid }),
  }
}

/** The file of a patch, with the lines that its first hunk covers. */
export function parsePatchFile(text: string): LogFileItem[] {
  const patch = text.trimStart()
  const header = patch.startsWith('diff --git ') ? readDiffFileHeader(patch) : undefined
  if (!header) return []
  const hunk = parseHunkHeader(/\n(@@ .*)/.exec(patch)?.[1] ?? '')
  return [{ path: header.path, status: 'M', range: lineRange(hunk?.current), originalRange: lineRange(hunk?.previous) }]
}

const lineRange = (range: HunkRange | undefined): LineRange | undefined =>
  range?.position.start && range.count ? { startLine: range.position.start, endLine: range.position.end } : undefined
