import type { TrackedLookup, TrackedRanks, TrackedSummary } from '#common/git/tracked-paths.ts'
import type { FolderFileListing } from '#backend/foundation/utilities/folder-files.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { createIndexStamp } from '../files/index-stamp.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { listMergedPaths, mergeUntracked } from './merge-untracked.ts'
import { filterTrackedPaths, locateTrackedPath, readTrackedLevel, readTrackedPage } from './path-index-reads.ts'
import type { PathIndexSnapshot } from './path-index.ts'
import { createTrackedSnapshots } from './tracked-snapshots.ts'

const maxListedUntracked = 20_000

/** What the file tree and the file search ask about a worktree's paths. */
export function createTrackedPathReads({ lib, onRelease }: Pick<GitServiceParts, 'lib' | 'onRelease'>) {
  const snapshots = createTrackedSnapshots({
    indexStamp: createIndexStamp({ resolveGitDir: async (path) => (await resolveGitDirUris(path))?.uri }),
    listTrackedFiles: async (path) =>
      (await runGit(lib, path, ['ls-files', '-z', '--cached'], { encoding: 'buffer' })).stdout,
  })
  onRelease(() => snapshots.dispose())

  const fromSnapshot = <Args extends unknown[], Answer>(read: (snapshot: PathIndexSnapshot, ...args: Args) => Answer) =>
    repositoryOperation(lib, async (repo, ...args: Args) => read(await snapshots.read(repo.path), ...args))

  /** Whoever searches a listing prepares it first, which takes long for many files. So it stays while no file comes or goes. */
  let lastListing: { snapshot: PathIndexSnapshot; untracked: string; listing: FolderFileListing } | undefined

  function rank(snapshot: PathIndexSnapshot, paths: readonly string[]): TrackedRanks {
    const places = paths.map((path) => locateTrackedPath(snapshot, path))
    return {
      snapshot: snapshot.id,
      ranks: places.map((place) => place.rank),
      tracked: places.map(({ tracked }) => tracked),
    }
  }

  return {
    readTrackedLevel: fromSnapshot((snapshot, folder: string, known?: string) =>
      readTrackedLevel(snapshot, { folder, known }),
    ),
    readTrackedPage: fromSnapshot(readTrackedPage),
    filterTrackedFiles: fromSnapshot((snapshot, filter: string, limit?: number) =>
      filterTrackedPaths(snapshot, { filter, limit }),
    ),
    trackedSummary: fromSnapshot(({ id, fileCount, dirPaths }): TrackedSummary => ({
      snapshot: id,
      fileCount,
      folderCount: dirPaths.length - 1,
    })),
    rankTrackedPaths: fromSnapshot(rank),
    lookupTrackedPaths: fromSnapshot((snapshot, paths: readonly string[]): TrackedLookup => ({
      snapshot: snapshot.id,
      tracked: rank(snapshot, paths).tracked,
    })),

    /** Tracked and untracked, without the ignored ones, sorted. */
    listWorktreeFiles: repositoryOperation(lib, async (repo): Promise<FolderFileListing> => {
      const [snapshot, found] = await Promise.all([snapshots.read(repo.path), repo.status.getUntrackedFiles()])
      const untracked = found
        .slice(0, maxListedUntracked)
        .map(({ path }) => path)
        .filter((path) => !path.endsWith('/'))
        .sort()
      const key = untracked.join('\0')
      if (lastListing?.snapshot !== snapshot || lastListing.untracked !== key) {
        const files = listMergedPaths(mergeUntracked(repo.path, snapshot, untracked))
        lastListing = { snapshot, untracked: key, listing: { files, truncated: found.length > maxListedUntracked } }
      }
      return lastListing.listing
    }),
  }
}
