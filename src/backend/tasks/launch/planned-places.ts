import { homeOf, listTaskPlaces, type SessionHome } from '../places/task-places.ts'
import type { LaunchParts } from './launch-parts.ts'
import { keepFailedPlaces, listPlannedConfigs, prepareLaunchPlaces, toAggregateError } from './launch-places.ts'

/**
 * Makes the worktrees that a task was planned with, before a person starts a session there. Answers the first one as the
 * session's home when the task had none: the person had no other place to choose.
 */
export async function materializePlannedPlaces(parts: LaunchParts, taskId: string): Promise<SessionHome | undefined> {
  const { db } = parts
  const planned = listPlannedConfigs(db, taskId)
  if (planned.length === 0) return undefined
  const hadHome = listTaskPlaces(db, taskId).some((place) => homeOf(place) !== undefined)
  const provenance = { addedBy: 'user' } as const
  const { worktrees, errors } = await prepareLaunchPlaces(parts, taskId, planned, { fetchIntent: 'user' }, provenance)
  if (errors.length > 0) keepFailedPlaces(db, taskId, planned, errors)
  if (worktrees.length === 0 && !hadHome) throw toAggregateError(errors)
  return hadHome ? undefined : worktrees[0]
}
