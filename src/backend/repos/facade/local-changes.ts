import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { parseGitBoolean } from '#backend/git/config/config-output.ts'
import { MergeError } from '#backend/git/errors/commit-errors.ts'
import { ancestorsOf } from '#backend/git/paths.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { untrackedInTheWay } from '../errors/reason-mappings.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { listHiddenEdits } from './hidden-edits.ts'
import { runGit } from './run-git.ts'
import { splitNul } from './untracked-in-the-way.ts'

const listChanged = async (lib: GitLibrary, { path }: RepositoryHandle, ...args: string[]) =>
  splitNul((await runGit(lib, path, ['diff', '--name-only', '--no-renames', '-z', ...args, '--'])).stdout)

/** Git stashes no folder that has come in the place of a file, nor the reverse, and deletes it all the same. */
export async function assertStashable(lib: GitLibrary, repo: RepositoryHandle): Promise<void> {
  const files = new Set(await listChanged(lib, repo, '--ignore-submodules', '--diff-filter=DT'))
  for (const place of new Set([...files].flatMap((file) => [file, ...ancestorsOf(file)]))) {
    const stats = await lstat(join(repo.path, place)).catch(() => undefined)
    if (stats && stats.isDirectory() === files.has(place))
      throw new GitCommandError('LOCAL_CHANGES', untrackedInTheWay(place))
  }
}

/**
 * When local changes are in the way of a merge, git finds that out late, and resets all files before it gives up. What it can't
 * stash is gone then: edits that it was told to overlook, work in submodules, a folder in the place of a file. So such a
 * merge is refused before it begins.
 */
export async function assertMergeSparesChanges(
  lib: GitLibrary,
  repo: RepositoryHandle,
  ref: string,
  shownRef = ref,
): Promise<void> {
  const [hidden, { files }, head, tip] = await Promise.all([
    listHiddenEdits(lib, repo),
    repo.status.readStatus({ untracked: 'no', branch: false }),
    repo.refs.validateReference('HEAD', { force: true }),
    repo.refs.validateReference(ref, { force: true }),
  ])
  if (hidden.length + files.length === 0 || !head || !tip) return
  // These git refuses at once, and says why.
  if (files.some(({ conflicted }) => conflicted) || (await repo.pausedOps.hasPausedOperation())) return

  const stashes = parseGitBoolean(await repo.config.getConfig('merge.autoStash'))
  if (stashes) await assertStashable(lib, repo)
  const visible = stashes ? [] : files
  const edited = new Set(hidden)
  for (const { path, originalPath = path, submodule } of visible) if (!submodule) edited.add(path).add(originalPath)

  // A git that can't predict the result resets nothing either.
  const prediction = await repo.branches.getPotentialMergeConflicts(head, tip)
  if (prediction.status === 'error' || !prediction.treeOid) return
  const counts = await repo.commits.getLeftRightCommitCount(`${head}...${tip}`)
  // Where both sides have commits, git takes nothing staged along.
  const isStaged = counts.left > 0 && counts.right > 0 && visible.some(({ staged }) => staged)
  if (isStaged || (await listChanged(lib, repo, head, prediction.treeOid)).some((path) => edited.has(path)))
    throw new MergeError({ reason: 'wouldOverwriteChanges', ref: shownRef })
}
