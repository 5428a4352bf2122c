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
