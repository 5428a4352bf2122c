import type { WorktreeSignals } from '#common/git/worktree-summary.ts'
import type {
  PrLaunchInput,
  PrLaunchState,
  WorktreeCreateAnswer,
  WorktreeCreateRequest,
  WorktreeDeleteOptions,
  WorktreeEntry,
  WorktreeFromBranchRequest,
  WorktreeRecreateAnswer,
} from '#common/git/worktrees.ts'

/** Making and deleting worktrees. */
export interface WorktreeSignatures {
  'git.worktreeSignals': (worktreePath: string) => WorktreeSignals
  'git.discoverWorktrees': (repoPath: string, repoId: string) => WorktreeEntry[]
  /** With a `mode`, the branch exists already; without one, it is created. */
  'git.createWorktree': (
    repoPath: string,
    repoId: string,
    params: WorktreeCreateRequest | (WorktreeFromBranchRequest & Required<Pick<WorktreeFromBranchRequest, 'mode'>>),
  ) => WorktreeCreateAnswer
  'git.recreateWorktree': (
    repoPath: string,
    repoId: string,
    worktreeId: string,
    options?: { restore?: boolean },
  ) => WorktreeRecreateAnswer
  'git.deleteWorktree': (
    repoPath: string,
    repoId: string,
    worktreePath: string,
    options?: WorktreeDeleteOptions,
  ) => void
  'app.getPrLaunchState': (input: PrLaunchInput, options?: { fetch?: 'cached' | 'fresh' }) => PrLaunchState | null
}
