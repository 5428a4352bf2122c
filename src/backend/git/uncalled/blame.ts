/*
 * Turns the output of an incremental git blame into a model of lines, commits and authors.
 * `readBlameEntries` yields one entry per run of lines, and `addBlameEntry` merges each into a
 * `GitBlame` that starts out empty and is changed in place. Entries of one commit must be added in
 * the order git prints them, since only the first describes the commit. `sliceBlame` then narrows
 * the result to a range of lines.
 */
import { AsyncIterableDelimiterIterator } from '#common/collections/iterators.ts'
import { uncommittedRevision } from '#common/git/revisions.ts'
import {
  _GitCommit,
  createCommitIdentity,
  type GitCommitIdentity,
  type GitCommitLine,
  type GitIdentityUser,
} from '../records/commit.ts'
import { _GitFileChange } from '../records/file-change.ts'
import { unquotePath } from '../parsers/path-quoting.ts'

/** A run of lines from one commit. Git tells about a commit only with its first run. Times are in milliseconds. */
export interface BlameEntry {
  sha: string
  originalLine: number
  line: number
  lineCount: number
  author?: string
  authorEmail?: string
  authorTime?: number
  authorTimeZone?: string
  committer?: string
  committerEmail?: string
  committerTime?: number
  committerTimeZone?: string
  summary?: string
  previousSha?: string
  previousPath?: string
  path: string
}

export interface BlameAuthor {
  name: string
  lineCount: number
  current?: true
}

export interface GitBlame {
  repoPath: string
  /**
   * Keyed by the author's name alone, so two addresses under one name count as one author.
   */
  authors: Map<string, BlameAuthor>
  commits: Map<string, _GitCommit>
  /** Line 1 stands at index 0. It has holes while git is still running. */
  lines: GitCommitLine[]
}

export const createEmptyBlame = (repoPath: string): GitBlame => ({
  repoPath,
  authors: new Map(),
  commits: new Map(),
  lines: [],
})

const withoutBrackets = (email: string) => email.trim().replace(/^<(.*)>$/s, '$1')

/**
 * Maps the first word of a line to the fields it fills. Git gives times in seconds, hence the
 * factor of 1000.
 */
const fieldReaders = new Map<string, (value: string) => Partial<BlameEntry>>([
  ['author', (author) => ({ author })],
  ['author-mail', (email) => ({ authorEmail: withoutBrackets(email) })],
  ['author-time', (seconds) => ({ authorTime: Number(seconds) * 1000 })],
  ['author-tz', (authorTimeZone) => ({ authorTimeZone })],
  ['committer', (committer) => ({ committer })],
  ['committer-mail', (email) => ({ committerEmail: withoutBrackets(email) })],
  ['committer-time', (seconds) => ({ committerTime: Number(seconds) * 1000 })],
  ['committer-tz', (committerTimeZone) => ({ committerTimeZone })],
  ['summary', (summary) => ({ summary })],
  [
    'previous',
    (value) => {
      // The value is a sha, a blank and a path. Only the first blank separates them, as the path
      // may contain more.
      const blank = value.indexOf(' ')
      return blank < 0 ? {} : { previousSha: value.slice(0, blank), previousPath: unquotePath(value.slice(blank + 1)) }
    },
  ],
])

/** Reads `git blame --incremental` while it runs. */
export async function* readBlameEntries(chunks: AsyncIterable<string>): AsyncGenerator<BlameEntry> {
  // The entry being read. While it is undefined, the next line with a blank is taken for the
  // header of a new one.
  let entry: Omit<BlameEntry, 'path'> | undefined
  for await (const text of new AsyncIterableDelimiterIterator(chunks, '\n')) {
    const blank = text.indexOf(' ')
    // A line of a single word, such as `boundary`, has no value to store.
    if (blank < 0) continue
    const word = text.slice(0, blank)
    const value = text.slice(blank + 1)
    if (!entry) {
      const [originalLine = 0, line = 0, lineCount = 0] = value.split(' ').map(Number)
      entry = { sha: word, originalLine, line, lineCount }
    } else if (word === 'filename') {
      // `filename` is the last line of an entry, so the entry is complete only here. One that is
      // cut off earlier is never yielded.
      yield { ...entry, path: unquotePath(value) }
      entry = undefined
    } else Object.assign(entry, fieldReaders.get(word)?.(value))
  }
}

