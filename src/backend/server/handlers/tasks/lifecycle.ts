/*
 * Builds the table of request handlers through which pages create, edit, stage, archive and delete
 * tasks, and find the task behind a session or note. Handlers that take arguments are wrapped in
 * `checked`, which pairs a list of schemas with the function to run, and most then delegate to a
 * task service or the database. A few carry rules that a schema alone does not express: a wake
 * condition depends on the stage, a note patch may hold only some keys, and a failed delete must
 * become a thrown error. The factory keeps no state of its own between requests.
 */
import { z } from 'zod'
import { taskStages, type TaskStage } from '#common/records/task-stage.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { readWakeCondition } from '#common/tasks/wake.ts'
import { checkNoteContent, TaskContextItemInvalidError } from '#backend/tasks/service/task-context-store.ts'
import { requireTask } from '#backend/tasks/service/task-errors.ts'
import { toTaskSummary } from '#backend/tasks/service/task-summary.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, orNull } from '../checked.ts'
import { agreedLoss } from '#backend/repos/worktrees/agreed-loss.ts'
import type { HandlerSet } from '../handler-sets.ts'

const ids = z.array(id)
/**
 * Trimming comes before the length check, so a name of blanks alone shrinks to nothing and is
 * refused.
 */
const name = z.string().trim().min(1)
const stage = z.enum(taskStages)
/**
 * Shared by archiving and deleting, for one task or many. Every field may be left out, and so may
 * the whole object. `confirmed` is either one boolean or a record that holds an agreed loss per
 * id.
 */
const archiveOptions = optional(
  z
    .object({
      deleteWorktrees: z.boolean(),
      deleteBranches: z.boolean(),
      deleteRemoteBranches: z.boolean(),
      confirmed: z.union([z.boolean(), z.record(id, agreedLoss)]),
      losslessWorktreeIds: ids,
      keepWorktreeIds: ids,
      endedTerminalIds: ids,
      untilCleaned: z.boolean(),
    })
    .partial(),
)
/**
 * A null `projectId` is a valid value and differs from leaving the key out. Unknown keys are not
 * part of this schema, which is why starring and dismissing a suggestion have requests of their
 * own.
 */
const taskEdits = z.object({ name, prompt: z.string(), projectId: id.nullable() }).partial()
const stageOptions = optional(z.object({ evidenceStage: stage.nullish(), wake: z.unknown().optional() }))
/**
 * The object is loose so that unknown keys survive parsing and `updateTaskContextItem` can refuse
 * them; a plain `z.object` would drop them silently. `content` and `expectedVersion` stay unknown
 * here because that handler checks them with its own errors.
 */
const notePatch = z.looseObject({
  title: z.string().nullish(),
  content: z.unknown().optional(),
  expectedVersion: z.unknown().optional(),
})
const unchecked = optional(z.array(z.unknown()))

type TaskServices = Pick<
  BackendServices,
  | 'db'
  | 'events'
  | 'getLinkedTaskHistory'
  | 'getTaskCreatorAgent'
  | 'taskContext'
  | 'taskNotes'
  | 'taskStages'
  | 'tasks'
>

