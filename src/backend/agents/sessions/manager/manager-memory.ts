import type { SessionError } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'

/**
 * What the manager knows of sessions and doesn't store; all of it is gone with the back end. Each member belongs to the
 * folder in its heading, and whoever needs another one adds it there.
 */
export interface ManagerMemory {
  /** From here on nothing is started. */
  isShuttingDown: boolean

  /* stream */
  lastStates: Map<string, SessionState>
  unseen: Set<string>

  /* start */
  /** Why the last start or resume failed. */
  spawnErrors: Map<string, SessionError>
  /** What a missing worktree hides for as long as it is missing. */
  setAsideErrors: Map<string, SessionError>
  /** Their unseen mark tells of a missing worktree. */
  unseenByMissingWorktree: Set<string>
  /** They are started again now that their account is signed in. */
  recoveringSignIns: Set<string>
  /** False: the session gets no task context. */
  taskContext: Map<string, boolean>

  /* stopping */
  /** Their stop only puts them to sleep. */
  sleepingStops: Set<string>

  /* delivery */
  /** The agent is being pointed at its inbox. */
  inboxDeliveries: Set<string>
  inboxReads: Set<string>

  /* removal */
  terminations: Map<string, Promise<unknown>>
}

export const createManagerMemory = (): ManagerMemory => ({
  isShuttingDown: false,
  lastStates: new Map(),
  unseen: new Set(),
  spawnErrors: new Map(),
  setAsideErrors: new Map(),
  unseenByMissingWorktree: new Set(),
  recoveringSignIns: new Set(),
  taskContext: new Map(),
  sleepingStops: new Set(),
  inboxDeliveries: new Set(),
  inboxReads: new Set(),
  terminations: new Map(),
})
