/*
 * Reads git's status and decides which untracked folders are shown as their files and which stay
 * folded with a count. Git first names folders as a whole; those not known to be large are then
 * listed in one call, and `splitUntrackedEntries` applies the limits. The cache carries large
 * counts from one read to the next, so it must outlive a single read. Its times are those at which
 * a listing began, because reads may overlap.
 */
import { LruCache } from '#common/collections/lru-cache.ts'
import type { UntrackedFolder } from '#common/git/status.ts'
import { isRecent } from '#common/schedules/recent.ts'
import { ancestorsOf } from '#backend/git/paths.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import type { GitStatus } from '#backend/git/records/status.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

/** A folder with more files stays folded, and so do all once more than `total` files would be listed. */
const foldingLimits = { folder: 250, total: 750 }
const maxCountedRepositories = 256

export interface UntrackedListing {
  files: string[]
  folders: UntrackedFolder[]
}

export interface UntrackedSnapshot extends UntrackedListing {
  status: GitStatus
}

/** Keeps build output and dependencies from being listed on every refresh. */
export interface UntrackedFolderCountCache {
  now(): number
  fresh(repoPath: string, folder: string): number | undefined
  /** `at` is when the listing began. */
  record(repoPath: string, folder: string, count: number, at: number): void
  /** Forgets every other folder. */
  retain(repoPath: string, folders: ReadonlySet<string>): void
}

interface FolderCounts {
  counts: Map<string, { count: number; at: number }>
  /**
   * The folders at the last `retain`, by which `record` notices that a folder went away while it
   * was being listed.
   */
  lastSeen?: { at: number; dirs: ReadonlySet<string> }
}

export function createUntrackedFolderCountCache({ now = Date.now, ttlMs = 30_000 } = {}): UntrackedFolderCountCache {
  const repositories = new LruCache<string, FolderCounts>({ maxEntries: maxCountedRepositories })

  function entryOf(repoPath: string): FolderCounts {
    const entry = repositories.get(repoPath) ?? { counts: new Map() }
    repositories.set(repoPath, entry)
    return entry
  }

  return {
    now,
    fresh(repoPath, folder) {
      const known = repositories.get(repoPath)?.counts.get(folder)
      return known && isRecent(known.at, ttlMs, now()) ? known.count : undefined
    },
    record(repoPath, folder, count, at) {
      const { counts, lastSeen } = entryOf(repoPath)
      // A slow listing may end after a newer one. With a count from time 10 stored, one from 5 is
      // ignored; one from the same time replaces it.
      const isOvertaken = (counts.get(folder)?.at ?? at) > at
      // A folder that is missing from `dirs` is still accepted if its listing began after
      // `retain`, as it may be new.
      const isGoneSince = lastSeen && lastSeen.at >= at && !lastSeen.dirs.has(folder)
      if (!isOvertaken && !isGoneSince) counts.set(folder, { count, at })
    },
    retain(repoPath, dirs) {
      const entry = entryOf(repoPath)
      for (const folder of entry.counts.keys()) if (!dirs.has(folder)) entry.counts.delete(folder)
      entry.lastSeen = { at: now(), dirs }
    },
  }
}

/**
 * Git ends the name of an untracked folder with a slash.
 */
const isFolder = (entry: string) => entry.endsWith('/')

/** `listing` is undefined when it failed; a folder in `known` was not listed. */
export function splitUntrackedEntries(
  entries: readonly string[],
  listing: ReadonlyMap<string, readonly string[]> | undefined,
  { known = new Map<string, number>(), limits = foldingLimits } = {},
): UntrackedListing {
  const files = entries.filter((entry) => !isFolder(entry))
  const named = entries.filter(isFolder)
  // Known folders stay folded in any case, so they take nothing from the budget.
  const sizes = named.map((path) => (known.has(path) ? 0 : (listing?.get(path)?.length ?? 0)))
  // Folders over their own limit add nothing either. With 600 loose files and folders of 100 and
  // 300, the sum is 700: the first is unfolded, the second folded. With 700 loose files it is 800,
  // and both stay folded.
  const isOverBudget = sizes.reduce((sum, size) => sum + (size > limits.folder ? 0 : size), files.length) > limits.total

  const folders: UntrackedFolder[] = []
  for (const path of named) {
    const listed = listing?.get(path) ?? []
    // When the listing failed, a folder without a known count gets null, which tells it from an
    // empty one.
    if (known.has(path) || !listing) folders.push({ path, fileCount: known.get(path) ?? null })
    else if (listed.length === 0) continue
    else if (isOverBudget || listed.length > limits.folder) folders.push({ path, fileCount: listed.length })
    else files.push(...listed)
  }
  return { files, folders }
}

/** Raises git's failure: an empty answer would pass for a clean worktree. */
export async function readUntrackedSnapshot(
  repository: RepositoryHandle,
  { cache, signal }: { cache: UntrackedFolderCountCache; signal?: AbortSignal },
): Promise<UntrackedSnapshot> {
  const status = await repository.status.readStatus({ untracked: 'normal' }, signal)
  const entries = status.files.filter((file) => file.workingTreeStatus === '?').map(({ path }) => path)
  const folders = new Set(entries.filter(isFolder))
  // Comes before the listing, so that counts of vanished folders are dropped even if that fails.
  cache.retain(repository.path, folders)

  // Only a large folder's count will do: a small one may have to be unfolded.
  const known = new Map<string, number>()
  for (const folder of folders) {
    const count = cache.fresh(repository.path, folder) ?? 0
    if (count > foldingLimits.folder) known.set(folder, count)
  }
  const toList = folders.difference(known)
  // Taken before the listing: what changes while it runs may be missing from the count, so its age
  // is reckoned from here.
  const startedAt = cache.now()
  const listing = await listByFolder(repository, toList, signal).catch(goOnWithout('the files of untracked folders'))
  // A failed listing stores nothing; otherwise its folders would count as empty.
  if (listing)
    for (const folder of toList) cache.record(repository.path, folder, listing.get(folder)?.length ?? 0, startedAt)
  return { ...splitUntrackedEntries(entries, listing, { known }), status }
}

/**
 * Lists all folders in one call and sorts the files back under the folder they were asked for. For
 * `dir/sub/a` the parents are tried with a slash added, as in `dir/`, because the set holds them
 * that way. A path under none of them becomes its own key.
 */
async function listByFolder(repository: RepositoryHandle, folders: ReadonlySet<string>, signal?: AbortSignal) {
  const found = folders.size === 0 ? [] : await repository.status.getUntrackedFiles({ paths: [...folders] }, signal)
  return Map.groupBy(
    found.map(({ path }) => path),
    (path) => [...ancestorsOf(path)].map((parent) => `${parent}/`).find((folder) => folders.has(folder)) ?? path,
  )
}
