import type { TaskSummary, TaskWorktreeEntry } from '#common/tasks/task-summary.ts'
import type { PendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import { itemRefOf } from '#ui/work/launch/launch-task.ts'

/** What a starting task is told by. What is optional is absent when it isn't known. */
export interface LaunchStageFacts {
  /** Empty while the task is not read. */
  taskName: string
  /** Making a worktree is one of the launch's steps. */
  worktree: boolean
  /** One was asked for, and the task has none. */
  worktreeMissed: boolean
  /** The repository that is cloned for it. */
  repo?: string
  link?: string
  linkUnread?: string
  branch?: string
  itemRef?: string
}

const listLive = (task: TaskSummary | undefined) => task?.worktreeEntries.filter(({ goneAt }) => goneAt === null) ?? []

/** Picks the worktree that a task's launch is about: the preferred one, or else the first live one with a branch. */
export function pickTaskWorktree(
  task: TaskSummary | undefined,
  preferredId: string | undefined,
): TaskWorktreeEntry | undefined {
  const onBranch = listLive(task).filter(({ branch }) => branch)
  return onBranch.find(({ worktreeId }) => worktreeId === preferredId) ?? onBranch[0]
}

export function launchStageFacts(
  task: TaskSummary | undefined,
  { stagesWorktree = false, clonedRepo: repo, readLink: link, unreadLink: linkUnread, itemRef }: PendingLaunchInfo = {},
  preferredWorktreeId?: string,
): LaunchStageFacts {
  const isLive = listLive(task).length > 0
  const branch = pickTaskWorktree(task, preferredWorktreeId)?.branch
  const [item] = [...(task?.issueLinks ?? []), ...(task?.prLinks ?? [])]
  const ref = (item && itemRefOf(item)) ?? itemRef
  return {
    taskName: task?.name ?? '',
    worktree: isLive || stagesWorktree,
    worktreeMissed: task !== undefined && stagesWorktree && !isLive,
    ...(repo && { repo }),
    ...(link && { link }),
    ...(linkUnread && { linkUnread }),
    ...(branch && { branch: branch.replace(/^refs\/heads\//, '') }),
    ...(ref && { itemRef: ref }),
  }
}
