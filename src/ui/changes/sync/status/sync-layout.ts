import { isSameCommit } from '#common/git/revisions.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import type { BranchComparison } from '#ui/work/git/sync-reads.ts'
import type { BranchStatusSummary } from '#ui/work/git/branch-summary.ts'
import type { OwnPullRequest } from './own-pull-requests.ts'

/** A branch with nothing to do needs one line only. */
export type SyncLayout = { kind: 'full' } | { kind: 'one-line'; oneLine: 'merged' | 'nothing-yet' }

interface LayoutFacts {
  status: Pick<StatusAnswer, 'detached' | 'head'>
  summary: BranchStatusSummary
  detection: BranchComparison | undefined
  detectFailed: boolean
  operationStopped: boolean
  /** Pull requests whose head is the branch. */
  ownPullRequests: readonly Pick<OwnPullRequest, 'merged' | 'headSha'>[]
  /** The repository's own folder, on the branch that all others land on. */
  mainOnDefaultBranch: boolean
}

/** The work of a branch is where it was to go. */
export const hasLanded = ({
  detection,
  ownPullRequests,
  mainOnDefaultBranch,
}: Pick<LayoutFacts, 'detection' | 'ownPullRequests' | 'mainOnDefaultBranch'>): boolean =>
  !mainOnDefaultBranch && (Boolean(detection?.landed) || ownPullRequests.some(({ merged }) => merged))

/** What came after the merge, or was never committed. */
function holdsMore({ status, summary, detection, ownPullRequests }: LayoutFacts): boolean {
  if (summary.uncommittedFiles > 0 || summary.uncountedFolders) return true
  if (detection?.landed || (detection && (summary.commits?.count ?? 0) === 0)) return false
  return !ownPullRequests.some(({ merged, headSha }) => merged && isSameCommit(headSha, status.head))
}

/** The branch has moved since it was compared, as after a commit: nobody knows yet whether there is nothing to do. */
const isOutrun = ({ status, detection }: LayoutFacts) => Boolean(detection?.target) && detection!.head !== status.head

export function chooseSyncLayout(facts: LayoutFacts): SyncLayout {
  const { status, summary, detectFailed, operationStopped } = facts
  if (operationStopped || isOutrun(facts)) return { kind: 'full' }
  if (hasLanded(facts)) return holdsMore(facts) ? { kind: 'full' } : { kind: 'one-line', oneLine: 'merged' }
  const { mergeTarget, uncommittedFiles, uncountedFolders, commits } = summary
  const isClean = uncommittedFiles === 0 && !uncountedFolders
  const isLevel = !mergeTarget || (mergeTarget.behind === 0 && !mergeTarget.conflicts)
  const hasNothing = isClean && (commits?.count ?? 0) === 0
  return hasNothing && !status.detached && !detectFailed && isLevel
    ? { kind: 'one-line', oneLine: 'nothing-yet' }
    : { kind: 'full' }
}
