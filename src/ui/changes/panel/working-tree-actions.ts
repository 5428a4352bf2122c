import { createContext } from 'react'
import type { ConflictedFile, ConflictSide } from '#common/git/status.ts'

/** `mixed`: some of its changes are staged. */
export type StageState = boolean | 'mixed'

export interface StagingModel {
  byPath: ReadonlyMap<string, StageState>
  stagedCount: number
  /** With the files inside listed folders. */
  total: number
  /** Untracked folders whose files git doesn't list. */
  folderPaths: ReadonlySet<string>
  /** Null when uncounted. */
  folderFileCounts: ReadonlyMap<string, number | null>
  uncountedFolders: readonly string[]
  hiddenFileCount: number
  conflicted: ReadonlyMap<string, ConflictedFile>
  untracked: ReadonlySet<string>
}

/** No paths mean everything; an empty list means nothing. */
export interface WorkingTreeActions {
  staging: StagingModel
  /** Paths that an action works on. */
  stagingBusy: ReadonlySet<string>
  commitInFlight: boolean
  setCommitInFlight: (inFlight: boolean) => void
  onStage: (paths?: readonly string[]) => void
  onUnstage: (paths?: readonly string[]) => void
  onDiscard: (paths?: readonly string[]) => void
  onDelete: (paths: readonly string[]) => void
  onResolveSide: (paths: readonly string[], side: ConflictSide) => void
  /** Answers whether the person wants to amend a commit that is pushed already. */
  confirmAmendPushed: () => Promise<boolean>
}

/** Null outside a changes panel. */
export const WorkingTreeActionsContext = createContext<WorkingTreeActions | null>(null)
