/*
 * Answers how far a task's branch has come compared with its target. The repository is looked up
 * by id and opened only if its path is trusted; a missing repository or branch gives undefined.
 * The distance to the target then decides the next question: with commits of its own, their log is
 * read for the oldest date, and without any, the repository is asked whether the branch has
 * landed.
 */
import { branchRevision } from '#backend/repos/facade/branch-revision.ts'
import { withinBudget } from '#backend/repos/facade/read-budget.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { measureDistance } from './previews.ts'

/** How far the branch of a task has come. */
export interface TaskSyncFacts {
  /** Commits that its target lacks. */
  ahead: number
  /** All of them are on its upstream. */
  pushed: boolean
  /** Undefined when that can't be told. */
  landedInBase: boolean | undefined
  /** When the oldest of them was written, in milliseconds. */
  firstCommitAt?: number
  /**
   * Additions plus deletions, so 10 added and 4 removed lines give 14. Both counts are absent when
   * no diff was measured.
   */
  linesChanged?: number
  filesChanged?: number
}

export const createTaskSyncFacts =
  ({ lib, db }: { lib: GitLibrary; db: Pick<AppDatabase, 'getRepos'> }) =>
  async ({ repoId, branch: name }: { repoId: string; branch: string }): Promise<TaskSyncFacts | undefined> => {
    const path = db.getRepos().find(({ id }) => id === repoId)?.path
    if (path === undefined || !lib.isPathTrusted(path)) return undefined
    const repository = await lib.open(path)
    const branch = await repository.branches.getBranch(name)
    if (!branch) return undefined

    const { target, ahead, diff } = await measureDistance(repository, undefined, name)
    // Without a target there is nothing to compare with, so whether it landed stays open.
    if (!target) return { ahead: 0, pushed: false, landedInBase: undefined }
    const { upstream } = branch
    const landing =
      ahead > 0 ? undefined : await withinBudget((signal) => repository.landed.findUnlandedOf(name, target, signal))
    // A branch that is ahead is known not to have landed: `landing` is undefined then and
    // `landedInBase` becomes false. With `ahead` 0, a missing or 'unknown' answer leaves it
    // undefined.
    const isKnown = ahead > 0 || (landing !== undefined && landing.is !== 'unknown')
    const ownCommits = async () =>
      repository.commits.getLog(`${await branchRevision(repository, target)}..${branch.refName}`, { limit: 0 })
    // A log that can't be read costs only `firstCommitAt`; the other facts are still answered.
    const log = ahead > 0 ? await ownCommits().catch(() => undefined) : undefined
    const written = Array.from(log?.commits.values() ?? [], ({ authorDate }) => authorDate.getTime())
    return {
      ahead,
      pushed: ahead > 0 && upstream !== undefined && !upstream.missing && upstream.state.ahead === 0,
      landedInBase: isKnown ? landing?.is === 'landed' : undefined,
      ...(written.length > 0 && { firstCommitAt: Math.min(...written) }),
      ...(diff && { linesChanged: diff.additions + diff.deletions, filesChanged: diff.files }),
    }
  }
