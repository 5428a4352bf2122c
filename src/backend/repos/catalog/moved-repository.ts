import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { parseGitPointer, readSmallFile, readWorktreePointer } from '#backend/git/process/git-dir-files.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

/** A linked worktree and its repository, which name each other; but the worktree still names the place before the move. */
interface LostWorktree {
  dotGit: string
  adminFolder: string
  oldAdminFolder: string
}

export interface MovedRepository {
  repo: RepoRecord
  reconnect: () => Promise<unknown>
}

/**
 * The repository of the catalog that lay elsewhere before somebody moved it. Another one with the same history is not
 * enough: its own worktrees must tell. `reconnect` does for them what `git worktree repair` would, but runs no git, since
 * the new place is not trusted yet.
 */
export async function findMovedRepository(
  repos: readonly RepoRecord[],
  commonGitDir: string,
): Promise<MovedRepository | undefined> {
  const gone = repos.filter(({ path }) => !existsSync(path))
  if (gone.length === 0) return undefined
  const lost = await listLostWorktrees(join(commonGitDir, 'worktrees'))
  for (const repo of gone) {
    const own = lost.filter(({ oldAdminFolder }) => holdsLocation(locationKey(repo.path), locationKey(oldAdminFolder)))
    if (own.length === 0) continue
    const reconnect = () =>
      Promise.all(own.map(({ dotGit, adminFolder }) => replaceFile(dotGit, `gitdir: ${adminFolder}\n`)))
    return { repo, reconnect }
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
