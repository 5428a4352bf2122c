import { realpathSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { locationKey } from '#backend/storage/tables/location-keys.ts'

/** Tells which worktree holds a path that a tool call names. */
export interface WorktreePathLookup {
  /** The id of the worktree that holds the path. Null for a path outside of all, or one that nobody can place. */
  resolve(path: string, workingFolder: string): string | null
  /** Reads the list of worktrees anew, because it has changed. */
  invalidate(): void
}

export interface ListedWorktree {
  id: string
  path: string
  /** Set when the worktree's folder is gone. */
  goneAt?: unknown
}

export function createWorktreePathLookup({
  listWorktrees,
  platform = process.platform,
  realPath = readRealPath,
}: {
  listWorktrees: () => readonly ListedWorktree[]
  platform?: NodeJS.Platform
  realPath?: (path: string) => string | null
}): WorktreePathLookup {
  const rules = platform === 'win32' ? win32 : posix
  let places: Map<string, { id: string; isGone: boolean }> | null = null
  /** The real paths of folders. They are kept when the list is read anew, since each costs a look at the disk. */
  let realPaths = new Map<string, string>()

  function build() {
    const built: NonNullable<typeof places> = new Map()
    const found: typeof realPaths = new Map()
    const add = (path: string, id: string, isGone: boolean) => {
      const key = locationKey(path, platform)
      if (!built.has(key) || (built.get(key)!.isGone && !isGone)) built.set(key, { id, isGone })
    }
    for (const { id, path, goneAt } of listWorktrees()) {
      add(path, id, Boolean(goneAt))
      const real = goneAt ? null : (realPaths.get(path) ?? realPath(path))
      if (real === null) continue
      found.set(path, real)
      add(real, id, false)
    }
    realPaths = found
    return built
  }

  return {
    resolve(path, workingFolder) {
      if (path === '' || !(rules.isAbsolute(path) || rules.isAbsolute(workingFolder))) return null
      places ??= build()
      let folder = locationKey(rules.isAbsolute(path) ? path : rules.join(workingFolder, path), platform)
      // Upwards from the path itself, so that a nested worktree comes before the one around it.
      for (;;) {
        const place = places.get(folder)
        if (place) return place.id
        const parent = rules.dirname(folder)
        if (parent === folder) return null
        folder = parent
      }
    },
    invalidate() {
      places = null
    },
  }
}

function readRealPath(path: string): string | null {
  try {
    return realpathSync.native(path)
  } catch {
    return null
  }
}
