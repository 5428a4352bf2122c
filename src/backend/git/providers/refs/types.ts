import type { GitPriority } from '#backend/git/process/run-options.ts'
import type { GitRefTip, RefRecord } from '#backend/git/records/ref-record.ts'
import type { GitReference } from '#backend/git/records/reference.ts'

export interface PriorityOption {
  priority?: GitPriority
}

export interface RefWrites {
  /** With `expected`, only while the ref holds that sha, or, for `absent`, does not exist. */
  updateReference(
    repoPath: string,
    ref: string,
    newValue: string,
    options?: { expected?: string },
    signal?: AbortSignal,
  ): Promise<void>
  /** Refuses what is checked out anywhere. A branch's configuration goes with it. */
  deleteReference(repoPath: string, ref: string, options?: { expected?: string }, signal?: AbortSignal): Promise<void>
  fireReferenceChanged(repoPath: string, ref: string, isUpdate: boolean): void
}

export interface RefsGitSubProvider extends RefWrites {
  /** Branches, remote branches, tags and replacements. The same object until a ref changes. */
  getRefs(repoPath: string, signal?: AbortSignal, options?: { force?: boolean }): Promise<RefRecord[]>
  getRefTips(
    repoPath: string,
    options?: { include?: readonly ('heads' | 'remotes' | 'tags')[] },
    signal?: AbortSignal,
  ): Promise<GitRefTip[]>
  getMergeBase(
    repoPath: string,
    ref1: string,
    ref2: string,
    options?: PriorityOption & { forkPoint?: boolean; force?: boolean },
    signal?: AbortSignal,
  ): Promise<string | undefined>
  /** Newest first. Raises git's failure. */
  getReflogEntries(
    repoPath: string,
    ref: string,
    options?: PriorityOption & { grep?: string },
    signal?: AbortSignal,
  ): Promise<{ sha: string; message: string }[]>
  /** @uncalled */
  getReference(
    repoPath: string,
    ref: string,
    options?: { force?: boolean },
    signal?: AbortSignal,
  ): Promise<GitReference | undefined>
  /** The short name that a ref stands for; `HEAD` itself while it is detached. @uncalled */
  getSymbolicReferenceName(
    repoPath: string,
    ref: string,
    options?: PriorityOption,
    signal?: AbortSignal,
  ): Promise<string | undefined>
  /** A sha exists, but has no name. */
  getSymbolicReferenceNameOrMissing(
    repoPath: string,
    ref: string,
    options?: PriorityOption,
    signal?: AbortSignal,
  ): Promise<{ name: string | undefined; missing: boolean }>
  /** @uncalled */
  isValidReference(repoPath: string, ref: string, signal?: AbortSignal): Promise<boolean>
  /** The commit's full sha; with `relativePath`, the id of that file in it. */
  validateReference(
    repoPath: string,
    ref: string,
    options?: { relativePath?: string; force?: boolean },
    signal?: AbortSignal,
  ): Promise<string | undefined>
  /** The full shas of the commits that the revisions mean now, in their order. One process reads them all. */
  resolveCommits(repoPath: string, revisions: readonly string[], signal?: AbortSignal): Promise<(string | undefined)[]>
}
