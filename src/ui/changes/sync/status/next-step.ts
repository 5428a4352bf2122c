import type { StatusAnswer } from '#common/git/status.ts'
import { countUncommitted, type BranchStatusSummary } from '#ui/work/git/branch-summary.ts'
import type { BranchPullRequest } from './branch-pull-request.ts'
import type { RemoteState } from '#ui/work/git/remote-state.ts'
import type { SyncLayout } from './sync-layout.ts'

/**
 * The road of a branch: `commit`, then `remote` (what `RemoteState.next` says), `propose` its pull request, `merge` it,
 * and `archive` its task.
 * `resolve` and `continue` what git has stopped, and `update` from the target, where that is in the way.
 */
export type NextStep = 'resolve' | 'continue' | 'commit' | 'remote' | 'update' | 'propose' | 'merge' | 'archive'

/** What the files of a checkout wait for, before anything is done with its branch. */
export function findFilesStep(status: StatusAnswer): 'resolve' | 'continue' | 'commit' | null {
  if (status.conflicted.length > 0) return 'resolve'
  if (status.operation) return 'continue'
  const { uncommittedFiles, uncountedFolders } = countUncommitted(status)
  return uncommittedFiles > 0 || uncountedFolders ? 'commit' : null
}

interface RoadFacts {
  status: StatusAnswer
  summary: Pick<BranchStatusSummary, 'mergeTarget'>
  layout: SyncLayout
  remote: Pick<RemoteState, 'upstream' | 'next'>
  pullRequest: BranchPullRequest | null
  /** All that its task was for has landed. */
  isTaskDone: boolean
}

/** The one step that every view of a branch offers first; null where there is none, or nobody knows it yet. */
export function findNextStep(facts: RoadFacts): NextStep | null {
  const { status, summary, layout, remote, pullRequest, isTaskDone } = facts
  const first = findFilesStep(status)
  if (first) return first
  if (layout.kind === 'one-line') {
    if (remote.next === 'pull') return 'remote'
    return layout.oneLine === 'merged' && isTaskDone ? 'archive' : null
  }
  const collides = summary.mergeTarget?.conflicts === true
  // As long as nobody else has its commits, a rebase replaces none of theirs.
  if (collides && remote.upstream === null) return 'update'
  if (remote.next !== null) return 'remote'
  if (collides) return 'update'
  if (pullRequest?.kind === 'none') return 'propose'
  if (pullRequest?.isBehind) return 'update'
  return pullRequest?.isMergeable ? 'merge' : null
}
