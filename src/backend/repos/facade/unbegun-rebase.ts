import { readDotGitFile } from '#backend/git/providers/paused-operations/markers.ts'
import type { GitPausedOperationStatus } from '#backend/git/providers/paused-operations/types.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { runGit } from './run-git.ts'

/**
 * Some files count as changed right after their checkout, for example those with line ends that their attributes don't allow.
 * Git then puts all changes aside for a rebase, refuses to begin, and can neither go on nor abort.
 */
export const isUnbegun = ({ type, incoming, onto }: GitPausedOperationStatus): boolean =>
  type === 'rebase' && incoming.sha === undefined && onto === undefined

/** What a rebase that never began had put aside is in the files and in the index again. */
export async function givingBackChanges<Result>(
  lib: GitLibrary,
  repo: RepositoryHandle,
  rebase: () => Promise<Result>,
): Promise<Result> {
  try {
    return await rebase()
  } catch (err) {
    const paused = await repo.pausedOps.getPausedOperationStatus({ force: true }).catch(() => undefined)
    if (paused && isUnbegun(paused)) await giveBack(lib, repo)
    throw err
  }
}

async function giveBack(lib: GitLibrary, repo: RepositoryHandle): Promise<void> {
  const { uri } = await lib.provider.config.getGitDir(repo.path)
  const read = (folder: string) => readDotGitFile(uri, [folder, 'autostash'])
  const changes = (await read('rebase-merge')) ?? (await read('rebase-apply'))
  // That puts the changes into the stash, where they stay if they can't be given back.
  await repo.pausedOps.abortPausedOperation({ quit: true })
  if (!changes) return
  // A stash is not applied over files that count as changed.
  const readTree = (...args: string[]) =>
    runGit(lib, repo.path, ['-c', 'submodule.recurse=false', 'read-tree', ...args])
  await readTree('--reset', '-u', changes)
  await readTree('-m', `${changes}^2`)
  await repo.stash.deleteStash('stash@{0}', changes)
}
