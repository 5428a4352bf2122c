import type { ConflictSide } from '#common/git/status.ts'
import type { DiscardOrigin } from './staging/discard-plan.ts'
import { createStageStates, narrowStaging, type RowStageState, type StagingModel } from './staging/staging-model.ts'

/** What a person can do to the files of a worktree. No paths mean everything; an empty list means nothing. */
export interface WorkingTreeActions {
  staging: StagingModel
  /** How far a file is staged, or a folder by its path with a slash. */
  stageStateOf: (path: string) => RowStageState
  /** Paths that an action works on. */
  stagingBusy: ReadonlySet<string>
  commitInFlight: boolean
  setCommitInFlight: (inFlight: boolean) => void
  onStage: (paths?: readonly string[]) => void
  onUnstage: (paths?: readonly string[]) => void
  /** Stages what isn't staged, or else unstages it; conflicted files are marked as resolved. */
  onToggleStage: (paths: readonly string[]) => void
  onDiscard: (paths: readonly string[], from?: DiscardOrigin) => void
  onDelete: (paths: readonly string[]) => void
  onResolveSide: (paths: readonly string[], side: ConflictSide) => void
  /** Answers whether the person wants to amend a commit that is pushed already. */
  confirmAmendPushed: () => Promise<boolean>
}

/** For a list that shows only some of the files: what it offers concerns no others. */
export function narrowActions(actions: WorkingTreeActions, isShown: (path: string) => boolean): WorkingTreeActions {
  const staging = narrowStaging(actions.staging, isShown)
  return { ...actions, staging, stageStateOf: createStageStates(staging, actions.stagingBusy) }
}
