import { randomUUID } from 'node:crypto'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { LaunchParts } from './launch-parts.ts'

/** Stores a prompt that no agent has got as a draft of its task. An existing draft stays as it is. */
export function addPromptDraft(
  { db, events }: Pick<LaunchParts, 'db' | 'events'>,
  place: { taskId: string; draftId: string },
  { text, attachments }: { text: string; attachments: readonly PromptAttachment[] },
): void {
  // Composers tell files apart by their ids, and drop those that have none.
  const files = attachments.map((attachment) => ({ ...attachment, id: randomUUID() }))
  db.putTaskDraft(place.taskId, place.draftId, { text, metadata: {}, attachments: files }, null)
  events.emit('task-draft-changed', place)
}
