import { commandFailed } from '../errors/git-command-error.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { refusePaused } from './refuse-paused.ts'
import { runGit } from './run-git.ts'

/** Checks a branch out, unless that would leave commits behind that nothing else names. */
export async function switchBranch(lib: GitLibrary, repo: RepositoryHandle, name: string): Promise<void> {
  await refusePaused(repo)
  const onlyHere = ['rev-list', '-n1', 'HEAD', '--not', '--branches', '--tags', '--remotes', '--']
  if ((await runGit(lib, repo.path, onlyHere, { errors: 'ignore' })).stdout)
    throw commandFailed(`${repo.path} has commits that are on no branch. Create a branch for them first.`)
  await repo.operations.checkout(name)
}
