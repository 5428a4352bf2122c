import type { CommitFailure } from './commit-failure.ts'

export interface FailureNotice {
  worktreeResourceId: string
  branch: string
  failure: CommitFailure
  /** Leads to the form again; null where the worktree is shown without a task. */
  showForm: (() => void) | null
}

export type NoticeDecision = 'show' | 'hold' | 'neither'

/** `isParked`: no view shows the worktree's commit form. One that is in sight tells of the failure itself. */
export function decideFailureNotice(isFocused: boolean, isParked: boolean, failure: CommitFailure): NoticeDecision {
  if (failure.kind === 'cancelled') return 'neither'
  if (!isFocused) return 'hold'
  return isParked ? 'show' : 'neither'
}

interface GatePorts {
  isFocused: () => boolean
  /** Answers the function that ends it. */
  onFocusChange: (listener: () => void) => () => void
  isParked: (worktreeResourceId: string) => boolean
  show: (notice: FailureNotice) => void
}

/** Nobody reads a notice while they work elsewhere: it waits until the window has the focus, and may be settled by then. */
export function createNoticeGate({ isFocused, onFocusChange, isParked, show }: GatePorts) {
  const held = new Map<string, FailureNotice>()
  let stopWaiting: (() => void) | undefined
  const decide = (notice: FailureNotice) =>
    decideFailureNotice(isFocused(), isParked(notice.worktreeResourceId), notice.failure)

  function release() {
    if (!isFocused()) return
    const waiting = [...held.values()]
    held.clear()
    stopWaiting?.()
    stopWaiting = undefined
    for (const notice of waiting) if (decide(notice) === 'show') show(notice)
  }
  return {
    raise(notice: FailureNotice): void {
      const decision = decide(notice)
      if (decision === 'neither') return
      held.delete(notice.worktreeResourceId)
      if (decision === 'show') return show(notice)
      held.set(notice.worktreeResourceId, notice)
      stopWaiting ??= onFocusChange(release)
    },
  }
}
