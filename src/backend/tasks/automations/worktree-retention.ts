import type { AutomationParts } from './automation-parts.ts'

export const worktreeRetentionMs = 7 * 24 * 3_600_000

/**
 * Every run may make a worktree, and nobody is there to clean up. Those go whose task an automation has finished and
 * nobody has touched since. The clean-up keeps any that holds work; the branch stays, and a follow-up or the
 * person can bring the worktree back.
 */
export async function reclaimIdleAutomationWorktrees(
  { agent, db, tasks }: Pick<AutomationParts, 'agent' | 'db' | 'tasks'>,
  now: number,
  signal: AbortSignal,
): Promise<void> {
  const cutoff = new Date(now - worktreeRetentionMs).toISOString()

  function isLeftAlone(taskId: string): boolean {
    const task = db.getTaskSummary(taskId)
    const mark = db.getTaskStage(taskId)?.explicit
    const isFinished = mark?.source === 'automation' && mark.stage === 'done' && mark.setAt < cutoff
    const isQuiet = db.getSessionsForTask(taskId).every(({ lastActiveAt }) => lastActiveAt < cutoff)
    return isFinished && isQuiet && task?.status === 'active' && !task.starred && task.updatedAt < cutoff
  }

  for (const { taskId, worktreeId, boundAt } of db.listRetainedAutomationWorktrees()) {
    if (signal.aborted) return
    if (boundAt >= cutoff || !isLeftAlone(taskId)) continue
    // An idle agent stays for ever, and would keep its worktree. Its conversation can be resumed.
    await agent.stopTaskAgents([taskId])
    await tasks.reclaimAutomationWorktrees(taskId, [worktreeId], true)
  }
}
