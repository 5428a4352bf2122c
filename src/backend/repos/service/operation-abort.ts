import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { runGit } from '../facade/run-git.ts'

/** As git stashes for somebody who has told it no name. */
const stashAuthor = {
  GIT_AUTHOR_NAME: 'Orvane',
  GIT_AUTHOR_EMAIL: 'orvane@localhost',
  GIT_COMMITTER_NAME: 'Orvane',
  GIT_COMMITTER_EMAIL: 'orvane@localhost',
}

/**
 * Gives up what is paused. Git resets the files then, and with them what somebody wrote beside the operation: that is put
 * back. Where it doesn't fit the branch, it stays in the stash.
 */
export async function abortOperation(lib: GitLibrary, repo: RepositoryHandle): Promise<{ stashed: boolean }> {
  const edits = await stashEdits(lib, repo)
  await repo.pausedOps.abortPausedOperation()
  if (edits === undefined) return { stashed: false }
  const fits = await repo.stash.applyStash(edits).then(
    ({ conflicted }) => !conflicted,
    () => false,
  )
  if (!fits) return { stashed: true }
  // A stash that git has made meanwhile lies on top of it.
  const isDropped = await repo.stash.deleteStash('stash@{0}', edits).then(
    () => true,
    () => false,
  )
  return { stashed: !isDropped }
}

/** Stashes what an abort would take away and the operation hasn't brought. Index and working tree stay as they are. */
async function stashEdits(lib: GitLibrary, repo: RepositoryHandle): Promise<string | undefined> {
  const operation = await repo.pausedOps.getPausedOperationStatus({ force: true })
  if (!operation) return undefined
  const list = async (...args: string[]) => {
    const options = ['--name-only', '--no-renames', '--ignore-submodules', '-z']
    const { stdout } = await runGit(lib, repo.path, [args[0]!, ...options, ...args.slice(1)])
    return stdout.split('\0').filter(Boolean)
  }
  const { type, commit } = operation
  const brought = new Set(
    type === 'merge'
      ? // Histories may have no common beginning.
        await list('diff', 'HEAD...MERGE_HEAD').catch(() => list('diff', 'HEAD', 'MERGE_HEAD'))
      : commit && (await list('log', '-1', '-m', '--first-parent', '--format=', commit.sha)),
  )
  const staged = (await list('diff', '--cached', '--diff-filter=u')).filter((path) => !brought.has(path))
  // All others leave alone what is not staged.
  const unstaged = type === 'rebase' ? await list('diff', '--diff-filter=u') : []
  if (staged.length + unstaged.length === 0) return undefined

  await using temporary = await repo.staging.createTemporaryIndex('current')
  const run = async (args: readonly string[], stdin?: string) =>
    (await runGit(lib, repo.path, args, { env: { ...stashAuthor, ...temporary.env }, stdin })).stdout.trim()
  const update = (paths: readonly string[]) =>
    run(['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], paths.map((path) => `${path}\0`).join(''))
  const message = `Changes made during the ${type}`
  const save = async (...parents: string[]) =>
    run(['commit-tree', await run(['write-tree']), ...parents.flatMap((parent) => ['-p', parent]), '-m', message])

  // Git writes no tree with conflicts. As both commits have them, they are no part of the stash.
  await update(await list('diff', '--diff-filter=U'))
  await repo.staging.unstageFiles(staged, { index: temporary })
  const before = await save('HEAD')
  // A stash has a second parent, for the index.
  const beforeIndex = await save(before)
  await update([...staged, ...unstaged])
  const edits = await save(before, beforeIndex)
  await runGit(lib, repo.path, ['stash', 'store', '--message', message, edits])
  return edits
}
