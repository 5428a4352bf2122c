/*
 * Names the parts of the manager that the removal functions may reach. The list is `as const` so
 * that `GroundPart` gets the literal names and not plain strings. The interface adds three
 * neighbouring services, each cut down to the methods listed, so a function that needs more has to
 * widen it here.
 */
import type { Limits } from '../limits/limits.ts'
import type { GroundPart } from '../manager-ground.ts'
import type { Records } from '../records/records.ts'
import type { Stopping } from '../stopping/stopping.ts'

export const removalGround = [
  'agentTerminals',
  'agentVersions',
  'attachmentRootOf',
  'db',
  'events',
  'insights',
  'launching',
  'live',
  'logger',
  'observed',
  'operations',
  'orbiters',
  'roster',
  'search',
  'states',
  'submissions',
  'terminals',
  'touchedWorktrees',
] as const

/** What the functions of this folder work with, and only they. */
export interface RemovalRoom extends GroundPart<typeof removalGround> {
  records: Pick<Records, 'liveSessionRecord' | 'storedSessionRecord'>
  stopping: Pick<Stopping, 'reportEndUnconfirmed' | 'retryUnconfirmedEnd' | 'stop'>
  limits: Pick<Limits, 'giveUpFollowUps'>
}
