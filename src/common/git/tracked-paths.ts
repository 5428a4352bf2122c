// Every answer names the `snapshot` of tracked files that it was read from.

export type TrackedLevel = { snapshot: string; /** Ends in a slash; empty for the root. */ folder: string } & (
  | { unchanged: true }
  | { unchanged?: false; /** Names. */ files: string[]; folders: { path: string; fileCount: number }[] }
)

export interface TrackedSummary {
  snapshot: string
  fileCount: number
  folderCount: number
}

/** Full paths in tree order: a folder's subfolders, then its own files, each in natural order. */
export interface TrackedPaths {
  snapshot: string
  paths: string[]
  total: number
  truncated: boolean
}

/** One entry per path that was asked for, in that order. */
export interface TrackedLookup {
  snapshot: string
  tracked: boolean[]
}

export interface TrackedRanks extends TrackedLookup {
  /** Where each path is in tree order, or would be inserted. */
  ranks: number[]
}

export const normalizeTrackedFilter = (filter: string): string => filter.trim().toLowerCase()
