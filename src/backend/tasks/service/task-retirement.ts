import { rm } from 'node:fs/promises'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { ArchiveOptions, TaskBatchResult } from '#common/tasks/cleanup.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { folderlessAttachments } from '../attachments/attachment-folders.ts'
import { planWorktreeCleanup, withoutRepeatedTargets, type CleanupPlan } from '../cleanup/cleanup-plan.ts'
import { runWorktreeCleanup, type CleanupOptions } from '../cleanup/cleanup-runner.ts'
import { claimTaskWorktreeLocks, releaseTaskWorktreeLocks, type DiscoveryCache } from '../locks/task-locks.ts'
import { requireTask } from './task-errors.ts'
import type { TaskParts } from './task-parts.ts'
import type { ArchiveContext, TaskService } from './task-service.ts'
import { deleteTaskSessions, terminateTaskSessions } from './task-sessions.ts'
import { toTaskSummary } from './task-summary.ts'
import type { TaskUseGuard } from './task-use-guard.ts'

const cleanupsAtOnce = 4

/** Archiving, unarchiving and deleting. */
export function createTaskRetirement(parts: TaskParts, guard: TaskUseGuard) {
  const { db, agent, logger, insights, recordedRemovals, track } = parts

  function toFailure(operation: string, taskId: string, err: unknown) {
    logger.child(operation).warn('the operation failed for a task', { taskId, err })
    return { taskId, error: errorMessage(err) }
  }

  /** One announcement for all; a task that fails keeps none of the others. */
  const changeEach = (operation: string, taskIds: readonly string[], change: (taskId: string) => TaskSummary) =>
    db.deferTaskRowChanges(async (held): Promise<TaskBatchResult> => {
      const result: TaskBatchResult = { tasks: [], failures: [] }
      for (const taskId of new Set(taskIds)) {
        try {
          result.tasks.push(change(taskId))
        } catch (err) {
          result.failures.push(toFailure(operation, taskId, err))
        }
      }
      held.flush()
      return result
    })

  function archiveRecord(taskId: string): TaskSummary {
    requireTask(db, taskId)
    return toTaskSummary(db.archiveTask(taskId)!)
  }

  function unarchiveRecord(taskId: string): TaskSummary {
    const task = requireTask(db, taskId)
    return toTaskSummary(task.status === 'archived' ? db.setTaskStatus(taskId, 'active')! : task)
  }

  /** Ends the tasks' sessions and releases their locks. Answers a wait that fails for tasks whose agent may still run. */
  function startArchiveTeardown(taskIds: readonly string[]): (ofTasks: readonly string[]) => Promise<void> {
    const cache: DiscoveryCache = new Map()
    const ends = new Map(taskIds.map((taskId) => [taskId, terminateTaskSessions(parts, taskId)]))
    const settled = Promise.all([
      ...[...ends].map(([taskId, end]) =>
        end.catch((err: unknown) =>
          logger.warn('failed to terminate the sessions of archived tasks', { taskIds: [taskId], err }),
        ),
      ),
      ...taskIds.map((taskId) =>
        releaseTaskWorktreeLocks(parts, taskId, 'archiveTask', cache).catch((err: unknown) =>
          logger.warn('failed to unlock the worktrees of an archived task', { taskId, err }),
        ),
      ),
    ])
    return async (ofTasks) => {
      await settled
      for (const taskId of ofTasks) await ends.get(taskId)
    }
  }

  const runCleanups = (plans: CleanupPlan[], options: CleanupOptions, onSettled?: ArchiveContext['onCleanupSettled']) =>
    mapSettledWithConcurrency(withoutRepeatedTargets(plans), cleanupsAtOnce, async (plan) => {
      const result = await runWorktreeCleanup(parts, plan, options)
      onSettled?.(result)
    })

  async function followArchive(taskIds: string[], options: ArchiveOptions, context: ArchiveContext): Promise<void> {
    const { exceptSessionId, deleteMergedBranchesOnly, onCleanupSettled } = context
    if (!options.deleteWorktrees) {
      await agent
        .stopTaskAgents(taskIds, { exceptSessionId })
        .catch((err: unknown) => logger.warn('failed to stop the agents of an archived task', { taskIds, err }))
      return onCleanupSettled?.({ deleted: [], kept: [], failures: [] })
    }
    const teardown = startArchiveTeardown(taskIds)
    const awaitTeardown = (worktreeId: string) => teardown(db.boundTaskIds(worktreeId))
    const plans = taskIds.map((taskId) => planWorktreeCleanup(db, taskId))
    const cleanup = { ...options, origin: 'archiveTask', deleteMergedBranchesOnly, awaitTeardown } as const
    void runCleanups(plans, cleanup, onCleanupSettled)
  }

  /** Everything that can refuse comes here, before anything of the task is lost. */
  async function endForDeletion(taskId: string, retiring: readonly string[], cache: DiscoveryCache) {
    const { name, status, links, worktreeEntries, createdAt } = requireTask(db, taskId)
    const facts = {
      status,
      worktreeCount: worktreeEntries.length,
      linkCount: links.length,
      sessionCount: db.getSessionsForTask(taskId).length,
      ageMs: Date.now() - Date.parse(createdAt),
    }
    await terminateTaskSessions(parts, taskId)
    await parts.closeTaskTerminals(taskId)
    await releaseTaskWorktreeLocks(parts, taskId, 'deleteTask', cache, retiring)
    await deleteTaskSessions(parts, taskId)
    if (name) insights.deletedNames.remember([{ kind: 'task', id: taskId, name }])
    return facts
  }

  return {
    async archiveTask(taskId, options = {}, context = {}) {
      using _retiring = await guard.beginRetiring([taskId])
      const archived = archiveRecord(taskId)
      db.flushTaskRowChanges()
      await followArchive([taskId], options, context)
      return archived
    },
    async archiveTasks(taskIds, options = {}) {
      using _retiring = await guard.beginRetiring(taskIds)
      const result = await changeEach('archiveTasks', taskIds, archiveRecord)
      const archivedIds = result.tasks.map(({ id }) => id)
      if (archivedIds.length > 0) await followArchive(archivedIds, options, {})
      return result
    },

    async unarchiveTask(taskId) {
      const task = unarchiveRecord(taskId)
      await claimTaskWorktreeLocks(parts, taskId, 'unarchiveTask')
      return task
    },
    async unarchiveTasks(taskIds) {
      const result = await changeEach('unarchiveTasks', taskIds, unarchiveRecord)
      for (const { id } of result.tasks) await claimTaskWorktreeLocks(parts, id, 'unarchiveTask')
      return result
    },

    async deleteTasks(asked, options = {}) {
      const taskIds = [...new Set(asked)]
      using _retiring = await guard.beginRetiring(taskIds)
      const cache: DiscoveryCache = new Map()
      const ends = await Promise.allSettled(taskIds.map((taskId) => endForDeletion(taskId, taskIds, cache)))

      const failures: TaskBatchResult['failures'] = []
      const deleted: { plan: CleanupPlan; folderPath: string | null }[] = []
      // Not around the wait above, which would hold back the announcements of all other tasks too.
      await db.deferTaskRowChanges(async () => {
        for (const [index, end] of ends.entries()) {
          const taskId = taskIds[index]!
          try {
            if (end.status === 'rejected') throw end.reason
            const gone = { plan: planWorktreeCleanup(db, taskId), folderPath: requireTask(db, taskId).folderPath }
            db.transaction(() => {
              db.deleteSessionsForTask(taskId)
              db.deleteTask(taskId)
            })
            deleted.push(gone)
            track('taskDeleted', { taskId, ...end.value })
          } catch (err) {
            failures.push(toFailure('deleteTasks', taskId, err))
          }
        }
      })

      // A task that stays was passed over when the locks were handed on.
      for (const { taskId } of failures) await claimTaskWorktreeLocks(parts, taskId, 'deleteTask')
      const plans = options.deleteWorktrees ? deleted.map(({ plan }) => plan) : []
      await runCleanups(plans, { ...options, origin: 'deleteTask' })
      for (const { plan, folderPath } of deleted) {
        if (folderPath) await recordedRemovals.removeNow(folderPath)
        await rm(folderlessAttachments(parts.dataDir, plan.taskId), { recursive: true, force: true }).catch(
          (err: unknown) => logger.warn('the attachments of a deleted task stay', { taskId: plan.taskId, err }),
        )
      }
      return { tasks: [], failures }
    },
  } satisfies Partial<TaskService>
}
