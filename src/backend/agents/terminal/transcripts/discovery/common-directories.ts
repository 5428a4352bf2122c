/*
 * Works out which repository a path belongs to, with a cache in front of the reads of git's files.
 * Lookups are asynchronous and store their outcome, found or not, while `repoIdForPath` is
 * synchronous and merely peeks. So a folder that lies in no known repository or present worktree
 * yields an empty id until `resolve` has finished for it.
 */
import { dirname } from 'node:path'
import { LruMap } from '#common/collections/lru-map.ts'
import { commonGitDirOf, resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

/** Remembers to which git directory each folder belongs. Null stands for none. */
export interface CommonDirectoryCache {
  /** The git directory of a folder; undefined when it is not known. */
  peek(path: string): string | null | undefined
  /**
   * Looks the folder up anew even when an answer is stored; only calls made during a running
   * lookup share its promise.
   */
  resolve(path: string): Promise<string | null>
  onResolved(listener: (path: string, commondir: string | null) => void): () => void
  forgetNegatives(): void
}

/**
 * Finds the git directory from git's files, because git itself runs only in trusted folders, and these are anybody's.
 */
async function readCommonDirectory(path: string): Promise<string> {
  const found = await resolveGitDirUris(path)
  if (found) return commonGitDirOf(found)
  // The root is its own parent, which ends the climb. The empty string becomes null in
  // `lookUpAndStore`.
  return dirname(path) === path ? '' : readCommonDirectory(dirname(path))
}

export function createCommonDirectoryCache({
  lookUp = readCommonDirectory,
  now = Date.now,
  negativeTtlMs = 60_000,
  maxEntries = 500,
} = {}): CommonDirectoryCache {
  const entries = new LruMap<string, { commondir: string | null; at: number }>(maxEntries)
  const inFlight = new Map<string, Promise<string | null>>()
  const listeners = new Set<(path: string, commondir: string | null) => void>()

  async function lookUpAndStore(path: string): Promise<string | null> {
    // A failed lookup counts as no git directory, so it is cached as null and expires like one.
    const commondir = (await lookUp(path).catch(() => '')).trim() || null
    entries.set(path, { commondir, at: now() })
    for (const listener of listeners) listener(path, commondir)
    return commondir
  }

  return {
    peek(path) {
      const entry = entries.get(path)
      // An unknown folder passes the first test too, as undefined is not null, and gives
      // undefined. Found directories do not expire by time; a null does once its age reaches
      // `negativeTtlMs`.
      if (entry?.commondir !== null || now() - entry.at < negativeTtlMs) return entry?.commondir
      entries.delete(path)
      return undefined
    },
    resolve(path) {
      const lookup = inFlight.get(path) ?? lookUpAndStore(path).finally(() => inFlight.delete(path))
      inFlight.set(path, lookup)
      return lookup
    },
    onResolved(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    forgetNegatives() {
      // The keys are copied first, because entries are deleted during the loop.
      for (const path of entries.keys().toArray()) if (entries.get(path)?.commondir === null) entries.delete(path)
    },
  }
}

export interface KnownPlaces {
  repos: readonly { id: string; path: string }[]
  worktrees: readonly { id: string; repoId: string; path: string | null; goneAt: string | null }[]
  commonDirectories: Pick<CommonDirectoryCache, 'peek'>
}

export function innermostHolding<Place extends { path: string | null }>(
  places: readonly Place[],
  path: string,
): Place | undefined {
  const key = locationKey(path)
  // Places that hold the same path lie inside one another, so the longest is the innermost:
  // `/main/inner` wins over `/main` for `/main/inner/a`.
  return places
    .filter((place) => place.path && holdsLocation(locationKey(place.path), key))
    .toSorted((a, b) => b.path!.length - a.path!.length)[0]
}

/** The repository that a path belongs to; empty when it is none that Orvane knows. */
export function repoIdForPath({ repos, worktrees, commonDirectories }: KnownPlaces, path: string): string {
  if (!path) return ''
  // A worktree that is gone no longer claims its folder.
  const present = worktrees.filter(({ goneAt }) => goneAt === null)
  const holder = innermostHolding(repos, path)?.id ?? innermostHolding(present, path)?.repoId
  if (holder) return holder
  const commondir = commonDirectories.peek(path)
  // A git directory `/x/main/.git` and a repository at `/x/main` come down to the same root this
  // way.
  const rootOf = (folder: string) => locationKey(folder).replace(/[\\/]\.git$/, '')
  return (commondir && repos.find((repo) => rootOf(repo.path) === rootOf(commondir))?.id) || ''
}
