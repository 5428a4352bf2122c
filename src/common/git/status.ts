import type { SeenFile, SeenFiles } from './seen-files.ts'

/** A paused operation, by the git command that ends it. `am` applies a series of patches. */
export type PausedOperationType = 'rebase' | 'merge' | 'cherry-pick' | 'revert' | 'am'

export type ConflictKind =
  | 'both-modified'
  | 'both-added'
  | 'both-deleted'
  | 'added-by-us'
  | 'added-by-them'
  | 'deleted-by-us'
  | 'deleted-by-them'

/** The kind of each conflict, by git's two letters for an unmerged file. */
export const conflictKinds: Readonly<Record<string, ConflictKind | undefined>> = {
  UU: 'both-modified',
  AA: 'both-added',
  DD: 'both-deleted',
  AU: 'added-by-us',
  UA: 'added-by-them',
  DU: 'deleted-by-us',
  UD: 'deleted-by-them',
}

export type StatusFileKind = 'added' | 'modified' | 'deleted' | 'renamed' | 'copied' | 'type-changed'

export interface StatusFileEntry {
  path: string
  status: StatusFileKind
  /** The earlier path of a renamed or copied file. */
  oldPath?: string
  /** A staged file's mode and git's id of its content, as a `SeenFile` has it. */
  staged?: string | null
}

export interface ConflictedFile {
  path: string
  kind: ConflictKind
}

/** An untracked folder that is counted instead of listed. */
export interface UntrackedFolder {
  /** Ends in a slash. */
  path: string
  /** Null where the folder could not be listed. */
  fileCount: number | null
}

/** A file may be both staged and unstaged; a conflicted one is in neither list. */
export interface WorkingTreeStatus {
  staged: StatusFileEntry[]
  unstaged: StatusFileEntry[]
  untracked: string[]
  untrackedFolders: UntrackedFolder[]
  conflicted: ConflictedFile[]
  branch: string
  head: string | null
  detached: boolean
  upstream: string | null
  /** The configured upstream is gone. */
  upstreamMissing?: true
  ahead: number
  behind: number
  aheadOfBase: number | null
  operation?: PausedOperationType
}

export interface StatusAnswer extends WorkingTreeStatus {
  /** When the read began, in milliseconds. */
  readAt: number
  /** Deleted and discarded files can go to a trash. A server has none. */
  canTrash: boolean
}

/** `current` is git's "ours". */
export type ConflictSide = 'current' | 'incoming'

/** A merge, rebase, cherry-pick or revert that waits to be continued or aborted. */
export interface OperationStatus {
  type: PausedOperationType
  /** What is being brought in: a branch where git recorded one, else a commit. Of a rebase, the rebased branch. */
  incoming: string | null
  /** The commit that a rebase builds on. */
  onto?: string
  /** The commit at which it stopped. */
  commit?: { sha: string; message?: string }
  steps?: { current: number; total: number }
}

/** A conflict is an answer: the operation stays paused. */
export type OperationOutcome = { conflicted: false } | { conflicted: true; files: ConflictedFile[] }

export interface ConflictMarkerCheck {
  path: string
  state: 'markers' | 'clean' | 'unreadable'
}

export interface LastCommit {
  sha: string
  summary: string
  message: string
  author: string
  /** ISO time. */
  committedAt: string
}

export interface RemovalOptions {
  /** Deletes the present versions instead of moving them to the trash. */
  permanent?: boolean
  /** What the person saw. What has changed since stays, and is answered with `CHANGED_SINCE_SEEN`. */
  seen?: SeenFiles
}

export interface DiscardOptions extends RemovalOptions {
  /** `unstaged` goes back to the index; `staged` and `all` (the default) go back to the last commit. */
  kind?: 'unstaged' | 'staged' | 'all'
}

export interface CommitOptions {
  amend?: boolean
  /** What the person reviewed; the commit is refused when it no longer holds. */
  expected?: { stagedPaths: string[]; /** The commit to amend. */ headSha?: string; files?: readonly SeenFile[] }
}
