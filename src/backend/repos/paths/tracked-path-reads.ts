/*
 * Answers questions about a worktree's paths in two ways. Those about tracked paths go through one
 * shared set of snapshots: the snapshot that fits the current index is fetched first, then a plain
 * function reads the answer from its tables. The ignore rules and the list that includes untracked
 * files bypass the snapshots and ask the repository or git each time.
 */
import type { TrackedLookup, TrackedRanks, TrackedSummary } from '#common/git/tracked-paths.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { createIndexStamp } from '../files/index-stamp.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { filterTrackedPaths, locateTrackedPath, readTrackedLevel, readTrackedPage } from './path-index-reads.ts'
import type { PathIndexSnapshot } from './path-index.ts'
import { createTrackedSnapshots } from './tracked-snapshots.ts'

/** What the file tree and the file search ask about a worktree's paths. */
export function createTrackedPathReads({ lib, onRelease }: Pick<GitServiceParts, 'lib' | 'onRelease'>) {
  const snapshots = createTrackedSnapshots({
    indexStamp: createIndexStamp({ resolveGitDir: async (path) => (await resolveGitDirUris(path))?.uri }),
    // Asked for as a buffer, since the worker takes a digest of the raw bytes and decodes them
    // itself.
    listTrackedFiles: async (path) =>
      (await runGit(lib, path, ['ls-files', '-z', '--cached'], { encoding: 'buffer' })).stdout,
  })
  onRelease(() => snapshots.dispose())

  // Wraps a synchronous read of a snapshot as a repository operation. The snapshot is fetched anew
  // for each call, so two calls in a row may answer from different ones; several answers carry the
  // snapshot's id for that reason.
  const fromSnapshot = <Args extends unknown[], Answer>(read: (snapshot: PathIndexSnapshot, ...args: Args) => Answer) =>
    repositoryOperation(lib, async (repo, ...args: Args) => read(await snapshots.read(repo.path), ...args))

  // `ranks` and `tracked` keep the order of `paths`, so the values at one position belong to the
  // path at that position.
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

    /** Fails where no git may run. */
    readIgnoreConfig: repositoryOperation(lib, (repo) => repo.config.getIgnoreConfig()),

    /** Tracked and untracked, without the ignored ones. */
    listWorktreeFiles: repositoryOperation(lib, async ({ path }): Promise<string[]> => {
      // During a merge conflict the index holds a path in up to three stages; `--deduplicate`
      // lists it once.
      const flags = ['-z', '--cached', '--others', '--exclude-standard', '--deduplicate']
      const { stdout } = await runGit(lib, path, ['ls-files', ...flags])
      // Git lists an untracked repository inside the worktree as a folder with a slash at its end,
      // which is no file.
      return splitNul(stdout).filter((file) => !file.endsWith('/'))
    }),
  }
}
