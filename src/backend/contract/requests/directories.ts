/** What stands in a folder; an entry can be several of these. A link to a folder is a folder too. */
export const entryKinds = { file: 1, directory: 2, symbolicLink: 64 } as const

export interface DirectoryEntry {
  name: string
  /** Bits of `entryKinds`. */
  type: number
}

export interface DirectoryListing {
  /** Absolute. */
  path: string
  /** Null at the root. */
  parent: string | null
  entries: DirectoryEntry[]
  /** There are more. */
  truncated: boolean
  /** Why the folder can't be read. */
  error?: string
  /** That of the file system, such as `ENOENT`. */
  errorCode?: string
}

export const isFolder = ({ type }: DirectoryEntry): boolean => (type & entryKinds.directory) !== 0

export interface PathFacts {
  /** As it was asked for. */
  path: string
  resolvedPath: string
  exists: boolean
  kind?: 'file' | 'folder' | 'other'
}

/** A path as the disk names it, and the known place that holds it. */
export interface FileLocation {
  /** Absolute, and without links. */
  path: string
  exists: boolean
  kind?: 'file' | 'directory' | 'other'
  container?: FileContainer
}

/** `relPath` has `/` between its segments, and is empty for the root itself. */
export type FileContainer = { rootPath: string; relPath: string } & (
  | { kind: 'worktree'; repoId: string; worktreeId: string | null; ignored: boolean }
  | { kind: 'folder'; resourceId: string }
)

export interface FolderSearchHit {
  /** Relative to the folder. */
  path: string
  name: string
  isDir: boolean
}
