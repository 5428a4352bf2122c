import type { SyncRunAnswer, SyncStatus } from '#common/git/branch-sync.ts'

/** What the person can do with an update, besides preparing one. */
export type UpdateAction = 'push' | 'apply' | 'applyPush' | 'undoApply' | 'undoPush' | 'retryUndoPush'

/**
 * `empty`: there was nothing to bring in. `prepared`: the result isn't on the branch. `applied`: it is. In `failed`, conflicts
 * or an error kept it from being made.
 */
export type UpdateView = 'idle' | 'running' | 'empty' | 'failed' | 'prepared' | 'applied'

export interface ActionPlan {
  primary: UpdateAction
  /** Stand beside it. */
  secondary?: readonly UpdateAction[]
  /** Stand in a menu. */
  menu?: readonly UpdateAction[]
}

export interface ActionPlanFacts {
  /** There is a remote to push to. */
  canPush: boolean
  pushAfterUpdate: boolean
  /** The branch is on its remote already. */
  published?: boolean
  /** The branch has something that the remote lacks. */
  pushAvailable: boolean
  status: Pick<SyncStatus, 'state'> | undefined
  undoPushAvailable?: boolean
  /** An undone push didn't reach the remote, and can be tried again. */
  undoPushRetry?: boolean
}

interface ConflictFacts {
  view: UpdateView
  /** A model is there to decide conflicts, and the person lets it. */
  hasModel: boolean
  ai: boolean
  /** Git expects conflicts. */
  willConflict: boolean
  lastRun: SyncRunAnswer | null
}

/** An update would stop at its conflicts, so git is the way on. */
export function needsGit({ view, hasModel, ai, willConflict, lastRun }: ConflictFacts): boolean {
  if (hasModel && ai) return false
  return view === 'failed' ? (lastRun?.unresolvedFiles?.length ?? 0) > 0 : view === 'idle' && willConflict
}

export function planUpdateActions(view: UpdateView, facts: ActionPlanFacts): ActionPlan | undefined {
  const { canPush, pushAfterUpdate, published = true, pushAvailable, status } = facts
  const { undoPushAvailable = false, undoPushRetry = false } = facts
  const isModified = status?.state === 'modified'
  const isPushReady = canPush && pushAvailable && !isModified
  switch (view) {
    case 'idle':
    case 'empty':
      return isPushReady ? { primary: 'push' } : undefined
    case 'prepared':
      if (undoPushRetry) return { primary: 'retryUndoPush' }
      if (!canPush) return { primary: 'apply' }
      if (!pushAfterUpdate) return { primary: 'apply', menu: ['applyPush'] }
      return { primary: published ? 'applyPush' : 'apply' }
    case 'applied':
      if (isModified) return undefined
      if (isPushReady && published) {
        return { primary: 'push', secondary: ['undoApply', ...(undoPushAvailable ? (['undoPush'] as const) : [])] }
      }
      if (isPushReady) return { primary: 'undoApply', menu: ['push'] }
      return { primary: 'undoApply', ...(undoPushAvailable && { menu: ['undoPush'] }) }
    default:
      return undefined
  }
}
