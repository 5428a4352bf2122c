import { findHome, type SessionHome } from '../places/task-places.ts'
import { holdForStart } from './hold-task.ts'
import type { LaunchParts } from './launch-parts.ts'
import { keepFailedPlaces, listPlannedConfigs, prepareLaunchPlaces, toAggregateError } from './launch-places.ts'

/**
 * Creates the worktrees that were planned for a task, before a person starts a session there. When the task had none,
 * the first one is answered as the session's place, because the person could not choose another.
 */
export async function materializePlannedPlaces(parts: LaunchParts, taskId: string): Promise<SessionHome | undefined> {
  const { db, tasks } = parts
  if (listPlannedConfigs(db, taskId).length === 0) return undefined
  const hadHome = findHome(db, taskId) !== undefined
  return tasks.withPlannedPlaces(taskId, async () => {
    // Only now: a launch that fails deletes its new task, and would wait for whoever holds it.
    using _held = holdForStart(parts, taskId)
    // Another start may have made them meanwhile.
    const planned = listPlannedConfigs(db, taskId)
    const provenance = { addedBy: 'user' } as const
    const { worktrees, errors } = await prepareLaunchPlaces(parts, taskId, planned, { fetchIntent: 'user' }, provenance)
    if (errors.length > 0) keepFailedPlaces(db, taskId, planned, errors)
    const home = worktrees[0] ?? findHome(db, taskId)
    if (!home && errors.length > 0) throw toAggregateError(errors)
    return hadHome ? undefined : home
  })
}
