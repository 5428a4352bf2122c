import { statSync } from 'node:fs'
import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import { openOutsideFile, readOutsideTextSync } from './outside-files.ts'

const maxParses = 4

const isSameVersion = (a: Stats, b: Stats) => a.size === b.size && a.mtimeMs === b.mtimeMs && a.ino === b.ino

interface Versioned<T> {
  value: T
  version: Stats
}

/** Values by path, from least to most recently used. */
function createRecentFiles<T>(maxEntries: number) {
  const entries = new Map<string, Versioned<T>>()
  return {
    forget: (path: string) => void entries.delete(path),
    paths: () => [...entries.keys()],
    /** The value for exactly this version of the file. A value of another version is forgotten. */
    find(path: string, version: Stats): Versioned<T> | undefined {
      const entry = entries.get(path)
      entries.delete(path)
      if (!entry || !isSameVersion(entry.version, version)) return undefined
      entries.set(path, entry)
      return entry
    },
    add(path: string, entry: Versioned<T>): void {
      entries.delete(path)
      entries.set(path, entry)
      const [oldest] = entries.keys()
      if (entries.size > maxEntries && oldest !== undefined) entries.delete(oldest)
    },
  }
}

export interface FileMetadata<T> {
  value: T
  /** When the parsed version was last modified, in milliseconds. */
  mtime: number
}

export interface FileMetadataCache<T> {
  /**
   * `known` is the file's status where the caller has it, and saves reading that again. Null for anything that is no
   * file, or has no value.
   */
  (path: string, known?: Stats): Promise<FileMetadata<T> | null>
  /** Forgets all but these paths. */
  prune(keep: ReadonlySet<string>): void
}

/** Remembers what `parse` made of a file while that stays unchanged. A `parse` that fails or answers null has no value. */
export function createFileMetadataCache<T>(
  parse: (file: FileHandle, size: number) => Promise<T | null>,
  maxEntries = 4096,
): FileMetadataCache<T> {
  const files = createRecentFiles<T>(maxEntries)
  const pending = new Map<string, Promise<FileMetadata<T> | null>>()

  async function lookUp(path: string, known: Stats | undefined): Promise<FileMetadata<T> | null> {
    let version = known ?? (await stat(path))
    for (let parses = 0; parses < maxParses; parses += 1) {
      if (!version.isFile()) break
      const cached = files.find(path, version)
      if (cached) return { value: cached.value, mtime: cached.version.mtimeMs }

      await using file = await openOutsideFile(path)
      const value = await parse(file, version.size).catch(() => null)
      const [opened, newest] = [await file.stat(), await stat(path)]
      if (isSameVersion(opened, version) && isSameVersion(newest, version)) {
        if (value === null) return null
        files.add(path, { value, version })
        return { value, mtime: version.mtimeMs }
      }
      // It changed under the parser, which may have seen half of either version.
      version = newest
    }
    files.forget(path)
    return null
  }

  const find = (path: string, known?: Stats) => {
    const running = pending.get(path)
    if (running) return running
    // A listing asks for thousands of files that have not changed.
    const cached = known?.isFile() ? files.find(path, known) : undefined
    if (cached) return Promise.resolve({ value: cached.value, mtime: cached.version.mtimeMs })
    const lookup = lookUp(path, known)
      .catch(() => {
        files.forget(path)
        return null
      })
      .finally(() => pending.delete(path))
    pending.set(path, lookup)
    return lookup
  }
  const prune = (keep: ReadonlySet<string>) => {
    for (const path of files.paths()) if (!keep.has(path)) files.forget(path)
  }
  return Object.assign(find, { prune })
}

/** Remembers what `parse` made of a file's text while that stays unchanged. Answers nothing on any failure. */
export function createParsedFileCache<T>(parse: (text: string) => T, maxEntries = 64): (path: string) => T | undefined {
  const files = createRecentFiles<T>(maxEntries)
  return (path) => {
    try {
      const version = statSync(path)
      const cached = files.find(path, version)
      if (cached) return cached.value
      const value = parse(readOutsideTextSync(path))
      files.add(path, { value, version })
      return value
    } catch {
      files.forget(path)
      return undefined
    }
  }
}
