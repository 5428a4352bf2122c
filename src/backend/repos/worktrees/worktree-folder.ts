import { randomUUID } from 'node:crypto'
import { lstat, readdir, rename, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { errorMessage } from '#common/text/error-message.ts'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { removeWhenFree } from '#backend/foundation/files/remove-when-free.ts'
import { parseGitPointer, readSmallFile } from '#backend/git/process/git-dir-files.ts'
import { commandFailed, GitCommandError } from '../errors/git-command-error.ts'
import { isSamePlace } from './worktree-entry.ts'

export const exists = async (path: string): Promise<boolean> => (await unlessMissing(lstat(path))) !== undefined

/** Git adds a worktree only where nothing is, or an empty folder. */
export const isOccupied = (path: string): Promise<boolean> =>
  readdir(path).then(
    (names) => names.length > 0,
    (err: unknown) => codeOf(err) === 'ENOTDIR' && exists(path).catch(() => false),
  )

/** The entry of this repository's worktree administration that the folder's `.git` file names, whether or not it exists. */
export async function findAdminEntry(commonGitDir: string, folder: string): Promise<string | undefined> {
  const pointer = await readSmallFile(join(folder, '.git')).then(parseGitPointer, () => undefined)
  if (!pointer) return undefined
  const entry = resolve(folder, pointer)
  return (await isSamePlace(dirname(entry), join(commonGitDir, 'worktrees'))) ? entry : undefined
}

const asideOf = (folder: string) => `${folder}.orphaned-${new Date().toISOString().replace(/\D/g, '')}`

/** What can't be read may be one. */
async function holdsRepository(folder: string): Promise<boolean> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => undefined)
  if (!entries || entries.some(({ name }) => name === '.git')) return true
  for (const entry of entries) if (entry.isDirectory() && (await holdsRepository(join(folder, entry.name)))) return true
  return false
}

/**
 * Frees the path of a removed worktree, where another program has written since, such as a build that went on. It stays when
 * somebody has a repository or a worktree there by now, as below `shop` with one for `shop/cart`, or when it can't be moved.
 */
export async function moveStrayFilesAside(folder: string): Promise<string | undefined> {
  if (!(await isOccupied(folder)) || (await holdsRepository(folder))) return undefined
  const aside = asideOf(folder)
  return rename(folder, aside).then(
    () => aside,
    () => undefined,
  )
}

/** Frees the path of a worktree of this repository that git has forgotten. It may hold unsaved work, so it is only renamed. */
export async function moveOrphanAside(commonGitDir: string, folder: string): Promise<string | undefined> {
  const entry = await findAdminEntry(commonGitDir, folder)
  if (!entry || (await exists(entry))) return undefined
  const aside = asideOf(folder)
  await rename(folder, aside)
  // The next worktree of this name gets the same entry, and git in the old folder would then work on that one's index.
  await rename(join(aside, '.git'), join(aside, '.git.orphaned'))
  return aside
}

/** False, and nothing removed, when the folder cannot be shown to be a worktree of this repository. */
export async function removeWorktreeFolder(
  commonGitDir: string,
  folder: string,
  { gitConfirmedOwnership }: { gitConfirmedOwnership: boolean },
): Promise<boolean> {
  if (!(await exists(folder))) return true
  if (!gitConfirmedOwnership && !(await findAdminEntry(commonGitDir, folder))) return false
  try {
    await removeWhenFree(folder)
    return true
  } catch (err) {
    // What is left lost its pointer first. Without one, the next try would take it for a stranger's folder.
    const pointer = `gitdir: ${join(commonGitDir, 'worktrees', randomUUID())}\n`
    await writeFile(join(folder, '.git'), pointer, { flag: 'wx' }).catch(() => {})
    throw describeRemovalFailure(folder, err)
  }
}

const isRefused = (err: unknown): boolean => ['EACCES', 'EPERM'].includes(codeOf(err) ?? '')

export const notOurFolder = (path: string): GitCommandError =>
  commandFailed(
    `Worktree registration for ${path} is already gone, but the folder is still on disk and Orvane cannot confirm it created it. Delete the folder yourself if you no longer need it.`,
  )

export function describeRemovalFailure(
  folder: string,
  err: unknown,
  { isTracked = false }: { isTracked?: boolean } = {},
): GitCommandError {
  const code = codeOf(err)
  const stderr = errorMessage(err)
  // On Windows, a file that is open refuses with EPERM.
  if (code === 'EBUSY' || code === 'ENOTEMPTY' || (code === 'EPERM' && process.platform === 'win32')) {
    const message = `Orvane could not delete ${folder} because another program is using it. Close any editors, terminals or file explorers that have the folder open, then try again.`
    return new GitCommandError('WORKTREE_DIR_BUSY', message, { stderr })
  }
  if (isRefused(err)) {
    const path = (err as NodeJS.ErrnoException).path ?? folder
    const start = isTracked ? '' : 'Git no longer tracks the worktree, but '
    const message = `${start}Orvane could not delete ${folder}: you don't have permission to delete ${path}, often a file a container or another user created. Delete the folder yourself, with administrator rights if needed.`
    return new GitCommandError('WORKTREE_DIR_PERMISSION_DENIED', message, { stderr })
  }
  return commandFailed(`Unable to remove stale worktree directory \u2014 ${stderr}`, stderr)
}
