import { failureOutput } from '#backend/git/errors/failure-output.ts'
import { degradeTo } from '#backend/git/providers/degrade.ts'
import type { GitPausedOperationStatus } from '#backend/git/providers/paused-operations/types.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { sparingHiddenEdits } from './hidden-edits.ts'
import { runGit } from './run-git.ts'

/**
 * Some files count as changed right after their checkout, for example those with line ends that their attributes don't allow.
 * Git then puts all changes aside for a rebase, refuses to begin, and can neither go on nor abort.
 */
export const isUnbegun = ({ type, incoming, onto }: GitPausedOperationStatus): boolean =>
  type === 'rebase' && incoming.sha === undefined && onto === undefined

/**
 * What git had put aside for a merge or rebase that it then refused is in the files and in the index again. Git resets the
 * files when it refuses a merge, and again they are reset here.
 */
export const givingBackChanges = <Result>(
  lib: GitLibrary,
  repo: RepositoryHandle,
  work: () => Promise<Result>,
): Promise<Result> =>
  sparingHiddenEdits(lib, repo, () =>
    work().catch(async (err: unknown) => {
      // Whatever fails here, the changes are in the stash.
      await giveBack(lib, repo, failureOutput(err).stderr).catch(degradeTo(undefined, 'givingBackChanges'))
      throw err
    }),
  )

async function giveBack(lib: GitLibrary, repo: RepositoryHandle, stderr: string): Promise<void> {
  const paused = await repo.pausedOps.getPausedOperationStatus({ force: true })
  if (paused?.autostash && isUnbegun(paused)) await repo.pausedOps.abortPausedOperation({ quit: true })
  else if (paused || !/^Your changes are safe in the stash/m.test(stderr)) return
  const { stdout } = await runGit(lib, repo.path, ['rev-parse', 'refs/stash', 'refs/stash^', 'HEAD'])
  const [changes, base, head] = stdout.split('\n') as [string, string, string]
  // Git had merged after all, and failed later, as at a submodule. The files of the stash would take that back.
  if (base !== head) return
  // A stash is not applied over files that count as changed.
  const readTree = (...args: string[]) =>
    runGit(lib, repo.path, ['-c', 'submodule.recurse=false', 'read-tree', ...args])
  await readTree('--reset', '-u', changes)
  await readTree('-m', `${changes}^2`)
  await repo.stash.deleteStash('stash@{0}', changes)
}
