import type { _GitBranch } from './branch.ts'

/** One entry of git's list of worktrees. */
export interface GitWorktree {
  /** The main worktree, which git lists first. */
  isDefault: boolean
  type: 'bare' | 'detached' | 'branch'
  /** The repository that the list was read through. */
  repoPath: string
  uri: URL
  /** With forward slashes. */
  path: string
  /** The reason, where one was given. */
  locked: boolean | string
  prunable: boolean | string
  /** All zeros on an unborn branch, absent in a bare repository. */
  sha?: string
  branch?: _GitBranch
  /** The branch that is checked out. It is known also for an unborn branch, which the list of branches lacks. */
  branchName?: string
}
