import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { ArchiveOptions, TaskBatchResult } from '#common/tasks/cleanup.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { folderlessAttachments } from '../attachments/attachment-folders.ts'
import {
  planNoCleanup,
  planWorktreeCleanup,
  withoutRepeatedTargets,
  type CleanupPlan,
} from '../cleanup/cleanup-plan.ts'
import {
  noteBegunCleanup,
  runWorktreeCleanup,
  type BegunCleanup,
  type CleanupOptions,
} from '../cleanup/cleanup-runner.ts'
import { claimTaskWorktreeLocks, releaseTaskWorktreeLocks, type DiscoveryCache } from '../locks/task-locks.ts'
import { requireTask } from './task-errors.ts'
import type { TaskParts } from './task-parts.ts'
import type { ArchiveContext, TaskService } from './task-service.ts'
import { deleteTaskSessions, terminateTaskSessions } from './task-sessions.ts'
import { toTaskSummary } from './task-summary.ts'
import type { TaskUseGuard } from './task-use-guard.ts'

const cleanupsAtOnce = 4

/** A deletion as it is stored while the task's agents are ended and its conversations are deleted, one by one. */
interface BegunDeletion {
  taskId: string
  options: ArchiveOptions
}

const deletionId = (taskId: string) => `deletion:${taskId}`

/** Notes that a deletion has begun. Unless the note is removed, the task is deleted at the next start. */
export function noteBegunDeletion(db: AppDatabase, taskId: string, options: ArchiveOptions = {}): void {
  db.noteBegunWork('deletion', deletionId(taskId), { taskId, options } satisfies BegunDeletion)
}

export const endBegunDeletion = (db: AppDatabase, taskId: string): void => db.endBegunWork(deletionId(taskId))

