/*
 * Gathers what is known of a worktree's branch into one record for display. The hooks read first;
 * their answers and the given facts yield the summary, which feeds the layout. Both then decide
 * whether the pull request is passed on, and the next step is found last, from all of these. The
 * derived values are worked out anew on each render.
 */
import type { StatusAnswer } from '#common/git/status.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { stageStateOf } from '#ui/work/tasks/stage-request.ts'
import { useDefaultBranch } from '#ui/work/git/branch-reads.ts'
import { useTaskStages } from '#ui/work/tasks/task-stages.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import type { BranchComparison } from '#ui/work/git/sync-reads.ts'
import { useBranchPullRequest, type BranchPullRequest } from './status/branch-pull-request.ts'
import { summarizeBranch, type BranchStatusSummary } from '#ui/work/git/branch-summary.ts'
import { findNextStep, type NextStep } from './status/next-step.ts'
import { useOwnPullRequests, type OwnPullRequest } from './status/own-pull-requests.ts'
import { chooseSyncLayout, type SyncLayout } from './status/sync-layout.ts'
import { useRepositoryForPath } from './use-repository-for-path.ts'
import { useSyncActions, type SyncActions } from './use-sync-actions.tsx'

export interface BranchRoadFacts {
  taskId: string | null
  worktree: ChangesWorktree
  status: StatusAnswer
  detection: BranchComparison | undefined
  detectFailed: boolean
}

export interface BranchRoad {
  repoPath: string
  summary: BranchStatusSummary
  layout: SyncLayout
  actions: SyncActions
  ownPullRequests: readonly OwnPullRequest[]
  pullRequest: BranchPullRequest | null
  /** Absent while the task is for more than what has landed. */
  doneTask: TaskSummary | undefined
  next: NextStep | null
}

/**
 * The task itself has to be active and its effective stage done. A task that isn't loaded gives
 * undefined too, so absence alone doesn't prove that work remains.
 */
function useDoneTask(taskId: string | null): TaskSummary | undefined {
  const { data: task } = useTask(taskId ?? undefined)
  const { data: stages } = useTaskStages()
  if (task?.status !== 'active') return undefined
  const record = stages?.find((each) => each.taskId === taskId)
  return stageStateOf(task, record).effective === 'done' ? task : undefined
}

/** How far a branch is between its first change and its merge, and what comes next. */
export function useBranchRoad(facts: BranchRoadFacts): BranchRoad {
  const { taskId, worktree, status, detection, detectFailed } = facts
  const { path, repoId } = worktree
  const repo = useRepositoryForPath(repoId, path)
  const isMain = repo?.path === path
  // The answer matters only for the repository's own checkout: in any other worktree
  // `mainOnDefaultBranch` is false whatever the default branch is.
  const { data: defaultBranch } = useDefaultBranch(repo?.path ?? '', isMain)
  const ownPullRequests = useOwnPullRequests(worktree, taskId)
  const actions = useSyncActions(worktree, status, detection)
  const { remote } = actions
  // Needs the upstream that `useSyncActions` works out, so that hook has to come first.
  const pullRequest = useBranchPullRequest(worktree, taskId, remote.upstream)
  const doneTask = useDoneTask(taskId)
  const summary = summarizeBranch(status, detection, { detectFailed })
  const layout = chooseSyncLayout({
    status,
    summary,
    detection,
    detectFailed,
    operationStopped: status.operation !== undefined,
    ownPullRequests,
    mainOnDefaultBranch: isMain && defaultBranch === status.branch,
  })
  // GitHub takes none without a commit.
  const isProposable = pullRequest?.kind === 'open' || (summary.mergeTarget?.ahead ?? 0) > 0
  // An open pull request passes even at 0 commits ahead; otherwise a branch 0 ahead, or one
  // without a merge target, gives null. A layout other than `full` withholds it as well, and
  // `findNextStep` gets this same value, so the step can't rest on a pull request that the result
  // leaves out.
  const shown = isProposable && layout.kind === 'full' ? pullRequest : null
  return {
    repoPath: repo?.path ?? path,
    summary,
    layout,
    actions,
    ownPullRequests,
    pullRequest: shown,
    doneTask,
    next: findNextStep({
      status,
      summary,
      layout,
      remote,
      pullRequest: shown,
      isTaskDone: doneTask !== undefined,
    }),
  }
}
