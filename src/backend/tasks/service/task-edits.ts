/*
 * Creates tasks and changes them, keeping the task row, the prompt item and the announcements
 * consistent. Creation looks up the worktrees, stores the row with its prompt item, prepares the
 * folder and then claims the worktrees that were found. A change writes the row and mirrors a new
 * prompt in one transaction, and emits its events only afterwards. Both answer with a summary that
 * is read after the writes.
 */
import { CodedError } from '#common/server/coded-error.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { requireRepo } from '#backend/repos/catalog/registry.ts'
import type { NewTask } from '#backend/storage/tables/tasks.ts'
import { claimBoundWorktree, findWorktree } from './task-bindings.ts'
import { requireTask, TaskNotFoundError, TaskRequestRefusal } from './task-errors.ts'
import { prepareTaskFolder } from './task-folders.ts'
import type { TaskParts } from './task-parts.ts'
import type { TaskService } from './task-service.ts'
import { toTaskSummary } from './task-summary.ts'

/** The form of a task's id, which names the task's folder and stands in the reason of its locks. */
const taskIdPattern = /^[\w][\w-]{0,127}$/

type EditParts = Pick<TaskParts, 'db' | 'git' | 'events' | 'logger' | 'dataDir' | 'track' | 'taskContext'>

/**
 * Null, undefined and an empty id all mean "no project" and pass. Only an id that is given but
 * unknown fails.
 */
function checkProject({ db }: Pick<TaskParts, 'db'>, projectId: string | null | undefined): void {
  if (!projectId || db.getProject(projectId)) return
  throw new CodedError('project_not_found', `Project not found: ${projectId}`, { kind: 'not-found' })
}

/** Stores a task with its prompt item. Its folder is created later. */
export function insertTask(parts: Pick<TaskParts, 'db' | 'events' | 'taskContext'>, task: NewTask) {
  const { db, events, taskContext } = parts
  checkProject(parts, task.projectId)
  // Applies only to an id chosen by the caller. "fix-login_2" passes, while "../x" and "-x" do
  // not, which keeps the id a single folder name under the tasks root. At most 128 characters fit.
  if (task.id !== undefined && !taskIdPattern.test(task.id)) {
    throw new TaskRequestRefusal('A task id holds only letters, digits, dashes and underscores.')
  }
  // One transaction, so a task with a prompt is not stored without its item. For a blank prompt
  // `hasPrompt` is false, and no event follows.
  const { created, hasPrompt } = db.transaction(() => {
    const created = db.createTask(task)
    return { created, hasPrompt: taskContext.seedPromptItem(created.id, task.prompt) }
  })
  // Searches that are open find it too.
  if (hasPrompt) events.emit('task-context-changed', { taskId: created.id })
  return created
}

export function createTaskEdits(parts: EditParts): Pick<TaskService, 'createTask' | 'updateTask'> {
  const { db, events, track, taskContext } = parts

  /** Writes a new prompt into the prompt item. True when it has changed. */
  function mirrorPrompt(taskId: string, prompt: string): boolean {
    const item = taskContext.findPromptItem(taskId)
    // Covers a task that began with a blank prompt. If the new one is blank too, nothing is stored
    // and the answer is false.
    if (!item) return taskContext.seedPromptItem(taskId, prompt)
    if (item.content !== prompt) taskContext.updateItem(taskId, item.id, { content: prompt })
    // `item` was read before the update and still holds the old text, so this comparison is valid
    // after the write.
    return item.content !== prompt
  }

  return {
    async createTask(name, prompt, projectId, worktrees = [], { id } = {}): Promise<TaskSummary> {
      // All lookups finish before anything is stored, so one that fails leaves no half-made task
      // behind.
      const found = await Promise.all(
        worktrees.map(async ({ repoId, worktreeId }) => {
          const repo = requireRepo(db, repoId)
          return { repo, worktreeId, entry: await findWorktree(parts, repo, worktreeId) }
        }),
      )
      // A worktree that was not found is still bound, with a null branch, but is not claimed
      // below.
      const bindings = found.map(({ repo, worktreeId, entry }) => ({
        repoId: repo.id,
        worktreeId,
        branch: entry?.branch ?? null,
      }))
      // Preparing the folder writes its path to the task's row again, so row changes are held back
      // until all steps are through.
      return db.deferTaskRowChanges(async () => {
        const task = insertTask(parts, { id, name, prompt, projectId, worktrees: bindings })
        const { id: taskId } = task
        await prepareTaskFolder(parts, taskId)
        for (const { repo, entry } of found) if (entry) await claimBoundWorktree(parts, taskId, repo, entry)
        // The record from the insertion lacks the folder path written since. It serves only if the
        // task vanished during the waits.
        return toTaskSummary(db.getTaskSummary(taskId) ?? task)
      })
    },

    async updateTask(taskId, updates, { addedBy: source = 'user' } = {}) {
      // Read before the write, because it is both the check for existence and the old name for the
      // comparison below.
      const nameBefore = db.getTaskName(taskId)
      if (nameBefore === undefined) throw new TaskNotFoundError(taskId)
      checkProject(parts, updates.projectId)
      const promptChanged = db.transaction(() => {
        db.updateTask(taskId, updates)
        return updates.prompt !== undefined && mirrorPrompt(taskId, updates.prompt)
      })
      // Emitted after the transaction, so that listeners read the new prompt.
      if (promptChanged) {
        events.emit('task-context-changed', { taskId })
        events.emit('task-resources-changed', { taskId })
      }
      // Sending the present name again is no rename, and announces nothing.
      if (updates.name !== undefined && updates.name !== nameBefore) {
        // The agents of related tasks know this one by its name.
        for (const { otherId } of db.taskRelationships.listFor(taskId)) {
          events.emit('task-context-pending-changed', { taskId: otherId })
        }
        track?.('taskRenamed', { taskId, source })
      }
      return toTaskSummary(requireTask(db, taskId))
    },
  }
}
