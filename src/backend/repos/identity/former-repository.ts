import { readdir, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { isGone } from '#backend/foundation/files/is-gone.ts'
import { parseGitPointer, readSmallFile, readWorktreePointer } from '#backend/git/process/git-dir-files.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'
import { readGitFile } from '../catalog/checkout-files.ts'
import { readGitDirId } from './git-dir-ids.ts'

export type RecognizedRepository =
  | { is: 'new' }
  /** The file system knows the git directory as the same, and it lies on the same disk. */
  | { is: 'same'; repo: RepoRecord }
  /** All else is true of a copy, too, so only a person can tell. */
  | { is: 'unclear'; repo: RepoRecord }

/**
 * Finds which repository of the catalog a git directory may be. One whose place is there is never looked for; where it
 * is gone, it may have been moved, or its drive may be back tomorrow.
 */
export async function recognizeRepository(
  db: Pick<AppDatabase, 'getRepos' | 'getRepoGitDirId' | 'listWorktrees'>,
  commonGitDir: string,
): Promise<RecognizedRepository> {
  const gone = db.getRepos().filter(({ path }) => isGone(path))
  if (gone.length === 0) return { is: 'new' }
  const gitDirId = await readGitDirId(commonGitDir)
  const same = gitDirId && gone.find(({ id }) => db.getRepoGitDirId(id) === gitDirId)
  if (same) return { is: (await isOnDiskOf(same.path, commonGitDir)) ? 'same' : 'unclear', repo: same }

  const [formerPlaces, headLog] = await Promise.all([
    listFormerPlaces(join(commonGitDir, 'worktrees')),
    readGitFile(commonGitDir, 'logs/HEAD'),
  ])
  const hadWorktrees = ({ path }: RepoRecord) =>
    formerPlaces.some((place) => holdsLocation(locationKey(path), locationKey(place)))
  // A new clone of the same origin has the same commits, but not the same history of its own.
  const moves = headLog.split('\n').filter((line) => !line.includes('\tclone: from '))
  const hadHead = ({ id }: RepoRecord) =>
    db.listWorktrees(id).some(({ isMain, head }) => isMain && head && moves.some((line) => line.includes(` ${head} `)))
  const repo = gone.find(hadWorktrees) ?? gone.find(hadHead)
  return repo ? { is: 'unclear', repo } : { is: 'new' }
}

/** What is moved on a disk stays there, unlike what an image or a snapshot of the disk holds, with the same ids. */
async function isOnDiskOf(formerPath: string, gitDir: string): Promise<boolean> {
  let folder = dirname(formerPath)
  while (isGone(folder)) folder = dirname(folder)
  const [former, now] = await Promise.all([folder, gitDir].map((place) => stat(place)))
  return former!.dev === now!.dev
}

/** Where its worktrees, or those of the repository that it was copied from, look for their administration in vain. */
async function listFormerPlaces(adminFolders: string): Promise<string[]> {
  const names = await readdir(adminFolders).catch(() => [])
  const places = names.map(async (name) => {
    const dotGit = await readWorktreePointer(join(adminFolders, name)).catch(() => undefined)
    const pointer = dotGit && (await readSmallFile(dotGit).then(parseGitPointer, () => undefined))
    const place = pointer && resolve(dirname(dotGit), pointer)
    return place && isGone(place) ? [place] : []
  })
  return (await Promise.all(places)).flat()
}
