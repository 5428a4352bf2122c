import { runGit } from '#backend/repos/facade/run-git.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import type { GitServiceParts } from '#backend/repos/service/parts.ts'

/** Commits that are on no branch get the one that their worktree had, or one of a similar name where that is taken. */
export async function giveCommitsABranch(
  { lib, logger }: Pick<GitServiceParts, 'lib' | 'logger'>,
  repo: RepositoryHandle,
  sha: string,
  branch: string,
): Promise<void> {
  const onlyThere = ['rev-list', '-n1', sha, '--not', '--branches', '--tags', '--remotes', '--']
  if ((await runGit(lib, repo.path, onlyThere)).stdout === '') return
  const isTaken = await repo.refs.validateReference(`refs/heads/${branch}`, { force: true })
  const keptAs = isTaken ? `${branch}-detached-${sha.slice(0, 7)}` : branch
  await repo.branches.createBranch(keptAs, sha, { noTracking: true })
  logger.warn('commits of a worktree that were on no branch have one now', { repoPath: repo.path, sha, keptAs })
}
