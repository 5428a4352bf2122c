/*
 * Reads which task group an agent means and moves a task accordingly, in two steps.
 * resolveGroupChoice only looks groups up, so a caller can refuse a bad argument before it changes
 * anything, and applyGroupChoice makes the move later. The choice between them is plain data with
 * a schema, so it can be stored in the meantime.
 */
import { z } from 'zod'
import { taskGroupColors, type TaskGroup } from '#common/tasks/organising.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { maxGroupNameLength, type TaskGroups } from '#backend/tasks/organising/task-groups.ts'
import { ambiguousName, badArgument, unknownId } from '../server/refusals.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'

export type TaskGroupsPort = Pick<TaskGroups, 'createTaskGroup' | 'listTaskGroups' | 'setTaskGroup'>

export const groupChoiceSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('leave') }),
  z.object({ kind: z.literal('join'), groupId: z.string(), name: z.string() }),
  z.object({ kind: z.literal('create'), name: z.string() }),
])
export type GroupChoice = z.infer<typeof groupChoiceSchema>

export const listActiveGroups = (groups: TaskGroupsPort) => groups.listTaskGroups().filter(({ archived }) => !archived)

export const toGroupRecord = ({ id, name }: Pick<TaskGroup, 'id' | 'name'>) => ({ id: typedId('group', id), name })

/**
 * Case makes no difference: "Bugs" finds a group named "bugs", so no second one is made beside it.
 */
const isNamed = (wanted: string) => (group: TaskGroup) => group.name.toLowerCase() === wanted.toLowerCase()

export function resolveGroupChoice(groups: TaskGroupsPort, argument: string): GroupChoice {
  const text = argument.trim()
  if (text === '') return { kind: 'leave' }
  const active = listActiveGroups(groups)
  const groupId = text.startsWith('group:') ? parseToolId(text, 'group', 'group').raw : undefined
  // A text that starts with group: is matched by id alone, any other by name. Archived groups are
  // found in neither way.
  const found = active.filter(groupId === undefined ? isNamed(text) : ({ id }) => id === groupId)
  if (found.length === 1) return { kind: 'join', groupId: found[0]!.id, name: found[0]!.name }
  // Only a name may lead to a new group. An id that matches no active group is an error.
  if (groupId !== undefined) throw unknownId('group', groupId, 'task_group_list')
  const candidates = found.map(({ id, color }) => ({ id: typedId('group', id), detail: color ?? 'no colour' }))
  if (found.length > 1) throw ambiguousName('task groups', text, candidates, 'group')
  // Tested only once no group has matched, since the limit concerns the name of a new group.
  if (text.length > maxGroupNameLength)
    throw badArgument(`Pass a group name of at most ${maxGroupNameLength} characters.`)
  return { kind: 'create', name: text }
}

/** Moves a task into a group or out of it. It answers the group's record, or nothing when the task left its group. */
export function applyGroupChoice(groups: TaskGroupsPort, taskId: string, choice: GroupChoice) {
  try {
    if (choice.kind === 'leave') {
      groups.setTaskGroup([taskId], null)
      return undefined
    }
    // Looked up afresh for a create choice: if an active group has that name by now, the task
    // joins it and the answer has no created flag. A join choice relies on the id it holds.
    const active = listActiveGroups(groups)
    // Somebody may have made the group since the choice was.
    const known = choice.kind === 'join' ? { id: choice.groupId, name: choice.name } : active.find(isNamed(choice.name))
    if (known) {
      groups.setTaskGroup([taskId], known.id)
      return toGroupRecord(known)
    }
    // Takes the first colour but grey that no active group has. When none is free the index wraps
    // round: with 8 colours and 10 active groups it is 10 % 8 = 2, and grey can come up as well.
    const color =
      taskGroupColors.find((one) => one !== 'grey' && !active.some((group) => group.color === one)) ??
      taskGroupColors[active.length % taskGroupColors.length]
    return { ...toGroupRecord(groups.createTaskGroup({ name: choice.name, color, taskIds: [taskId] })), created: true }
  } catch (err) {
    const what =
      choice.kind === 'leave' ? 'taken out of its group' : `put into the group ${JSON.stringify(choice.name)}`
    throw new ToolError(`The task could not be ${what}: ${errorMessage(err)}`)
  }
}
