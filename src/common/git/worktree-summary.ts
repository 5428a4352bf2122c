import type { MeasuredBase } from './bases.ts'

export interface SummaryUpstream {
  /** The short name, `origin/main`. */
  name: string
  /** Set only together with `branch`. */
  remote?: string
  branch?: string
  missing: boolean
}

/** Where a worktree stands. An unchanged summary stays the same object. */
export interface WorktreeSummary {
  repoPath: string
  branch?: string
  detached: boolean
  /** Absent before the first commit. */
  sha?: string
  /** Against the upstream. */
  ahead: number
  behind: number
  /** There are tracked or untracked changes. */
  dirty: boolean
  /** The last refresh, or the read of the base, failed: the other fields are from an earlier read. */
  stale: boolean
  /** The full refs whose movement can change the base. */
  baseDependsOn: string[]
  upstream?: SummaryUpstream
  base?: MeasuredBase
}

/** The counts behind a worktree's status pills. */
export interface WorktreeSignals {
  /** Changed files, each once, and untracked ones. */
  uncommittedFiles: number
  /** Something is untracked. */
  untrackedWork: boolean
  /** An untracked folder could not be counted, so `uncommittedFiles` is a lower bound. */
  uncountedFolders: boolean
  detached: boolean
  /** The branch has an upstream, and it still exists. */
  liveUpstream: boolean
  ahead: number
  behind: number
  /** Null without a base. */
  aheadOfBase: number | null
}
