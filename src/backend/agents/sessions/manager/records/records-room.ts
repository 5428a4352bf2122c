import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SessionError, SessionRecord } from '#common/session/record.ts'
import type { GroundPart } from '../manager-ground.ts'
import type { SessionStates } from '../registry/session-states.ts'
import type { LimitsPort } from '../upward-ports.ts'
import type { SessionProjection } from './session-projection.ts'

export const recordsGround = [
  'awaitingApprovalOf',
  'db',
  'events',
  'inbox',
  'launching',
  'live',
  'logger',
  'noteSeen',
  'observed',
  'operations',
  'orbiters',
  'promptCacheOf',
  'roster',
  'states',
  'terminals',
  'touchedWorktrees',
  'unseen',
] as const

export interface RecordsNeighbours extends GroundPart<typeof recordsGround> {
  limits: Pick<LimitsPort, 'endedTurnRetryOf' | 'limitDecisionOf' | 'limitWaitingOf' | 'turnRetryOf'>
}

export const createRecordsMemory = (states: SessionStates) => ({
  /** Why the last start or resume failed. */
  spawnErrors: states.field<SessionError>('spawnErrors'),
  /** The error that a missing worktree hides for as long as it is missing. */
  setAsideErrors: states.field<SessionError>('setAsideErrors'),
  /** The session was marked as unseen because its worktree is missing. */
  unseenByMissingWorktree: states.flag('unseenByMissingWorktree'),
  /** The session was started again because its account is signed in again. */
  authRecovered: states.flag('authRecovered'),
  /** What pages offer the user in the session, until that is settled. */
  uiOffers: states.field<NonNullable<SessionRecord['uiOffer']>>('uiOffers'),
  /** The last `usage_update` of the session's agent. */
  lastUsages: states.field<AcpSessionUpdate | null>('lastUsages'),
})

/** What the functions of this folder work with, and only they. */
export interface RecordsRoom extends RecordsNeighbours {
  memory: ReturnType<typeof createRecordsMemory>
  projection: SessionProjection
}
