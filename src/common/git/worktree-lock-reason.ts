const taskLockStart = 'Orvane task '

/** The reason of `git worktree lock` by which a task holds a worktree. */
export const taskLockReason = (taskId: string): string => taskLockStart + taskId

/** Undefined for the lock of another tool or of a person. */
export function taskIdOfLockReason(reason: string | null | undefined): string | undefined {
  const taskId = reason?.startsWith(taskLockStart) ? reason.slice(taskLockStart.length) : ''
  return /^\S+$/.test(taskId) ? taskId : undefined
}
