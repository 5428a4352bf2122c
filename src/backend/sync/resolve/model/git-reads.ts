/*
 * Runs the git reads behind the model's look-ups and keeps their output short. Revisions pass
 * refuseOptionLike before git is started, line ranges are made valid or refused in words, and
 * capLines cuts long output and says so in a last line. A bad range comes back as text in brackets
 * that the model can read, while a refused revision or a failing git command rejects.
 */
import { refuseOptionLike, literalPathspec } from '#backend/git/process/safe-arguments.ts'
import type { UnmergedEntry } from '#backend/repos/facade/sync-ports.ts'
import type { ConflictGitPort } from '../conflicts/conflict.ts'

/** What a model may look up while it decides a conflict. Limits and bad ranges are told in the answer. */

interface LineRange {
  /** From 1, and both are meant. */
  startLine?: number
  endLine?: number
}

interface Reading {
  signal?: AbortSignal
}

const maxLines = 1000
const maxCommits = 100

type LineSlice =
  | { ok: true; content: string }
  | { ok: false; reason: 'invalid-range' | 'out-of-range'; total: number; startLine?: number; endLine?: number }

/**
 * NaN and the infinities count as not given, so they leave that end of the range open.
 */
const bound = (value: number | undefined) => (Number.isFinite(value) ? value : undefined)

export function sliceLines(text: string, from?: number, to?: number): LineSlice {
  const [startLine, endLine] = [bound(from), bound(to)]
  if (startLine === undefined && endLine === undefined) return { ok: true, content: text }
  const lines = text.split('\n')
  const endsWithNewline = lines.at(-1) === ''
  // The empty piece after a final newline isn't a line: "a\nb\n" has two, not three.
  if (endsWithNewline) lines.pop()
  const total = lines.length
  const refuse = (reason: 'invalid-range' | 'out-of-range'): LineSlice => ({
    ok: false,
    reason,
    total,
    startLine,
    endLine,
  })
  if (startLine !== undefined && endLine !== undefined && startLine > endLine) return refuse('invalid-range')
  // A start below 1 is raised to 1, but one past the end is refused. An empty text has no lines,
  // so any range in it is out of range.
  const first = Math.max(1, startLine ?? 1)
  if (first > total) return refuse('out-of-range')
  const last = Math.min(total, Math.max(1, endLine ?? total))
  return { ok: true, content: lines.slice(first - 1, last).join('\n') + (endsWithNewline ? '\n' : '') }
}

const rangeText = ({ startLine, endLine }: LineRange) => `${startLine ?? 'start'}-${endLine ?? 'end'}`

const invalidRange = (range: LineRange) => `[Invalid range: ${rangeText(range)} (startLine must be <= endLine).]`

function capLines(text: string, limit: number, note: string): string {
  const lines = text.split('\n')
  // A final newline doesn't count as a line, so 1000 lines that end with one still pass a limit of
  // 1000.
  const count = lines.at(-1) === '' ? lines.length - 1 : lines.length
  return count > limit ? `${lines.slice(0, limit).join('\n')}\n[${note}]` : text
}

export async function readFileAtRef(
  git: ConflictGitPort,
  ref: string,
  path: string,
  { startLine, endLine, fullContent = false, signal }: LineRange & Reading & { fullContent?: boolean } = {},
): Promise<string> {
  refuseOptionLike(ref)
  // Git gives the whole file and the range is cut out here, so a refusal can name the real number
  // of lines.
  const slice = sliceLines(await git.exec(['show', `${ref}:${path}`], { signal }), startLine, endLine)
  if (!slice.ok) {
    return slice.reason === 'invalid-range'
      ? invalidRange(slice)
      : `[Range out of bounds: file has ${slice.total} lines, requested ${rangeText(slice)}.]`
  }
  if (fullContent) return slice.content
  return capLines(
    slice.content,
    maxLines,
    'Output capped at 1000 lines. Use startLine/endLine to read other regions of the file.',
  )
}

export const listUnmergedEntries = (git: ConflictGitPort, { signal }: Reading = {}): Promise<UnmergedEntry[]> =>
  git.unmergedEntries(signal)

export async function blameLines(
  git: ConflictGitPort,
  path: string,
  { startLine, endLine, ref, signal }: LineRange & Reading & { ref?: string } = {},
): Promise<string> {
  refuseOptionLike(ref)
  const [from, to] = [bound(startLine), bound(endLine)]
  if (from !== undefined && to !== undefined && from > to) return invalidRange({ startLine: from, endLine: to })
  // Git counts lines from 1 and takes whole numbers: 0 becomes 1, and 2.7 becomes 2.
  const line = (value: number) => Math.max(1, Math.trunc(value))
  // An open end stays empty: a start of 9 alone gives "9,", which git reads as up to the end of
  // the file. An end of 5 alone gives "1,5".
  const range =
    from === undefined && to === undefined ? [] : ['-L', `${line(from ?? 1)},${to === undefined ? '' : line(to)}`]
  const args = ['blame', '--porcelain', ...range, ...(ref ? [ref] : []), '--', path]
  // The porcelain format adds header lines to the source lines, so the cap is reached with fewer
  // than 1000 lines of the file.
  return capLines(
    await git.exec(args, { signal }),
    maxLines,
    'Output capped at 1000 lines. Use startLine/endLine to inspect other regions.',
  )
}

interface LogOptions extends Reading {
  maxCount?: number
  format?: string
  diffFilter?: string
  /** A revision or a range. */
  ref?: string
  path?: string
}

export async function logCommits(
  git: ConflictGitPort,
  { maxCount, format, diffFilter, ref, path, signal }: LogOptions = {},
): Promise<string> {
  refuseOptionLike(ref)
  // Keeps the count between 1 and 100: 500 becomes 100, 0 becomes 1, and a missing count is 100.
  const count = Math.trunc(Math.min(maxCommits, Math.max(1, bound(maxCount) ?? maxCommits)))
  const args = ['log', format ? `--format=${format}` : '--oneline', '-n', `${count}`]
  if (diffFilter) args.push(`--diff-filter=${diffFilter}`)
  if (ref) args.push(ref)
  // The separator is there even without a path, so git can't take the revision for a file name. A
  // literal pathspec keeps characters such as "*" from matching other files.
  args.push('--', ...(path ? [literalPathspec(path)] : []))
  // A format with several lines for a commit can pass the limit although the count is bounded, so
  // the output is cut by lines too.
  return capLines(
    await git.exec(args, { signal }),
    maxCommits,
    'Output capped at 100 commits. Use path to scope to a file or refine the ref range.',
  )
}
