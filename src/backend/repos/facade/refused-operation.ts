import { failureText } from '#backend/git/errors/failure-output.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import type { GitPausedOperationStatus } from '#backend/git/providers/paused-operations/types.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { withHint } from '../errors/reason-mappings.ts'
import { toGitCommandError } from '../errors/to-git-command-error.ts'
import { sparingHiddenEdits } from './hidden-edits.ts'
import { createGitExecPort, type GitExecPort } from './run-git.ts'
import { giveBackStashed, takeBackFiles, unwrittenFile } from './unwritten-files.ts'

/**
 * Some files count as changed right after their checkout, for example those with line ends that their attributes don't allow.
 * Git then puts all changes aside for a rebase, refuses to begin, and can neither go on nor abort.
 */
export const isUnbegun = ({ type, incoming, onto }: GitPausedOperationStatus): boolean =>
  type === 'rebase' && incoming.sha === undefined && onto === undefined

interface Incoming {
  ref: string
  how: 'merge' | 'rebase'
}

/**
 * What a merge or rebase that fails has written is taken back, and what git had put aside for it is in the files and in the
 * index again. Git resets the files when it refuses a merge, and again they are reset here.
 */
export const leavingFilesWhole = <Result>(
  lib: GitLibrary,
  repo: RepositoryHandle,
  /** None when an operation goes on. */
  incoming: Incoming | undefined,
  work: () => Promise<Result>,
): Promise<Result> =>
  sparingHiddenEdits(lib, repo, () =>
    work().catch(async (err: unknown) => {
      // Whatever fails here, the changes are in the stash.
      const restoring = restoreFiles(lib, repo, incoming, failureText(err))
      throw namingStashed(lib, repo, err, await restoring.catch(goOnWithout('giving the files back')))
    }),
  )

/** The failure, with the files whose changes it has left in the stash. */
export function namingStashed(
  lib: GitLibrary,
  repo: RepositoryHandle,
  err: unknown,
  [path, ...others]: readonly string[] = [],
): unknown {
  if (path === undefined) return err
  const { message } = toGitCommandError(err, repo.path, lib.untrustedLocations)
  const files = others.length === 0 ? `'${path}'` : `'${path}' and other files`
  return commandFailed(withHint(message, `Your changes to ${files} are in the stash`))
}

/** Answers the files whose changes stay in the stash. */
async function restoreFiles(
  lib: GitLibrary,
  repo: RepositoryHandle,
  incoming: Incoming | undefined,
  output: string,
): Promise<string[] | undefined> {
  const port = createGitExecPort(lib, repo.path, ['-c', 'submodule.recurse=false'])
  const isHalfWritten = unwrittenFile.test(output)
  const paused = await repo.pausedOps.getPausedOperationStatus({ force: true })
  // A rebase that has no steps yet can't go on, but once it has left its branch only an abort leads back there. Any other
  // operation can go on, also one that had been waiting before.
  const hasLeft =
    paused?.onto !== undefined && (await repo.refs.validateReference('HEAD', { force: true })) === paused.onto
  if (!incoming || (paused && (incoming.how === 'merge' || paused.type !== 'rebase' || paused.steps || hasLeft))) {
    const to = paused?.commit?.sha
    if (isHalfWritten && to) await takeBackFiles(port, { from: `${to}^`, to, head: 'HEAD', output })
    return undefined
  }
  const [, stashed] = /^Created autostash: (\w+)/m.exec(output) ?? []
  const isGivenBack = /^Applied autostash/m.test(output)
  if (isGivenBack && !isHalfWritten) return undefined
  if (paused) await repo.pausedOps.abortPausedOperation({ quit: true })
  // Where git ended before it gave them back, it would forget them at the next merge.
  else if (stashed)
    await port.exec(isGivenBack ? ['stash', 'store', '--message', 'autostash', stashed] : ['merge', '--quit'])

  const { ref, how } = incoming
  if (isHalfWritten && !(await repo.commits.isAncestorOf(ref, 'HEAD'))) {
    const range = how === 'merge' ? await findMerged(repo, port, ref) : { from: 'HEAD', to: ref }
    // A file that can't be written now, either, is no reason to keep the changes back.
    await takeBackFiles(port, { ...range, head: 'HEAD', output }).catch(
      goOnWithout('files that could not be taken back'),
    )
  }
  if (!stashed) return undefined
  const [changes, base, head] = (await port.exec(['rev-parse', stashed, `${stashed}^`, 'HEAD'])).split('\n')
  // Git had merged after all, and failed later, as at a submodule. The files of the stash would take that back.
  if (!changes || !base || base !== head) return undefined
  // A stash is not applied over files that count as changed.
  const left = await giveBackStashed(port, repo.path, changes, output)
  const isIndexBack = await port
    .exec(['read-tree', '--reset', `${changes}^2`])
    .then(() => true, goOnWithout('the index as it was'))
  if (isIndexBack && left.length === 0) await repo.stash.deleteStash('stash@{0}', changes)
  return left
}

/** A git that can't predict the merge brings into the files at most what the other side has changed. */
async function findMerged(
  repo: RepositoryHandle,
  port: GitExecPort,
  ref: string,
): Promise<{ from: string; to: string }> {
  const [head, tip] = await repo.refs.resolveCommits(['HEAD', ref])
  const prediction = head && tip ? await repo.branches.getPotentialMergeConflicts(head, tip) : undefined
  if (prediction && prediction.status !== 'error' && prediction.treeOid) return { from: 'HEAD', to: prediction.treeOid }
  return { from: (await port.exec(['merge-base', 'HEAD', ref])).trim(), to: ref }
}
