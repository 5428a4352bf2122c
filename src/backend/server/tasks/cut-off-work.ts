import type { AdapterInstallService } from '#backend/agents/launch/install-service.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { RepoRegistry } from '#backend/repos/catalog/registry.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import type { createSetupCommands } from '#backend/repos/commands/setup-commands.ts'
import type { createWorktreeDiscovery } from '#backend/repos/discovery/discovery.ts'
import type { RemovedWorktrees } from '#backend/repos/worktrees/removed/removed-worktrees.ts'
import type { TaskLauncher } from '#backend/tasks/launch/task-launcher.ts'
import type { TaskService } from '#backend/tasks/service/task-service.ts'
import type { TaskShareService } from '#backend/tasks/sharing/task-share-service.ts'
import type { ServiceContext } from '../services.ts'

interface Neighbours {
  agent: Pick<AgentSessionManager, 'resumeAccountMoves' | 'resumeCutOffPrompts' | 'resumeDeferredMoves'>
  approvals: Pick<ApprovalQueue, 'resumeCutOff'>
  launcher: Pick<TaskLauncher, 'resumeCutOff'>
  tasks: Pick<TaskService, 'resumeCutOff' | 'resumeDeletions'>
  taskSharing: Pick<TaskShareService, 'resumeCutOff'>
  discovery: Pick<ReturnType<typeof createWorktreeDiscovery>, 'recoverDeletions' | 'finishReturns'>
  catalog: Pick<RepoRegistry, 'resumeRemovals'>
  repoCommands: Pick<ReturnType<typeof createSetupCommands>, 'resumeSetupCommands'>
  resumeImports: () => void
  removed: Pick<RemovedWorktrees, 'sweep'>
  git: Pick<GitService, 'removeCutOffClones'>
  launching: { installs: Pick<AdapterInstallService, 'resumeMutations'> }
  /**
   * Settles when the agents that outlived the last back end were found again. Until then, they would seem to have
   * ended.
   */
  recovered: Promise<unknown>
}

/**
 * Continues what the last back end had begun and not finished. Launches, setup commands, installs of agents, approved
 * actions, prompts, account moves, deletions of tasks and repositories, and shared tasks continue at once; imports from
 * other programs and clean-ups later, when the start is over. An incomplete clone is deleted then.
 */
export async function resumeCutOffWork(
  { background, logger, started }: Pick<ServiceContext, 'background' | 'logger' | 'started'>,
  neighbours: Neighbours,
): Promise<void> {
  const { agent, approvals, catalog, launcher, tasks, taskSharing, discovery, repoCommands, launching } = neighbours
  try {
    await Promise.allSettled([neighbours.recovered])
    if (background.aborted) return
    launching.installs.resumeMutations()
    agent.resumeDeferredMoves()
    approvals.resumeCutOff()
    // Nobody should go on working in a task that is about to be deleted.
    const atOnce = Promise.all([
      launcher.resumeCutOff(),
      agent.resumeCutOffPrompts(),
      agent.resumeAccountMoves(),
      tasks.resumeDeletions(),
      catalog.resumeRemovals(),
      taskSharing.resumeCutOff(),
      repoCommands.resumeSetupCommands(),
    ])
    await started
    if (background.aborted) return
    neighbours.resumeImports()
    // A worktree that is half gone would seem to have changes.
    await discovery.recoverDeletions()
    await discovery.finishReturns()
    void neighbours.removed.sweep()
    await Promise.all([atOnce, tasks.resumeCutOff(), neighbours.git.removeCutOffClones()])
  } catch (err) {
    if (!background.aborted) logger.warn('work that was cut off could not go on', { err })
  }
}