/** Requests for creating, changing and deleting tasks, and about their stages. */
export const createTaskHandlers = ({ db, tasks, taskStages: stages, ...services }: TaskServices) => {
  // An id counts as known only while the database still has a name for that task, so an id that
  // outlived its task gives the same answer as null. The comparison is with undefined, so a task
  // whose name is blank would still be known.
  const taskOfItem = (taskId: string | null | undefined) =>
    taskId && db.getTaskName(taskId) !== undefined
      ? { status: 'known' as const, taskId }
      : { status: 'unknown' as const }

  return {
    listTasks: () => db.listCurrentTaskSummaries().map(toTaskSummary),
    countArchivedTasks: () => db.countArchivedTasks(),
    countTasksOf: checked([ids], (ofIds) => db.countTasksOf(ofIds)),
    getTask: checked([id], (taskId) => {
      const task = db.getTaskSummary(taskId)
      return task ? toTaskSummary(task) : null
    }),
    getTaskCreatorAgent: checked([id], services.getTaskCreatorAgent),
    createTask: checked(
      [name, z.string(), orNull(id), optional(z.array(z.object({ repoId: id, worktreeId: id })))],
      (...args) => tasks.createTask(...args),
    ),
    updateTask: checked([id, taskEdits], (taskId, updates) => tasks.updateTask(taskId, updates)),
    dismissArchiveSuggestion: checked([id], (taskId) =>
      tasks.updateTask(taskId, { archiveSuggestionDismissedAt: new Date().toISOString() }),
    ),
    setTaskStarred: checked([id, z.boolean()], (taskId, starred) => tasks.updateTask(taskId, { starred })),
    noteTaskOpened: checked([id], (taskId) => db.clearTaskNotices(taskId)),

    archiveTask: checked([id, archiveOptions], (taskId, options) => tasks.archiveTask(taskId, options)),
    archiveTasks: checked([ids, archiveOptions], (taskIds, options) => tasks.archiveTasks(taskIds, options)),
    unarchiveTask: checked([id], (taskId) => tasks.unarchiveTask(taskId)),
    unarchiveTasks: checked([ids], (taskIds) => tasks.unarchiveTasks(taskIds)),
    deleteTasks: checked([ids, archiveOptions], (taskIds, options) => tasks.deleteTasks(taskIds, options)),
    deleteTask: checked([id, archiveOptions], async (taskId, options) => {
      requireTask(db, taskId)
      // The batch delete reports problems in `failures` instead of relying on a rejection. With a
      // single id the first entry is the one that matters, and it is thrown so that this request
      // fails visibly.
      const [failure] = (await tasks.deleteTasks([taskId], options)).failures
      if (failure) throw new CodedError('task_not_deleted', failure.error, { kind: 'conflict' })
    }),

    listTaskStages: () => db.listTaskStages(),
    reportTaskStages: checked([z.array(z.object({ taskId: id, stage: stage.nullable() }))], (reports) =>
      stages.reportStages(reports),
    ),
    setTaskStage: checked([id, orNull(z.string()), stageOptions], (taskId, asked, options) => {
      const { evidenceStage, wake: given } = options ?? {}
      // The argument schema lets any string through, so an unknown stage such as 'foo' ends here
      // with a message that names it. Null skips the test, because it is a legal request without a
      // stage.
      if (asked !== null && !stage.safeParse(asked).success) throw invalidRequest(`Unknown task stage: ${asked}`)
      const wake = readWakeCondition(given)
      // Leaving the condition out, or passing null, means there is none. Anything else that
      // `readWakeCondition` cannot read is refused, so a mistyped condition does not turn into a
      // hold without one.
      if (given != null && !wake) throw invalidRequest('Invalid hold wake condition.')
      // A valid condition together with null or with any stage other than 'on-hold' is refused
      // before anything is stored.
      if (wake && asked !== 'on-hold') throw invalidRequest('A wake condition needs the On hold stage.')
      // The cast holds because the check above has let through only null and members of
      // `taskStages`.
      return stages.setExplicitStage(taskId, asked as TaskStage | null, { source: 'user', evidenceStage, wake })
    }),

    getLinkedTaskHistory: checked(
      [z.enum(['issue', 'pr', 'url', 'artifact']), z.array(z.string()), unchecked, unchecked],
      services.getLinkedTaskHistory,
    ),
    resolveSessionTask: checked([id], (sessionId) => taskOfItem(db.getSessionMetadata(sessionId)?.taskId)),
    resolveNoteTask: checked([id], (noteId) => taskOfItem(db.findTaskFileTask(noteId))),

    updateTaskContextItem: checked(
      [id, id, notePatch as z.ZodType<z.output<typeof notePatch>, object>],
      (taskId, itemId, patch) => {
        // `others` collects whatever is not one of the three permitted keys. A patch of { title:
        // 'A', pinned: true } leaves `pinned` there and is refused as a whole, title included.
        const { title, content, expectedVersion, ...others } = patch
        if (Object.keys(others).length > 0) {
          throw new TaskContextItemInvalidError("This API can only patch a markdown item's title or content.")
        }
        // Content is checked only when it was sent, so a patch of the title alone passes.
        if (content !== undefined) checkNoteContent(content)
        if (expectedVersion !== undefined && !Number.isInteger(expectedVersion)) {
          throw new TaskContextItemInvalidError('expectedVersion must be an integer.')
        }
        // Past the check above the value is either undefined or an integer, which makes the cast
        // hold.
        const expected = { expectedVersion: expectedVersion as number | undefined }
        // The update runs inside `edit`, which hands it the provenance to record for a change made
        // by the user.
        return services.taskNotes.edit(taskId, { addedBy: 'user' }, (provenance) =>
          services.taskContext.updateItem(taskId, itemId, { title, content }, { ...expected, provenance }),
        )
      },
    ),
  } satisfies HandlerSet<'app'>
}
