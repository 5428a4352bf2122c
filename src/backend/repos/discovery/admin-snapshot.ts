/*
 * Reads a repository's administrative files without running git and folds them into one string, so
 * that two reads can be compared. Control goes from the repository's path to its common directory,
 * then to the main `HEAD`, then through the entries of `worktrees`. Each step appends to one
 * ordered list, which is serialised at the end, while the same loop gathers the worktrees' paths
 * and whether an entry could be pruned.
 */
import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { commonGitDirOf, readSmallFile, resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { parseSymbolicRef } from '#backend/git/process/head-state.ts'

/** While its fingerprint stays the same, so does git's list of the repository's worktrees. */
export interface WorktreeAdminSnapshot {
  fingerprint: string
  hasPrunable: boolean
  worktreePaths: string[]
}

export async function findCommonGitDir(repoPath: string): Promise<string | undefined> {
  const dirs = await resolveGitDirUris(repoPath)
  return dirs && commonGitDirOf(dirs)
}

/** Nothing where only git can tell. */
export async function readWorktreeAdminSnapshot(
  repoPath: string,
  logger: ScopedLogger,
): Promise<WorktreeAdminSnapshot | undefined> {
  try {
    const commonDir = await findCommonGitDir(repoPath)
    // With reftable, branches have no files of their own, so the reads below would miss one that
    // moved.
    return commonDir && !existsSync(join(commonDir, 'reftable')) ? await readSnapshot(commonDir) : undefined
  } catch (err) {
    logger.debug('worktree admin snapshot unreadable; falling back to git', { repoPath, err: codeOf(err) ?? err })
    return undefined
  }
}

async function readSnapshot(commonDir: string): Promise<WorktreeAdminSnapshot> {
  const read = (...path: string[]) => unlessMissing(readSmallFile(join(...path)))
  const snapshot = { hasPrunable: false, worktreePaths: [] as string[] }
  const mainHead = await read(commonDir, 'HEAD')
  if (mainHead === undefined) return { ...snapshot, fingerprint: JSON.stringify([commonDir, 'no-head']) }

  // A branch without a file of its own can move only with the file of packed refs.
  const packed = await unlessMissing(stat(join(commonDir, 'packed-refs')))
  const resolveHead = async (head: string) => {
    const ref = parseSymbolicRef(head)
    // A detached `HEAD` stands for itself. For a branch it is the content of the ref's file, else
    // inode and time of the packed refs, such as `12:1700.5`.
    return ref ? ((await read(commonDir, ref)) ?? `${packed?.ino}:${packed?.mtimeMs}`) : head
  }

  const parts = [commonDir, mainHead, await resolveHead(mainHead)]
  const entries = (await unlessMissing(readdir(join(commonDir, 'worktrees'), { withFileTypes: true }))) ?? []
  // `readdir` promises no order, and another order would give another fingerprint.
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    const folder = join(commonDir, 'worktrees', entry.name)
    if (!entry.isDirectory()) {
      parts.push(entry.name, 'not-a-directory')
      snapshot.hasPrunable = true
      continue
    }
    // A failed read of `HEAD` rejects the whole snapshot, while a missing `gitdir` becomes an
    // empty pointer.
    const [head, pointer = ''] = await Promise.all([readSmallFile(join(folder, 'HEAD')), read(folder, 'gitdir')])
    const target = pointer.trim() && resolve(folder, pointer.trim())
    // The pointer names the `.git` file within the worktree: `/w/a/.git` gives `/w/a`.
    if (target) snapshot.worktreePaths.push(dirname(target))
    // An empty target doesn't exist for `stat`, so an entry without a pointer counts as prunable
    // unless it is locked.
    const [exists, locked] = await Promise.all(
      [target, join(folder, 'locked')].map(async (path) => (await unlessMissing(stat(path))) !== undefined),
    )
    parts.push(entry.name, head, await resolveHead(head), pointer, String(exists), String(locked))
    snapshot.hasPrunable ||= !exists && !locked
  }
  return { ...snapshot, fingerprint: JSON.stringify(parts) }
}
