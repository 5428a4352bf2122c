import type { GitDiffShortStat } from '#backend/git/parsers/diff-stats.ts'
import type { GitResult } from '#backend/git/process/run-options.ts'
import type { _GitFileChange } from '#backend/git/records/file-change.ts'
import type { CommitOrdering } from '../commits/types.ts'

export type RangeNotation = '..' | '...'

export interface GitDiff {
  contents: string
  from: string
  to: string
  notation: RangeNotation | undefined
}

export interface DiffOptions {
  /** Literal, and as many as need be. An empty list answers nothing. */
  paths?: readonly string[]
  /** Paths that may be absolute; only without `paths`. */
  uris?: readonly string[]
  /** Lines around a change; 3 by default. */
  context?: number
  renames?: boolean
  similarityThreshold?: number
  notation?: RangeNotation
  /** Names the content of each file by its id in full. */
  fullIds?: boolean
  /** An index to compare in place of the worktree's own. */
  index?: { env: NodeJS.ProcessEnv }
  errors?: 'throw'
}

export interface FileDiffOptions {
  similarityThreshold?: number
  /** Letters of `--diff-filter`. */
  filters?: readonly string[]
  encoding?: string
}

/** Without a revision, the file in the working tree. */
export interface FileAtRevision {
  repoPath: string
  path: string
  rev?: string
}

/** `to` may be a range, the working tree's or the staged revision. Without `from`, a commit is compared with its parent. */
export interface DiffGitSubProvider {
  getDiff(
    repoPath: string,
    to: string,
    from?: string,
    options?: DiffOptions,
    signal?: AbortSignal,
  ): Promise<GitDiff | undefined>
  getChangedFilesCount(
    repoPath: string,
    to?: string,
    from?: string,
    options?: { errors?: 'throw'; uris?: readonly string[]; includeUntracked?: boolean },
    signal?: AbortSignal,
  ): Promise<GitDiffShortStat | undefined>
  /** The files of `git diff REF1 [REF2]` with status and line counts. Raises git's failure. */
  getDiffStatus(
    repoPath: string,
    ref1OrRange: string,
    ref2?: string,
    options?: { renames?: boolean },
    signal?: AbortSignal,
  ): Promise<_GitFileChange[]>
  /** What to compare instead, where the failure came from a repository without commits or from a root commit. */
  getEmptyTreeRetry(
    repoPath: string,
    ref1OrRange: string,
    ref2: string | undefined,
    failure: unknown,
  ): Promise<{ ref1OrRange: string; ref2?: string } | undefined>

  diff(
    repoPath: string,
    path: string,
    ref1: string | undefined,
    ref2?: string,
    options?: FileDiffOptions & { linesOfContext?: number; renames?: boolean; originalPath?: string },
    signal?: AbortSignal,
  ): Promise<GitResult>
  /** The working file against the given text, without context. */
  diffContents(
    repoPath: string,
    path: string,
    rev: string,
    contents: string,
    options?: FileDiffOptions,
  ): Promise<string>
  /** The next step in a file's history after `rev`. */
  getNextComparisonUris(
    repoPath: string,
    path: string,
    rev: string | undefined,
    skip?: number,
    options?: { ordering?: CommitOrdering },
  ): Promise<{ current: FileAtRevision; next: FileAtRevision } | undefined>

  /** @uncalled */
  openDiffTool(
    repoPath: string,
    path: string,
    options?: { tool?: string; staged?: boolean; ref1?: string; ref2?: string },
  ): Promise<void>
  /** @uncalled */
  openDirectoryCompare(repoPath: string, ref1: string, ref2?: string, tool?: string): Promise<void>
}
