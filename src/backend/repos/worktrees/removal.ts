import { readdir } from 'node:fs/promises'
import { isFullSha } from '#common/git/revisions.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { WorktreeDeleteError } from '#backend/git/errors/working-tree-errors.ts'
import { resolvePath } from '#backend/git/paths.ts'
import { readSmallFile, readWorktreePointer } from '#backend/git/process/git-dir-files.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GuardedPlace } from './deletion-guard.ts'
import { readCheckoutFiles } from './checkout-files.ts'
import { sortIgnoredFiles } from './ignored-files.ts'
import type { RemovalFacts, RemovedWorktrees } from './removed/removed-worktrees.ts'
import { lookAtSubmodules } from './removed/submodules.ts'
import { isSamePlace } from './worktree-entry.ts'
import { exists, findAdminEntry, notOurFolder, removeWorktreeFolder } from './worktree-folder.ts'

const autostashFiles = ['rebase-merge/autostash', 'rebase-apply/autostash', 'MERGE_AUTOSTASH']

/** Removes a worktree from git and from its place, whether it is locked or not. */
export async function removeWorktree(
  { lib, removed }: { lib: GitLibrary; removed: RemovedWorktrees },
  repo: RepositoryHandle,
  place: GuardedPlace,
  facts: RemovalFacts,
): Promise<void> {
  const { path, worktree } = place
  const commonGitDir = await lib.provider.findCommonGitDir(repo.path)
  const listedPath = worktree?.path ?? path
  const entry = await findAdminEntry(commonGitDir, path)
  if (!entry) {
    await removed.finishAt(repo, listedPath)
    if (!(await exists(path))) return forgetWorktree(lib, repo, listedPath)
    if (worktree) await forgetWorktree(lib, repo, listedPath)
    throw notOurFolder(path)
  }

  const names = (await unlessMissing(readdir(entry))) ?? []
  if (names.some((name) => autostashFiles.some((file) => file.startsWith(name))))
    await keepAutostash(lib, repo, path, entry)
  if (names.some((name) => name.startsWith('sharedindex.'))) await joinIndex(lib, path)
  const submodules = names.includes('modules')
    ? await lookAtSubmodules(lib, repo.path, path, entry).catch(goOnWithout('which submodules need not be kept'))
    : undefined
  // A copy of a worktree's folder leads to the entry of the original.
  const pointer = await readWorktreePointer(entry).catch(() => undefined)
  const isOwn = pointer !== undefined && (await isSamePlace(pointer, resolvePath(path, '.git')))
  const kept = await removed.moveAside(repo, place, facts, submodules)
  if (!kept) {
    const { onlyHere } = await sortIgnoredFiles(lib, path, await readCheckoutFiles(lib, path))
    if (!facts.isForced && onlyHere.length > 0) throw new WorktreeDeleteError({ reason: 'uncommittedChanges' })
    await removeWorktreeFolder(commonGitDir, path, { gitConfirmedOwnership: true })
  }
  const moveTo = kept && removed.gitEntryOf(kept)
  if (isOwn)
    await repo.worktrees.releaseWorktree(listedPath, { entry, moveTo }).catch(async (err: unknown) => {
      if (kept) await removed.moveBack(kept)
      throw err
    })
  if (kept) removed.tidyUp(kept)
}

/** Once the worktree is no more, nobody finds the part of its index that lies in a file beside it. */
async function joinIndex(lib: GitLibrary, path: string): Promise<void> {
  // On a full disk it stays as it is, and then the worktree is kept whole.
  const options = { configs: ['-c', 'core.splitIndex=false'], errors: 'ignore' } as const
  await runGit(lib, path, ['update-index', '--no-split-index'], options)
}

/** Takes a worktree out of git's list whose folder is gone. */
export async function forgetWorktree(lib: GitLibrary, repo: RepositoryHandle, path: string): Promise<void> {
  const entries = `${await lib.provider.findCommonGitDir(repo.path)}/worktrees`
  for (const id of (await unlessMissing(readdir(entries))) ?? []) {
    const pointer = await readWorktreePointer(`${entries}/${id}`).catch(() => undefined)
    if (pointer === resolvePath(path, '.git')) await keepAutostash(lib, repo, path, `${entries}/${id}`)
  }
  await repo.worktrees.releaseWorktree(path)
}

/**
 * Changes that a paused rebase or merge put aside show in no status, and only git's entry of the worktree names them, which
 * outlives the folder.
 */
async function keepAutostash(lib: GitLibrary, repo: RepositoryHandle, path: string, entry: string): Promise<void> {
  for (const file of autostashFiles) {
    const sha = (await unlessMissing(readSmallFile(`${entry}/${file}`)))?.trim()
    if (sha && isFullSha(sha))
      await runGit(lib, repo.path, ['stash', 'store', '--message', `autostash of ${path}`, sha])
  }
}
