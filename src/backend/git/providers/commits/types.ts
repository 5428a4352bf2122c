import type { GitDiffShortStat } from '#backend/git/parsers/diff-stats.ts'
import type { GitReflog } from '#backend/git/parsers/reflog.ts'
import type { GitPriority } from '#backend/git/process/run-options.ts'
import type { _GitCommit } from '#backend/git/records/commit.ts'
import type { _GitFileChange } from '#backend/git/records/file-change.ts'
import type { _GitContributor } from './contributor.ts'

export type CommitOrdering = 'date' | 'author-date' | 'topo'

export interface AuthorFilter {
  name?: string
  email?: string
}

export interface Exclusions {
  /** The refs whose history is left out. */
  refs: readonly string[]
}

export interface LogFilters {
  all?: boolean
  authors?: readonly AuthorFilter[]
  /** 0 is none. */
  limit?: number
  /** False leaves merges out. */
  merges?: boolean | 'first-parent'
  ordering?: CommitOrdering
  since?: string
  excluding?: Exclusions
}

export interface PathLogOptions {
  /** Letters of `--diff-filter`. */
  filters?: readonly string[]
  /** The history of these lines alone. */
  range?: { startLine: number; endLine: number }
  /** Follows the file across renames. */
  renames?: boolean
}

export interface LogOptions extends LogFilters {
  until?: string
  /** The `cursor` of the page before. */
  cursor?: string
  /** Each commit's files with their line counts, and its `stats`. */
  includeFiles?: boolean
  /** The `stats` alone, which is cheaper. */
  includeStats?: boolean
  path?: PathLogOptions & { pathspec: string }
  priority?: GitPriority
}

export interface GitLog {
  repoPath: string
  /** The commits by sha, in git's order. */
  commits: Map<string, _GitCommit>
  count: number
  limit: number
  hasMore: boolean
  /** Where the next page begins. */
  cursor?: string
}

export interface LogShasOptions extends LogFilters {
  similarityThreshold?: number
  reverse?: boolean
  pathOrUri?: string
}

export interface PatchIdOptions {
  paths?: readonly string[]
  /** White space counts. */
  verbatim?: boolean
}

export type ReachabilityRef =
  | { refType: 'branch'; name: string; remote: boolean; current?: boolean }
  | { refType: 'tag'; name: string }

export interface ActivityOptions {
  ordering?: CommitOrdering
  all?: boolean
  limit?: number
  skip?: number
}

export interface NewCommitIdentity {
  name: string
  email: string
  date?: string | Date
}

export interface NewCommitOptions {
  message: string
  parents?: readonly string[]
  sign?: boolean
  author?: NewCommitIdentity
  committer?: NewCommitIdentity
}

/** Reads raise git's failure. */
export interface CommitsGitSubProvider {
  /** @uncalled */
  createCommitFromTree(repoPath: string, tree: string, options: NewCommitOptions, signal?: AbortSignal): Promise<string>

  /** The empty log before the first commit. */
  getLog(repoPath: string, rev?: string, options?: LogOptions, signal?: AbortSignal): Promise<GitLog>
  /** The empty log for a file that is not tracked. */
  getLogForPathCore(
    repoPath: string,
    path: string,
    ref?: string,
    options?: Omit<LogOptions, 'path'> & PathLogOptions,
    signal?: AbortSignal,
  ): Promise<GitLog>
  getLogShas(repoPath: string, ref?: string, options?: LogShasOptions, signal?: AbortSignal): Promise<readonly string[]>
  /** With its message, parents and files. Undefined for a commit that isn't here. */
  getCommit(repoPath: string, rev: string, signal?: AbortSignal): Promise<_GitCommit | undefined>
  getCommitFiles(repoPath: string, sha: string, signal?: AbortSignal): Promise<_GitFileChange[]>
  getCommitDates(
    repoPath: string,
    ref: string,
    signal?: AbortSignal,
  ): Promise<{ authorDate: Date; committerDate: Date } | undefined>
  /** What each commit changed against its first parent. */
  getCommitStats(
    repoPath: string,
    shas: readonly string[],
    signal?: AbortSignal,
  ): Promise<Map<string, GitDiffShortStat>>
  /** Undefined for an empty reflog. */
  getIncomingActivity(repoPath: string, options?: ActivityOptions, signal?: AbortSignal): Promise<GitReflog | undefined>
  getContributors(repoPath: string, rev?: string, signal?: AbortSignal): Promise<_GitContributor[]>

  getCommitCount(
    repoPath: string,
    rev: string,
    options?: { excluding?: Exclusions },
    signal?: AbortSignal,
  ): Promise<number>
  /** Counts, for a range `A...B`, the commits only in A, and those only in B. */
  getLeftRightCommitCount(
    repoPath: string,
    range: string,
    options?: { authors?: readonly AuthorFilter[]; excludeMerges?: boolean },
    signal?: AbortSignal,
  ): Promise<{ left: number; right: number }>
  /** False also for a revision that does not exist. */
  isAncestorOf(repoPath: string, ancestor: string, descendant: string, signal?: AbortSignal): Promise<boolean>
  /** The commits that no remote-tracking ref contains. */
  filterUnpublishedShas(
    repoPath: string,
    shas: readonly string[],
    options?: { priority?: GitPriority },
    signal?: AbortSignal,
  ): Promise<Set<string>>
  getCommitReachability(
    repoPath: string,
    sha: string,
    signal?: AbortSignal,
  ): Promise<{ refs: ReachabilityRef[] } | undefined>
  getInitialCommitSha(repoPath: string, signal?: AbortSignal): Promise<string | undefined>

  /**
   * Finds the patch ids, by sha, of a list of commits or a range. Undefined for more commits than `limit`, and where
   * this git can't tell.
   */
  getCommitPatchIds(
    repoPath: string,
    commits: readonly string[] | string,
    options?: PatchIdOptions & { limit?: number },
    signal?: AbortSignal,
  ): Promise<Map<string, string> | undefined>
  getDiffPatchId(
    repoPath: string,
    from: string,
    to: string,
    options?: PatchIdOptions,
    signal?: AbortSignal,
  ): Promise<string | undefined>
  getShallowBoundary(repoPath: string, signal?: AbortSignal): Promise<Set<string>>
}
