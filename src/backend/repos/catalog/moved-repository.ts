import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { parseGitPointer, readSmallFile, readWorktreePointer } from '#backend/git/process/git-dir-files.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

/** A linked worktree and its repository, which name each other; but the worktree still names the place before the move. */
interface LostWorktree {
  dotGit: string
  adminFolder: string
  oldAdminFolder: string
}

export interface MovedRepository {
  repo: RepoRecord
  /** The file system knows it as the same. What its worktrees tell is true of its copies, too. */
  isOriginal: boolean
  reconnect: () => Promise<unknown>
}

/** A folder keeps it when it is moved on its disk. The time tells it from a later folder that got the same number. */
export async function readGitDirId(commonGitDir: string): Promise<string | undefined> {
  const facts = await unlessMissing(stat(commonGitDir, { bigint: true }))
  return facts && facts.birthtimeNs > 0n ? `${facts.ino} ${facts.birthtimeNs}` : undefined
}

/**
 * The repository of the catalog that lay elsewhere before somebody moved it. Another one with the same history is not
 * enough: the file system must know it as the same, or its own worktrees must tell. `reconnect` does for the worktrees
 * what `git worktree repair` would, but runs no git, since the new place is not trusted yet.
 */
export async function findMovedRepository(
  db: Pick<AppDatabase, 'getRepos' | 'getRepoGitDirId'>,
  commonGitDir: string,
): Promise<MovedRepository | undefined> {
  const gone = db.getRepos().filter(({ path }) => !existsSync(path))
  if (gone.length === 0) return undefined
  const lost = await listLostWorktrees(join(commonGitDir, 'worktrees'))
  const gitDirId = await readGitDirId(commonGitDir)
  for (const repo of gone) {
    const own = lost.filter(({ oldAdminFolder }) => holdsLocation(locationKey(repo.path), locationKey(oldAdminFolder)))
    const isOriginal = gitDirId !== undefined && db.getRepoGitDirId(repo.id) === gitDirId
    if (own.length === 0 && !isOriginal) continue
    const reconnect = () =>
      Promise.all(own.map(({ dotGit, adminFolder }) => replaceFile(dotGit, `gitdir: ${adminFolder}\n`)))
    return { repo, isOriginal, reconnect }
  }
  return undefined
}

async function listLostWorktrees(adminFolders: string): Promise<LostWorktree[]> {
  const names = await readdir(adminFolders).catch(() => [])
  const lost = names.map(async (name) => {
    const adminFolder = join(adminFolders, name)
    const dotGit = await readWorktreePointer(adminFolder).catch(() => undefined)
    const pointer = dotGit && (await readSmallFile(dotGit).then(parseGitPointer, () => undefined))
    const oldAdminFolder = pointer && resolve(dirname(dotGit), pointer)
    if (!oldAdminFolder || basename(oldAdminFolder) !== name || existsSync(oldAdminFolder)) return []
    return [{ dotGit, adminFolder, oldAdminFolder }]
  })
  return (await Promise.all(lost)).flat()
}
