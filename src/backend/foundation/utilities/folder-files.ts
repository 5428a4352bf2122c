import { readdir } from 'node:fs/promises'
import { isAbsolute, join, normalize } from 'node:path'
import { LruCache } from '#common/collections/lru-cache.ts'
import type { FolderSearchHit } from '#contract/requests/directories.ts'

const maxListedFiles = 50_000
const maxIndexedFolders = 16
const indexLifetimeMs = 30_000

export interface FolderFileListing {
  /** Paths relative to the folder, with `/` between the segments. */
  files: string[]
  /** The folder holds more files than are listed. */
  truncated: boolean
}

/** Files near the top come first. Hidden folders and `node_modules` are passed over. */
export async function listFolderFiles(folder: string, max = maxListedFiles): Promise<FolderFileListing> {
  const root = normalize(folder)
  if (!isAbsolute(root)) throw new Error(`listFolderFiles requires an absolute path, got: ${folder}`)
  const files: string[] = []
  // Grows while it is walked.
  const folders = ['']
  for (const parent of folders) {
    const entries = await readdir(join(root, parent), { withFileTypes: true }).catch(() => [])
    for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      const path = parent === '' ? entry.name : `${parent}/${entry.name}`
      if (entry.isDirectory()) {
        if (entry.name !== 'node_modules' && !entry.name.startsWith('.')) folders.push(path)
      } else if (entry.isFile()) {
        if (files.length >= max) return { files, truncated: true }
        files.push(path)
      }
    }
  }
  return { files, truncated: false }
}

/** Every file of a folder and every folder on the way to one, both sorted. */
export interface FolderFiles {
  paths: string[]
  dirs: string[]
}

export interface FolderFileIndex {
  /** `fresh` reads the folder again, for example after the user has added a file. */
  files(folder: string, options?: { fresh?: boolean }): Promise<FolderFiles>
}

export interface FolderFileIndexOptions {
  /** Answers the tracked files when the folder is a repository. */
  listRepoFiles: (folder: string) => Promise<string[] | null | undefined>
}

/** Remembers the files of the folders that were searched last. */
export function createFolderFileIndex({ listRepoFiles }: FolderFileIndexOptions): FolderFileIndex {
  const entries = new LruCache<string, { files: Promise<FolderFiles>; expiresAt: number }>({
    maxEntries: maxIndexedFolders,
  })

  const build = async (folder: string): Promise<FolderFiles> => {
    const paths = (await listRepoFiles(folder)) ?? (await listFolderFiles(folder)).files
    return { paths: paths.toSorted(), dirs: foldersOf(paths) }
  }

  return {
    files(folder, { fresh = false } = {}) {
      const known = entries.get(folder)
      if (known && !fresh && performance.now() < known.expiresAt) return known.files
      const entry = { files: build(folder), expiresAt: Infinity }
      entries.set(folder, entry)
      entry.files.then(
        () => (entry.expiresAt = performance.now() + indexLifetimeMs),
        () => {
          if (entries.get(folder) === entry) entries.delete(folder)
        },
      )
      return entry.files
    },
  }
}

function foldersOf(paths: readonly string[]): string[] {
  const dirs = new Set<string>()
  for (const path of paths) {
    // A folder that is known has brought its parents with it.
    for (
      let end = path.lastIndexOf('/');
      end > 0 && !dirs.has(path.slice(0, end));
      end = path.lastIndexOf('/', end - 1)
    ) {
      dirs.add(path.slice(0, end))
    }
  }
  return [...dirs].sort()
}

/** The files and folders whose path holds the query, folders first. The query must be in lower case. */
export function searchFolderFiles({ paths, dirs }: FolderFiles, query: string, limit: number): FolderSearchHit[] {
  const hits: FolderSearchHit[] = []
  for (const [list, isDir] of [
    [dirs, true],
    [paths, false],
  ] as const) {
    for (const path of list) {
      if (hits.length >= limit) return hits
      if (path.toLowerCase().includes(query)) hits.push({ path, name: path.slice(path.lastIndexOf('/') + 1), isDir })
    }
  }
  return hits
}
