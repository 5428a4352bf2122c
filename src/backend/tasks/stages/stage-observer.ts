/*
 * Works out one task's stage from git and its pull request links, without storing it. The loop
 * gathers git state and correlations by worktree id, the ownership step turns these and the link
 * checkouts into a division of pull requests among work units, and the evidence step derives the
 * stage from that.
 */
import type { EvidenceCorrelation, WorktreeGitState } from '#common/tasks/completion/evidence.ts'
import { assignPullRequestsToUnits } from '#common/tasks/completion/ownership.ts'
import { taskStageEvidence } from '#common/tasks/completion/stage-evidence.ts'
import type { TaskStageReport } from '#common/tasks/task-stages.ts'
import { createCorrelationCache, type CorrelationParts } from '../links/correlation/correlation-cache.ts'
import type { TaskLinkCorrelator } from '../links/correlation/task-link-correlator.ts'
import type { WorktreeCorrelator } from '../links/correlation/worktree-correlator.ts'
import { toTaskSummary } from '../service/task-summary.ts'

type ObserverParts = CorrelationParts &
  Pick<TaskLinkCorrelator, 'getTaskPrLinkCheckouts'> &
  Pick<WorktreeCorrelator, 'getWorktreeCorrelations'>

/**
 * Finds a task's stage as a page does, for when none is open. Undefined unless everything needed for that could be
 * read.
 */
export async function observeTaskStage(parts: ObserverParts, taskId: string): Promise<TaskStageReport | undefined> {
  const { db, git } = parts
  const cache = createCorrelationCache(parts)
  const gitByWorktree = new Map<string, WorktreeGitState>()
  const correlations = new Map<string, EvidenceCorrelation>()

  for (const { repoId, worktreeId, goneAt } of db.getTaskWorktreeEntries(taskId)) {
    if (goneAt) continue
    const context = await cache.readCorrelationContext(repoId, worktreeId)
    // One unreadable worktree ends the whole attempt, since a stage drawn from the remaining ones
    // could be wrong.
    if (!context) return undefined
    const { repoPath, worktreePath, branch, upstream } = context
    const [signals, defaults, correlation] = await Promise.all([
      git.worktreeSignals(worktreePath),
      cache.defaultBranches(repoPath),
      parts.getWorktreeCorrelations(repoId, worktreeId, taskId),
    ])
    gitByWorktree.set(worktreeId, {
      branch,
      upstreamBranch: upstream?.branch ?? null,
      defaultBranch: defaults.get('origin') ?? defaults.values().next().value ?? null,
      isMainWorktree: db.getWorktree(worktreeId)?.isMain ?? false,
      signals,
    })
    // A worktree without a correlation is just left out of the map; this is no failure.
    if (correlation) correlations.set(worktreeId, correlation)
  }
  const linkCheckouts = new Map([[taskId, (await parts.getTaskPrLinkCheckouts(taskId)).links]])

  // Read after all the waiting, so a task that was removed meanwhile yields undefined.
  const record = db.getTaskSummary(taskId)
  if (!record) return undefined
  const task = toTaskSummary(record)
  const ownership = assignPullRequestsToUnits(task, { gitByWorktree, correlations, linkCheckouts })
  const last = db.getTaskStage(taskId)
  // Only a stage that was itself observed is passed on, and explicit stages stay empty, so a stage
  // set by hand can't pass for evidence.
  const lastObservedStages = new Map(last?.observed && last.stage ? [[taskId, last.stage]] : [])
  const { settled, evidence } = taskStageEvidence(task, { lastObservedStages, explicitStages: new Map() }, ownership)
  return settled ? { taskId, stage: evidence } : undefined
}
