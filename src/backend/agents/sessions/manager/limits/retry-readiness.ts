/*
 * Decides from the present state alone whether a failed turn may be sent again, and changes
 * nothing. Reasons that bar every session come first: deletion, a busy gate, a running operation,
 * an archived row or an account on hold. What remains depends on whether the session is in a
 * terminal, a live chat or only stored.
 */
import { isResting } from '#common/session/state.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { isResumable, runsInTerminal } from '../records/resumable.ts'
import type { OperationKind } from '../registry/session-operations.ts'
import { accountHoldOf } from './account-hold.ts'
import type { LimitsRoom } from './limits-room.ts'

const obstacles = ['spawn', 'reconnect', 'stop', 'restart', 'archive'] as const satisfies OperationKind[]

/** Whether the failed turn of a session can be sent again at this moment. */
export function isReadyForTurnRetry(room: LimitsRoom, id: string): boolean {
  const { db, live, operations } = room
  const isTaken = operations.isDeleted(id) || operations.fence.has(id) || operations.gate.busy(id)
  if (operations.isShuttingDown || isTaken || obstacles.some((kind) => operations.has(id, kind))) return false
  const row = db.getSessionMetadata(id)
  // While the account is held, a repeated turn would meet the same limit.
  if (!row || row.archived || accountHoldOf(room, row)) return false
  const terminal = live.terminal.get(id)
  return terminal ? isTerminalReady(room, terminal) : isChatReady(room, id)
}

function isTerminalReady({ terminals }: LimitsRoom, session: TerminalAgentSession): boolean {
  const isFree = !terminals.stagesUnattendedPrompt(session) && !terminals.deliveryPending(session)
  return isResting(session.state) && session.expectedExit === undefined && isFree
}

function isChatReady(room: LimitsRoom, id: string): boolean {
  const { db, live, turnRetryStore } = room
  const session = live.acp.get(id)
  if (session) {
    if (live.isReplaced(session) || session.hasParkedPrompts()) return false
    // An errored chat qualifies only if it rests on the failed turn; other chats need an ended
    // series of retries in the store.
    if (session.state === 'errored') return session.restingOnFailedTurn
    return turnRetryStore.endedFor(id) !== undefined && (isResting(session.state) || session.state === 'initialized')
  }
  // The caller has already found this row, and nothing is awaited in between.
  const row = db.getSessionMetadata(id)!
  const mayGoOn = isResumable(room, row) && !runsInTerminal(room, row)
  // Prompts still pending in storage bar the retry.
  return turnRetryStore.endedFor(id) !== undefined && mayGoOn && db.getSessionPendingPrompts(id).length === 0
}
