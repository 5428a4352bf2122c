import { ToolError } from '../tool-error.ts'
import { typedId, type ToolIdKind } from '../text/tool-ids.ts'
import type { WorkspaceToolName } from './tool-names.ts'

// What all tools refuse in the same words.

export const unknownId = (kind: ToolIdKind, raw: string, listedBy: WorkspaceToolName) =>
  new ToolError(`There is no ${typedId(kind, raw)}. Pass an id from ${listedBy}.`, 'unknownId')

export const unknownTask = (taskId: string) => unknownId('task', taskId, 'task_list')

export function ambiguousName(
  things: string,
  name: string,
  candidates: readonly { id: string; detail: string }[],
  argument: string,
): ToolError {
  const listed = candidates.map(({ id, detail }) => `${id} (${detail})`).join(', ')
  return new ToolError(
    `${candidates.length} ${things} are named "${name}": ${listed}. Pass the id of one in ${argument}.`,
    'ambiguousName',
  )
}

export const notAttached = () =>
  new ToolError(
    'This session is not attached to a task, so it has no place to act on. Start a session on the task with session_start, or tell the user.',
    'notAttached',
  )

export const noTask = () =>
  new ToolError('This session has no task of its own. Pass taskId, an id from task_list.', 'noTask')

/** The refusal of an argument that has the right type and yet can't be used. The sentence says what to pass. */
export const badArgument = (sentence: string) => new ToolError(sentence, 'badValue')
