import { realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'

/**
 * The repository whose linked worktree the folder is; null for anything else. Both sides must name each other: a `.git`
 * file alone can point anywhere.
 */
export function mainRepositoryOfWorktree(path: string): string | null {
  if (!isAbsolute(path)) return null
  const worktree = resolve(path)
  try {
    const gitFile = readOutsideTextSync(join(worktree, '.git'))
    if (!gitFile.startsWith('gitdir:')) return null
    const gitFolder = resolve(worktree, gitFile.slice('gitdir:'.length).trim())
    const readPath = (name: string) => resolve(gitFolder, readOutsideTextSync(join(gitFolder, name)).trim())
    const commonFolder = readPath('commondir')
    if (dirname(gitFolder) !== join(commonFolder, 'worktrees')) return null
    if (realpathSync(readPath('gitdir')) !== join(realpathSync(worktree), '.git')) return null
    if (basename(commonFolder) === '.git') return dirname(commonFolder)
    return isSubmodule(commonFolder) ? null : commonFolder
  } catch {
    return null
  }
}

/** Whether the git folder belongs to a submodule. It lies in that of another repository, and is no place to work in. */
const isSubmodule = (gitFolder: string) => /[\\/]\.git[\\/]modules[\\/]/.test(gitFolder)