/** Lines that are not committed yet are the current user's, at the time when the file was last changed. */
export function addBlameEntry(
  entry: BlameEntry,
  { repoPath, authors, commits, lines }: GitBlame,
  currentUser: GitIdentityUser | undefined,
  modifiedTimeMs: number | undefined,
): void {
  // The first run creates the commit and later runs reuse it, because they lack the author, dates
  // and summary.
  const commit = commits.get(entry.sha) ?? createBlamedCommit(entry, repoPath, currentUser, modifiedTimeMs)
  commits.set(entry.sha, commit)
  countLines(authors, commit.author, commit.author.name ? entry.lineCount : 0)

  // A later run may come without `previous`, so the sha is then taken from the file stored with
  // the commit.
  const previousSha = entry.previousSha ?? commit.file?.previousSha
  for (let offset = 0; offset < entry.lineCount; offset++) {
    const line = { sha: entry.sha, previousSha, originalLine: entry.originalLine + offset, line: entry.line + offset }
    commit.lines.push(line)
    lines[line.line - 1] = line
  }
}

function createBlamedCommit(
  entry: BlameEntry,
  repoPath: string,
  user: GitIdentityUser | undefined,
  modifiedTimeMs = 0,
) {
  const { sha, path, previousPath, previousSha, summary = '' } = entry
  // For uncommitted lines what git printed is ignored: the name is the user's, or empty if
  // unknown, and the date falls back to the epoch without a modified time.
  const identity = (name = '', email?: string, timeMs = 0): GitCommitIdentity =>
    sha === uncommittedRevision
      ? { name: user?.name ?? '', email: user?.email, date: new Date(modifiedTimeMs), current: true }
      : createCommitIdentity(name, email, timeMs, user)
  // The previous path counts as an original path only if it differs, that is, if the file was
  // renamed.
  const originalPath = previousPath === path ? undefined : previousPath
  const file = new _GitFileChange({ repoPath, path, status: 'M', originalPath, previousSha })
  return new _GitCommit({
    repoPath,
    sha,
    author: identity(entry.author, entry.authorEmail, entry.authorTime),
    committer: identity(entry.committer, entry.committerEmail, entry.committerTime),
    summary,
    parents: [],
    fileset: { filtered: { files: [file], pathspec: path } },
  })
}

/**
 * Adds to the author's existing entry in place. `current` is kept from the first commit seen under
 * that name.
 */
function countLines(authors: GitBlame['authors'], { name, current }: GitCommitIdentity, count: number): void {
  const author = authors.get(name) ?? { name, lineCount: 0, current }
  author.lineCount += count
  authors.set(name, author)
}

/** The blame of some lines, counted from 1 with both ends included. The author of most lines comes first. */
export function sliceBlame(blame: GitBlame, { startLine, endLine }: { startLine: number; endLine: number }): GitBlame {
  // An empty blame, or a range that covers every line, returns the same object and not a copy.
  if (blame.lines.length === 0 || (startLine === 1 && endLine >= blame.lines.length)) return blame
  const slice = { ...createEmptyBlame(blame.repoPath), lines: blame.lines.slice(startLine - 1, endLine) }
  for (const [sha, commit] of blame.commits) {
    const lines = commit.lines.filter(({ line }) => line >= startLine && line <= endLine)
    // A commit without a line in the range is left out, and so adds nothing to its author.
    if (lines.length === 0) continue
    slice.commits.set(sha, commit.with({ lines }))
    countLines(slice.authors, commit.author, lines.length)
  }
  // A `Map` iterates in insertion order, so it is rebuilt from the sorted pairs.
  slice.authors = new Map([...slice.authors].sort(([, a], [, b]) => b.lineCount - a.lineCount))
  return slice
}
