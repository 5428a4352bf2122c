import type { GitConflictFile } from '#backend/git/parsers/tree-entries.ts'
import type { GitRunOptions } from '#backend/git/process/run-options.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'

/** Merged over the operation's own options. */
export type WriteRunOptions = Omit<GitRunOptions, 'cwd' | 'errors' | 'encoding'>

/** A conflict is an answer: the operation stays paused. */
export type OperationResult = { conflicted: false } | { conflicted: true; conflicts: GitConflictFile[] }

export interface CommitOptions {
  all?: boolean
  allowEmpty?: boolean
  amend?: boolean
  signoff?: boolean
  /** Sign the commit also where the repository's settings don't ask for it. */
  sign?: boolean
  author?: string
  date?: string
}

interface MergeOptions {
  fastForward?: boolean | 'only'
  squash?: boolean
  noCommit?: boolean
  /** The first line of the commit's message; git's own names the branch that is checked out. */
  message?: string
  /** What the person's settings for the branch add. */
  flags?: readonly string[]
  /** For a merge that nobody watches: it fails rather than replace an ignored file or stash unsaved changes. */
  spareLocalFiles?: boolean
}

export interface RebaseOptions {
  /** On unless false. */
  autoStash?: boolean
  interactive?: boolean
  /** A command that rewrites the list of steps. */
  editor?: string
  /** The list is read by a program, so git must not reorder or abbreviate it. */
  programmaticEditor?: boolean
  autosquash?: boolean
  /** A commit that changes nothing any more is left out, where an interactive rebase would stop and ask. */
  dropEmpty?: boolean
  /** Replays merge commits, too. */
  keepMerges?: boolean
  /** A command that writes commit messages. */
  messageEditor?: string
  updateRefs?: boolean
  onto?: string
  branch?: string
}

export interface FetchOptions {
  /** Fetches this branch's upstream alone. */
  branch?: _GitBranch
  /** With `branch`: also fast-forwards it. Is called where a worktree has it checked out, with the revision to go to. */
  pull?: (worktreePath: string, revision: string) => Promise<void>
  /** With `pull`: once it is aborted, the branch stays where it is, whatever is still fetched. */
  pullSignal?: AbortSignal
  remote?: string
  all?: boolean
  prune?: boolean
  /** Only together with `remote`. */
  refspecs?: readonly string[]
  preserveFetchHead?: boolean
}

export interface PullOptions {
  tags?: boolean
  rebase?: boolean
  fastForward?: 'only'
  /** A ref of this repository, in place of the branch on the remote. A rebase then drops nothing that was dropped there. */
  from?: string
}

export interface PushTarget {
  remote: string
  /** The local branch. */
  branch: string
  remoteBranch: string
  /** Pushed in place of the branch's tip. */
  sha?: string
  /** Replaces the remote branch, but only while it points here; empty: only while it does not exist. */
  expectedRemoteSha?: string
  setUpstream?: boolean
}

export interface OperationsGitSubProvider {
  checkout(
    repoPath: string,
    ref: string,
    options?: { createBranch?: string; noTracking?: boolean },
    run?: WriteRunOptions,
  ): Promise<void>
  /** From the index, unless a side of a conflict or a revision is given. Paths are literal. */
  restore(
    repoPath: string,
    paths: string | readonly string[],
    options?: { side?: 'ours' | 'theirs'; ref?: string },
    run?: WriteRunOptions,
  ): Promise<void>
  reset(
    repoPath: string,
    rev: string,
    options?: { mode?: 'soft' | 'mixed' | 'hard' | 'keep' | 'merge' },
    run?: WriteRunOptions,
  ): Promise<void>

  commit(repoPath: string, message: string, options?: CommitOptions, run?: WriteRunOptions): Promise<void>
  cherryPick(
    repoPath: string,
    revs: readonly string[],
    options?: { edit?: boolean; noCommit?: boolean },
    run?: WriteRunOptions,
  ): Promise<OperationResult>
  merge(repoPath: string, ref: string, options?: MergeOptions, run?: WriteRunOptions): Promise<OperationResult>
  rebase(repoPath: string, upstream: string, options?: RebaseOptions, run?: WriteRunOptions): Promise<OperationResult>
  revert(
    repoPath: string,
    refs: readonly string[],
    options?: { editMessage?: boolean },
    run?: WriteRunOptions,
  ): Promise<OperationResult>

  fetch(repoPath: string, options?: FetchOptions, run?: WriteRunOptions): Promise<void>
  pull(repoPath: string, options?: PullOptions, run?: WriteRunOptions): Promise<void>
  push(repoPath: string, target: PushTarget, run?: WriteRunOptions): Promise<void>
}
