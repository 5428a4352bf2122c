import { _GitCommit, type GitCommitIdentity, type GitIdentityUser } from '#backend/git/records/commit.ts'
import { _GitFileChange } from '#backend/git/records/file-change.ts'
import type { GitCommitFileset, GitCommitStats } from '#backend/git/records/fileset.ts'
import type { LogFileItem } from './log-files.ts'

interface RecordWithFiles {
  /** Separated by blanks. */
  parents?: string
  files?: LogFileItem[]
}

export function logRecordToFileset(record: RecordWithFiles, repoPath: string, pathspec?: string): GitCommitFileset {
  // Git lists no files for a merge, which does not mean that it changed none.
  const isUnlistedMerge = record.files?.length === 0 && !pathspec && record.parents?.includes(' ')
  const files = isUnlistedMerge ? undefined : record.files?.map((item) => logFileToChange(item, repoPath))
  return pathspec ? { filtered: { files, pathspec } } : { files }
}

export function logFileToChange(item: LogFileItem, repoPath: string): _GitFileChange {
  const { path, status = 'M', originalPath, additions, deletions, range, mode, oid, previousOid } = item
  const isCounted = additions !== undefined || deletions !== undefined
  return new _GitFileChange({
    repoPath,
    path,
    status,
    originalPath,
    stats: isCounted ? { additions: additions ?? 0, deletions: deletions ?? 0, changes: 0 } : undefined,
    range: range && { ...range, startCharacter: 1, endCharacter: 1 },
    mode,
    submodule: oid === undefined ? undefined : { oid, previousOid },
  })
}

type Stashes = ReadonlyMap<string, _GitCommit>

export interface StashParents {
  /** For `git log --stdin`. */
  stdin: string | undefined
  /** Each stash by its own sha, and by those of its index and untracked-files commits. */
  stashes: Map<string, _GitCommit>
  /** From such a commit to its stash. */
  remappedIds: Map<string, string>
}

const stashIdLength = 9

/** Lets a log read the commits that belong to a stash together with it. @uncalled */
export function prepareStashParents(given: Stashes | { stashes: Stashes } | undefined): StashParents {
  const source = given && 'stashes' in given ? given.stashes : given
  const stashes = new Map(source)
  const remappedIds = new Map<string, string>()
  const ids: string[] = []
  for (const stash of source?.values() ?? []) {
    ids.push(stash.sha)
    for (const parent of stash.parents.slice(1)) {
      remappedIds.set(parent, stash.sha)
      if (stashes.has(parent)) continue
      stashes.set(parent, stash)
      ids.push(parent)
    }
  }
  return { stdin: ids.map((id) => `${id.slice(0, stashIdLength)}\n`).join('') || undefined, stashes, remappedIds }
}

/** Dates are in seconds. */
export interface StashLogRecord extends RecordWithFiles {
  sha: string
  stashName: string
  /** The reflog's subject, which `git stash store` can set apart from the commit's. */
  summary: string
  commitSubject: string
  authorDate: string
  committedDate: string
  stats?: GitCommitStats
}

/** No branch name holds a colon. */
const stashSubject = /^(WIP on|On) ([^:]+):\s*(.*)$/s

export function stashRecordToCommit(record: StashLogRecord, repoPath: string, user: GitIdentityUser | undefined) {
  const text = record.summary.trim()
  const [, kind, , part] = stashSubject.exec(text) ?? []
  const message = !kind ? text : !part ? 'WIP' : kind === 'On' ? part : `WIP: ${part}`
  const identity = (seconds: string): GitCommitIdentity => ({
    name: user?.name ?? '',
    email: user?.email,
    date: new Date(Number(seconds) * 1000),
    current: true,
  })
  return new _GitCommit({
    repoPath,
    sha: record.sha,
    author: identity(record.authorDate),
    committer: identity(record.committedDate),
    summary: message.split('\n', 1)[0]!,
    parents: record.parents?.split(' ').filter(Boolean) ?? [],
    message,
    fileset: logRecordToFileset(record, repoPath),
    stats: record.stats,
    stashName: record.stashName,
    stashOnRef: stashSubject.exec(record.commitSubject)?.[2],
  })
}
