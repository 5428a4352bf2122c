import type { FileSearchAnswer, FileSearchRequest } from '#common/git/file-search.ts'
import type {
  TrackedLevel,
  TrackedLookup,
  TrackedPaths,
  TrackedRanks,
  TrackedSummary,
} from '#common/git/tracked-paths.ts'

/** The file tree of a worktree, and the search for a file by name. */
export interface TrackedPathSignatures {
  /** `known` is the `snapshot` of the level that the page already has. */
  'git.readTrackedLevel': (repoPath: string, folder: string, known?: string) => TrackedLevel
  'git.trackedSummary': (repoPath: string) => TrackedSummary
  'git.filterTrackedFiles': (repoPath: string, filter: string, limit?: number) => TrackedPaths
  'git.lookupTrackedPaths': (repoPath: string, paths: readonly string[]) => TrackedLookup
  'git.rankTrackedPaths': (repoPath: string, paths: readonly string[]) => TrackedRanks
  'git.readTrackedPage': (repoPath: string, page?: { offset: number; limit: number }) => TrackedPaths
  'app.searchFiles': (request: FileSearchRequest) => FileSearchAnswer
  'app.warmFileSearch': (request: FileSearchRequest) => { truncated: boolean }
}