/** Archives, unarchives and deletes tasks. */
export function createTaskRetirement(parts: TaskParts, guard: TaskUseGuard) {
  const { db, agent, logger, insights, recordedRemovals, track } = parts
  /**
   * The clean-ups that the last back end did not finish. They are read at once, because later notes belong to this one.
   */
  const cutOff = db.listCutOffWork<BegunCleanup>('clean-up').map(({ details }) => details)
  const cutOffDeletions = db.listCutOffWork<BegunDeletion>('deletion').map(({ details }) => details)

  function toFailure(operation: string, taskId: string, err: unknown) {
    logger.child(operation).warn('the operation failed for a task', { taskId, err })
    return { taskId, error: errorMessage(err) }
  }

  /** Changes several tasks, with one announcement for all. When one fails, the others are still changed. */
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

  /** Archives a task and notes what must follow, in one step, so that a crash in between loses nothing. */
  function archiveRecord(taskId: string, options: ArchiveOptions, context: ArchiveContext = {}) {
    const { exceptSessionId, deleteMergedBranchesOnly } = context
    requireTask(db, taskId)
    return db.transaction(() => {
      const cleanup: BegunCleanup = {
        plan: options.deleteWorktrees ? planWorktreeCleanup(db, taskId) : planNoCleanup(taskId),
        options: { ...options, origin: 'archiveTask', deleteMergedBranchesOnly, exceptSessionId },
      }
      noteBegunCleanup(db, cleanup)
      return { task: toTaskSummary(db.archiveTask(taskId)!), cleanup }
    })
  }

  function unarchiveRecord(taskId: string): TaskSummary {
    const task = requireTask(db, taskId)
    return toTaskSummary(task.status === 'archived' ? db.setTaskStatus(taskId, 'active')! : task)
  }

  async function releaseArchivedLocks(taskId: string, cache: DiscoveryCache): Promise<void> {
    await releaseTaskWorktreeLocks(parts, taskId, 'archiveTask', cache)
    // Taken back meanwhile, it found its locks still there and has lost them since.
    const isTakenBack = (db.getTaskSummary(taskId)?.status ?? 'archived') !== 'archived'
    if (isTakenBack) await claimTaskWorktreeLocks(parts, taskId, 'archiveTask')
  }

  /**
   * Closes the terminals of archived tasks, because nobody sees any more what runs there. A session that continues may
   * still need them.
   */
  const closeTerminals = async (taskIds: readonly string[], { exceptSessionId, endedTerminalIds }: CleanupOptions) => {
    if (exceptSessionId) return
    const mayEnd = endedTerminalIds ?? []
    await Promise.all(taskIds.map((taskId) => parts.closeTaskTerminals(taskId, { mayEnd })))
  }

  /**
   * Ends the tasks' sessions and releases their locks. Answers a function that waits for that, and fails for tasks
   * whose agent may still run.
   */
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
        releaseArchivedLocks(taskId, cache).catch((err: unknown) =>
          logger.warn('failed to unlock the worktrees of an archived task', { taskId, err }),
        ),
      ),
    ])
    return async (ofTasks) => {
      await settled
      for (const taskId of ofTasks.filter((id) => ends.has(id))) {
        // A session that came too late to be ended above ends by itself.
        await guard.startsOf(taskId)
        await ends.get(taskId)
      }
    }
  }

  const runCleanups = (plans: CleanupPlan[], options: CleanupOptions, onSettled?: ArchiveContext['onCleanupSettled']) =>
    mapSettledWithConcurrency(withoutRepeatedTargets(plans), cleanupsAtOnce, async (plan) => {
      const result = await runWorktreeCleanup(parts, plan, options)
      onSettled?.(result)
    })

  /**
   * Does what follows after tasks were archived with the same options. `cleaned` settles when their worktrees are
   * deleted or kept.
   */
  async function followArchive(
    cleanups: readonly BegunCleanup[],
    onCleanupSettled?: ArchiveContext['onCleanupSettled'],
  ): Promise<{ cleaned?: Promise<unknown> }> {
    const plans = cleanups.map(({ plan }) => plan)
    const taskIds = plans.map(({ taskId }) => taskId)
    const [{ options } = {}] = cleanups
    if (!options) return {}
    if (!options.deleteWorktrees) {
      const ends = [
        agent.stopTaskAgents(taskIds, { exceptSessionId: options.exceptSessionId }),
        closeTerminals(taskIds, options),
      ]
      for (const end of await Promise.allSettled(ends)) {
        if (end.status === 'rejected')
          logger.warn('not all of an archived task was stopped', { taskIds, err: end.reason })
      }
      if (!parts.background.aborted) for (const { id } of plans) db.endBegunWork(id)
      onCleanupSettled?.({ deleted: [], kept: [], failures: [] })
      return {}
    }
    const teardown = startArchiveTeardown(taskIds)
    const closed = closeTerminals(taskIds, options)
    const awaitTeardown = async (worktreeId: string) => {
      await teardown(db.boundTaskIds(worktreeId))
      await closed
    }
    return { cleaned: runCleanups(plans, { ...options, awaitTeardown }, onCleanupSettled) }
  }

  async function archiveAll(taskIds: readonly string[], options: ArchiveOptions) {
    using _retiring = await guard.beginRetiring(taskIds)
    const cleanups: BegunCleanup[] = []
    const result = await changeEach('archiveTasks', taskIds, (taskId) => {
      const { task, cleanup } = archiveRecord(taskId, options)
      cleanups.push(cleanup)
      return task
    })
    return { result, ...(await followArchive(cleanups)) }
  }

  /**
   * Ends a task's agents before its deletion. Everything that can refuse the deletion happens here, before anything is
   * lost.
   */
  async function endForDeletion(taskId: string, retiring: readonly string[], cache: DiscoveryCache) {
    const { name, status, links, worktreeEntries, createdAt } = requireTask(db, taskId)
    const facts = track && {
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

  /** Runs one deletion at a time for each task, because two would disturb each other while they end its agents. */
  const endings = createKeyedQueue()

  const deleteTasks: TaskService['deleteTasks'] = async (asked, options = {}) => {
    const taskIds = [...new Set(asked)]
    const known = new Set(taskIds.filter((taskId) => db.getTaskSummary(taskId)))
    for (const taskId of known) noteBegunDeletion(db, taskId, options)
    using _retiring = await guard.beginRetiring(taskIds)
    const cleanupOptions = { ...options, origin: 'deleteTask' } as const
    const cache: DiscoveryCache = new Map()
    const ends = await Promise.allSettled(
      taskIds.map((taskId) => endings.run(taskId, () => endForDeletion(taskId, taskIds, cache))),
    )

    const failures: TaskBatchResult['failures'] = []
    const deleted: { plan: CleanupPlan; folders: string[] }[] = []
    // Not around the wait above, which would hold back the announcements of all other tasks too.
    await db.deferTaskRowChanges(async () => {
      for (const [index, end] of ends.entries()) {
        const taskId = taskIds[index]!
        try {
          // Somebody else has deleted it meanwhile.
          if (known.has(taskId) && !db.getTaskSummary(taskId)) continue
          if (end.status === 'rejected') throw end.reason
          const attachments = folderlessAttachments(parts.dataDir, taskId)
          const folders = [requireTask(db, taskId).folderPath ?? [], attachments].flat()
          const gone = { plan: planWorktreeCleanup(db, taskId), folders }
          db.transaction(() => {
            if (options.deleteWorktrees) noteBegunCleanup(db, { plan: gone.plan, options: cleanupOptions })
            db.deleteSessionsForTask(taskId)
            db.deleteTask(taskId)
            db.recordPendingFsRemoval({ path: attachments, ownerKind: 'task', ownerId: taskId })
            endBegunDeletion(db, taskId)
          })
          deleted.push(gone)
          track?.('taskDeleted', { taskId, ...end.value })
        } catch (err) {
          failures.push(toFailure('deleteTasks', taskId, err))
          // What a shutdown has cut off is not over.
          if (!parts.background.aborted) endBegunDeletion(db, taskId)
        }
      }
    })

    // A task that stays was passed over when the locks were handed on.
    for (const { taskId } of failures) await claimTaskWorktreeLocks(parts, taskId, 'deleteTask')
    const plans = options.deleteWorktrees ? deleted.map(({ plan }) => plan) : []
    await runCleanups(plans, cleanupOptions)
    for (const { folders } of deleted) for (const folder of folders) await recordedRemovals.removeNow(folder)
    return { tasks: [], failures }
  }

  return {
    async archiveTask(taskId, options = {}, context = {}) {
      using _retiring = await guard.beginRetiring([taskId])
      const { task, cleanup } = archiveRecord(taskId, options, context)
      db.flushTaskRowChanges()
      await followArchive([cleanup], context.onCleanupSettled)
      return task
    },
    async archiveTasks(taskIds, options = {}) {
      const { result, cleaned } = await archiveAll(taskIds, options)
      if (options.untilCleaned) await cleaned
      return result
    },

    async resumeCutOff() {
      const begun = cutOff.splice(0)
      const statusOf = ({ plan }: BegunCleanup) => db.getTaskSummary(plan.taskId)?.status
      // Of a task that stays open, and of one that is gone: there are no agents to end.
      const others = begun.filter((each) => each.options.ownerTaskId !== undefined || statusOf(each) === undefined)
      const ofArchived = begun.filter((each) => !others.includes(each) && statusOf(each) === 'archived')
      // Somebody has taken the task back since.
      for (const each of begun) if (![...others, ...ofArchived].includes(each)) db.endBegunWork(each.plan.id)
      await Promise.all([
        ...ofArchived.map((cleanup) => followArchive([cleanup])),
        ...others.map(({ plan, options }) => runCleanups([plan], options)),
      ])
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

    deleteTasks,
    async resumeDeletions() {
      const begun = cutOffDeletions.splice(0)
      const failed = (taskId: string) => (err: unknown) =>
        logger.warn('a deletion that was cut off could not go on', { taskId, err })
      await Promise.all(begun.map(({ taskId, options }) => deleteTasks([taskId], options).catch(failed(taskId))))
    },
  } satisfies Partial<TaskService>
}
