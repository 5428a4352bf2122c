import { z } from 'zod'
import type { BackendServices } from '../services.ts'
import { checked, id } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

const draftSchema = z.object({
  text: z.string(),
  metadata: z.record(z.string(), z.unknown()),
  attachments: z.array(z.unknown()),
})
/** The id of a draft; empty for the task's own one. */
const draftIdSchema = z.string()
const revisionSchema = z.number().nullable()

/**
 * Requests about what people have begun to write to a task's agents. It is the same in every window and on every
 * device.
 */
export const createTaskDraftHandlers = ({ db, events }: Pick<BackendServices, 'db' | 'events'>) => {
  const announce = (taskId: string, draftId: string) => events.emit('task-draft-changed', { taskId, draftId })
  return {
    listTaskDrafts: checked([id], (taskId) => db.listTaskDrafts(taskId)),
    getTaskDraft: checked([id, draftIdSchema], (taskId, draftId) => db.getTaskDraft(taskId, draftId)),
    putTaskDraft: checked([id, draftIdSchema, draftSchema, revisionSchema], (taskId, draftId, draft, baseRev) => {
      const result = db.putTaskDraft(taskId, draftId, draft, baseRev)
      if (result.status === 'saved') announce(taskId, draftId)
      return result
    }),
    deleteTaskDraft: checked([id, draftIdSchema, revisionSchema], (taskId, draftId, baseRev) => {
      const result = db.deleteTaskDraft(taskId, draftId, baseRev)
      if (result.status === 'deleted') announce(taskId, draftId)
      return result
    }),
  } satisfies HandlerSet<'app'>
}
