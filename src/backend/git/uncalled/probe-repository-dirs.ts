import { lstat, realpath, stat } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { isFullSha } from '#common/git/revisions.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { normalizePath } from '../paths.ts'
import { parseGitPointer, parsePathFile, readSmallFile } from '../process/git-dir-files.ts'
import { parseSymbolicRef } from '../process/head-state.ts'

export interface RepositoryDirs {
  gitDir: string
  /** The same for a main worktree. */
  commonGitDir: string
}

/** Settings that move a working tree, or may do so from another file. */
const redirects = /^\s*(?:\[[^\]]*\]\s*)?worktree\s*=|^\s*\[include/im
const bare = /^\s*(?:\[[^\]]*\]\s*)?bare\s*(?:$|=\s*(?!\s|false|no\b|off|0))/im

const isFolderAt = async (path: string) => (await unlessMissing(stat(path)))?.isDirectory() ?? false

async function isGitDirectory(gitDir: string, commonGitDir = gitDir): Promise<boolean> {
  const head = await readSmallFile(join(gitDir, 'HEAD')).catch(() => '')
  if (!isFullSha(head.trim()) && !parseSymbolicRef(head)) return false
  return (await isFolderAt(join(commonGitDir, 'objects'))) && isFolderAt(join(commonGitDir, 'refs'))
}

/**
 * A worktree's git directories, by reading files only. It answers for simple, safe layouts; for any other, git must be
 * asked. `enclosingMemo` is shared between the probes of one scan. Failures of the file system pass.
 */
export async function probeRepositoryDirs(
  worktreePath: string,
  enclosingMemo = new Map<string, Promise<boolean>>(),
): Promise<RepositoryDirs | undefined> {
  if (!isAbsolute(worktreePath)) return undefined
  const root = await realpath(worktreePath)
  const dotGit = join(root, '.git')
  const dirs = await readLayout(dotGit)
  if (!dirs || !(await isGitDirectory(dirs.gitDir, dirs.commonGitDir))) return undefined

  const config = await readSmallFile(join(dirs.commonGitDir, 'config'))
  const ownConfig = (await unlessMissing(readSmallFile(join(dirs.gitDir, 'config.worktree')))) ?? ''
  // A bare repository has linked worktrees all the same.
  const isBare = bare.test(ownConfig) || (dirs.gitDir === dotGit && bare.test(config))
  if (isBare || redirects.test(config) || redirects.test(ownConfig)) return undefined

  const user = process.geteuid?.()
  const owners = await Promise.all([stat(root), lstat(dotGit), stat(dirs.gitDir)])
  if (user !== undefined && owners.some(({ uid }) => uid !== user)) return undefined

  const parent = dirname(root)
  if (parent !== root && (await enclosingMemo.getOrInsertComputed(parent, isClaimedFromAbove))) return undefined
  return { gitDir: normalizePath(dirs.gitDir), commonGitDir: normalizePath(dirs.commonGitDir) }
}

async function readLayout(dotGit: string): Promise<RepositoryDirs | undefined> {
  const entry = await stat(dotGit)
  if (entry.isDirectory()) {
    return (await unlessMissing(lstat(join(dotGit, 'commondir'))))
      ? undefined
      : { gitDir: dotGit, commonGitDir: dotGit }
  }
  const pointer = entry.isFile() && parseGitPointer(await readSmallFile(dotGit))
  if (!pointer) return undefined
  const gitDir = await realpath(resolve(dirname(dotGit), pointer))
  const common = parsePathFile((await unlessMissing(readSmallFile(join(gitDir, 'commondir')))) ?? '')
  if (!common) return undefined
  const commonGitDir = await realpath(resolve(gitDir, common))
  const isSubmodule = [gitDir, commonGitDir].some((path) => normalizePath(path).includes('/modules/'))
  return isSubmodule ? undefined : { gitDir, commonGitDir }
}

/** Whether the nearest repository at or above the folder is laid out so that only git can tell what belongs to it. */
async function isClaimedFromAbove(folder: string): Promise<boolean> {
  const redirectsIn = async (gitDir: string) =>
    redirects.test((await unlessMissing(readSmallFile(join(gitDir, 'config')))) ?? '')
  const dotGit = join(folder, '.git')
  const entry = await unlessMissing(stat(dotGit))
  if (entry?.isFile()) {
    const pointer = parseGitPointer(await readSmallFile(dotGit))
    const target = pointer && resolve(folder, pointer)
    return !target || (await unlessMissing(lstat(join(target, 'commondir')))) !== undefined || redirectsIn(target)
  }
  if (entry && (await isGitDirectory(dotGit))) return redirectsIn(dotGit)
  if (await isGitDirectory(folder)) return redirectsIn(folder)
  return folder !== dirname(folder) && isClaimedFromAbove(dirname(folder))
}
