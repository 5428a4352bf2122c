import { z } from 'zod'
import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'
import { readArgument, requireText } from './request-checks.ts'

const draftSchema = z.object({
  text: z.string(),
  metadata: z.record(z.string(), z.unknown()),
  attachments: z.array(z.unknown()),
})
const revisionSchema = z.number().nullable()

/** What people have begun to write to a task's agents, the same in every window and on every device. */
export const createTaskDraftHandlers = ({ db, events }: Pick<BackendServices, 'db' | 'events'>) => {
  const announce = ([taskId, draftId]: Place) => events.emit('task-draft-changed', { taskId, draftId })
  return {
    listTaskDrafts: (taskId) => db.listTaskDrafts(requireText(taskId, 'taskId')),
    getTaskDraft: (taskId, draftId) => db.getTaskDraft(...readPlace(taskId, draftId)),
    putTaskDraft(taskId, draftId, draft, baseRev) {
      const place = readPlace(taskId, draftId)
      const result = db.putTaskDraft(...place, readArgument(draftSchema, draft), readArgument(revisionSchema, baseRev))
      if (result.status === 'saved') announce(place)
      return result
    },
    deleteTaskDraft(taskId, draftId, baseRev) {
      const place = readPlace(taskId, draftId)
      const result = db.deleteTaskDraft(...place, readArgument(revisionSchema, baseRev))
      if (result.status === 'deleted') announce(place)
      return result
    },
  } satisfies HandlerSet<'app'>
}

type Place = [taskId: string, draftId: string]

/** The task's own draft has an empty id. */
const readPlace = (taskId: unknown, draftId: unknown): Place => [
  requireText(taskId, 'taskId'),
  readArgument(z.string(), draftId),
]
