import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { GitLibrary } from '../library/git-library.ts'

interface Repository {
  id: string
  path: string
}

/** A store that keeps something under the name of a branch, or names one. */
export interface BranchFacts {
  /** All, or those among some. */
  listBranches(repo: Repository, among?: readonly string[]): Promise<Iterable<string>>
  /** What the new name has already stays. */
  renameBranch(repo: Repository, from: string, to: string): Promise<void>
}

/** Merge targets, bases, marks and times of activity, in the repository itself. */
export const keysInRepository = (lib: GitLibrary): BranchFacts => ({
  listBranches: ({ path }) => lib.forRepo(path).branches.listBranchesWithKeys(),
  renameBranch: ({ path }, from, to) => lib.forRepo(path).branches.moveBranchKeys(from, to),
})

/** What worktrees, tasks and planned places work on, or were started from. */
export const branchesInDatabase = (db: AppDatabase): BranchFacts => ({
  listBranches: async ({ id }, among) => db.listStoredBranches(id, among),
  renameBranch: async ({ id }, from, to) => db.renameStoredBranch(id, from, to),
})
