/** The kinds of entry in a folder. An entry can be several of these: a link to a folder is a folder too. */
export const entryKinds = { file: 1, directory: 2, symbolicLink: 64 } as const

export interface DirectoryEntry {
  name: string
  /** The entry's kinds, as bits of `entryKinds`. */
  type: number
}

export interface DirectoryListing {
  /** The folder's absolute path. */
  path: string
  /** The folder above; null at the root. */
  parent: string | null
  entries: DirectoryEntry[]
  /** Whether the folder has more entries than these. */
  truncated: boolean
  /** Why the folder can't be read. */
  error?: string
  /** The file system's code for the error, such as `ENOENT`. */
  errorCode?: string
}

export const isFolder = ({ type }: DirectoryEntry): boolean => (type & entryKinds.directory) !== 0

export interface PathFacts {
  /** The path as it was asked for. */
  path: string
  resolvedPath: string
  exists: boolean
  kind?: 'file' | 'folder' | 'other'
}

/** A path as the disk names it, and the known place that holds it. */
export interface FileLocation {
  /** The absolute path without links. */
  path: string
  exists: boolean
  kind?: 'file' | 'directory' | 'other'
  container?: FileContainer
}

/** The known place that holds a file. `relPath` has `/` between its segments, and is empty for the root itself. */
export type FileContainer = { rootPath: string; relPath: string } & (
  | { kind: 'worktree'; repoId: string; worktreeId: string | null; ignored: boolean }
  | { kind: 'folder'; resourceId: string }
)

export interface FolderSearchHit {
  /** The path, relative to the folder. */
  path: string
  name: string
  isDir: boolean
}
