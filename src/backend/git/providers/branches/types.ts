import type { GitResult, GitRunOptions } from '#backend/git/process/run-options.ts'
import type { _GitBranch, BranchActivityKey, GitBranchMetadata } from '#backend/git/records/branch.ts'
import type { GitBranchReference } from '#backend/git/records/reference.ts'
import type { BranchBases } from '../bases/types.ts'
import type { PriorityOption } from '../refs/types.ts'
import type { BranchRenames } from './renames.ts'

export interface CurrentHead {
  /** During a rebase, the branch that is being rebased. */
  branch: string | undefined
  sha: string | undefined
  rebasing: boolean
}

export interface CurrentBranchReads {
  /** From git's files where they tell. The sha is read only when asked for; a failure is raised. */
  getCurrentHead(repoPath: string, options?: { sha?: boolean }, signal?: AbortSignal): Promise<CurrentHead>
  /** A detached HEAD has a stand-in name, and an unborn branch no sha. The upstream comes without counts. */
  getCurrentBranchReference(repoPath: string, signal?: AbortSignal): Promise<GitBranchReference | undefined>
  /** Not from the list of branches, so without counts against the upstream. */
  getCurrentBranch(repoPath: string, signal?: AbortSignal): Promise<_GitBranch | undefined>
}

export type BranchOrder = 'date:desc' | 'date:asc' | 'name:asc' | 'name:desc'

export interface BranchListOptions {
  /** A cursor asks for a list that is read now. There is only one page. */
  paging?: { cursor?: string }
  filter?: (branch: _GitBranch) => boolean
  sort?: boolean | { orderBy?: BranchOrder }
}

/** `ref` is the full name; `sha` is absent where that ref does not exist. */
export interface PushTargetRef {
  ref: string
  name: string
  sha: string | undefined
}

export interface BranchListReads {
  /** Without a name, the current branch. A remote branch is named with its remote. */
  getBranch(
    repoPath: string,
    name?: string,
    options?: { force?: boolean },
    signal?: AbortSignal,
  ): Promise<_GitBranch | undefined>
  getBranches(repoPath: string, options?: BranchListOptions, signal?: AbortSignal): Promise<{ values: _GitBranch[] }>
  /** @uncalled */
  branchesContainingCore(
    repoPath: string,
    commits: readonly string[],
    options?: { all?: boolean; remotes?: boolean; mode?: 'contains' | 'pointsAt'; name?: string },
    signal?: AbortSignal,
  ): Promise<GitResult>
  /** @uncalled */
  getPushTarget(
    repoPath: string,
    branch?: string,
    signal?: AbortSignal,
  ): Promise<{ known: false } | { known: true; push?: PushTargetRef; upstream?: PushTargetRef }>
  /** The names of a branch, checked against the configured remotes. `name` is without the remote. */
  branchRemoteNames(
    repoPath: string,
    branch: _GitBranch,
  ): Promise<{ name: string; remote?: string; upstream?: string; local?: true }>
}

export interface DefaultBranchReads {
  /**
   * Finds the default branch, such as `origin/main`. The remote is asked only when its `HEAD` is not known here, and
   * never with `local`.
   */
  getDefaultBranchName(
    repoPath: string,
    remote?: string,
    options?: PriorityOption & { local?: boolean },
    signal?: AbortSignal,
  ): Promise<string | undefined>
  /** From local data alone. Every ref that could change the answer is added to `dependsOn`. */
  getLocalDefaultBranchName(
    repoPath: string,
    dependsOn?: Set<string>,
    signal?: AbortSignal,
  ): Promise<string | undefined>
  /** `upstream`, `origin`, then the others. */
  getPreferredRemotes(repoPath: string, signal?: AbortSignal): Promise<string[]>
  setRemoteHeadIfMissing(repoPath: string, remote: string, runOptions?: GitRunOptions): Promise<void>
}

export interface BranchActivity {
  getBranchMetadataMap(repoPath: string): Promise<Map<string, GitBranchMetadata>>
  /** On the current branch, at most once in a while. Never fails. @uncalled */
  recordBranchActivity(repoPath: string, keys: readonly BranchActivityKey[]): Promise<void>
  onCurrentBranchAccessed(repoPath: string): Promise<void>
  onCurrentBranchModified(repoPath: string): Promise<void>
  onCurrentBranchAgentActivity(repoPath: string): Promise<void>
  clearBranchActivityStamps(repoPath: string, branch: string): void
}

/** Every branch write raises `BranchError`. */
export interface BranchWrites {
  createBranch(repoPath: string, name: string, startPoint: string, options?: { noTracking?: boolean }): Promise<void>
  /** A failure for one name does not keep the others from being deleted. */
  deleteLocalBranch(repoPath: string, names: string | readonly string[], options?: { force?: boolean }): Promise<void>
  deleteRemoteBranch(
    repoPath: string,
    names: string | readonly string[],
    remote: string,
    runOptions?: GitRunOptions,
  ): Promise<void>
  renameBranch(repoPath: string, oldName: string, newName: string): Promise<void>
  setUpstreamBranch(repoPath: string, branch: string, upstream: string | undefined): Promise<void>
  /** Forgets what Orvane stored about a branch, so that a new one of that name does not inherit it. */
  forgetDeletedBranch(repoPath: string, name: string): Promise<void>
}

export interface BranchesGitSubProvider
  extends
    CurrentBranchReads,
    BranchListReads,
    DefaultBranchReads,
    BranchActivity,
    BranchWrites,
    BranchRenames,
    BranchBases {}
