import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { isGone } from '#backend/foundation/files/is-gone.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { parseGitPointer, readSmallFile, readWorktreePointer } from '#backend/git/process/git-dir-files.ts'
import { placeAfterMove } from './moved-places.ts'

/**
 * Does for the worktrees of a moved repository what `git worktree repair` would, but runs no git, since the new place is not
 * trusted yet. A worktree in the repository's own folder was moved along, and its repository looks for it in vain, too.
 */
export async function reconnectWorktrees(commonGitDir: string, move: { from: string; to: string }): Promise<void> {
  const adminFolders = join(commonGitDir, 'worktrees')
  const names = await readdir(adminFolders).catch(() => [])
  await Promise.all(names.map((name) => reconnect(join(adminFolders, name), move)))
}

async function reconnect(adminFolder: string, move: { from: string; to: string }): Promise<void> {
  const listed = await readWorktreePointer(adminFolder).catch(() => undefined)
  if (!listed) return
  const movedAlong = isGone(listed) ? placeAfterMove(listed, move) : undefined
  const dotGit = movedAlong && existsSync(movedAlong) ? movedAlong : listed
  const pointer = await readSmallFile(dotGit).then(parseGitPointer, () => undefined)
  const former = pointer && resolve(dirname(dotGit), pointer)
  if (!former || basename(former) !== basename(adminFolder) || !isGone(former)) return
  await replaceFile(dotGit, `gitdir: ${adminFolder}\n`)
  if (dotGit !== listed) await replaceFile(join(adminFolder, 'gitdir'), `${dotGit}\n`)
}
