import { isResting } from '#backend/agents/sessions/chat/stream.ts'
import type { ManagerContext } from '../manager-context.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { isResumable, runsInTerminal } from '../reconnect/resumable.ts'
import type { OperationKind } from '../registry/session-operations.ts'
import { accountHoldOf } from './account-hold.ts'

const obstacles = ['spawn', 'reconnect', 'stop', 'restart', 'archive'] as const satisfies OperationKind[]

/** Whether the failed turn of a session can be sent again at this moment. */
export function isReadyForTurnRetry(context: ManagerContext, id: string): boolean {
  const { db, live, memory, operations } = context
  const isTaken = operations.isDeleted(id) || operations.fence.has(id) || operations.gate.busy(id)
  if (memory.isShuttingDown || isTaken || obstacles.some((kind) => operations.has(id, kind))) return false
  const row = db.getSessionMetadata(id)
  if (!row || row.archived || accountHoldOf(context, row)) return false
  const terminal = live.terminal.get(id)
  return terminal ? isTerminalReady(context, terminal) : isChatReady(context, id)
}

function isTerminalReady({ terminals }: ManagerContext, session: TerminalAgentSession): boolean {
  const isFree = !terminals.stagesUnattendedPrompt(session) && !terminals.deliveryPending(session)
  return isResting(session.state) && session.expectedExit === undefined && isFree
}

function isChatReady(context: ManagerContext, id: string): boolean {
  const { db, live, memory, turnRetryStore } = context
  const session = live.acp.get(id)
  if (session) {
    if (memory.replaced.has(session) || session.hasParkedPrompts()) return false
    if (session.state === 'errored') return session.restingOnFailedTurn
    return turnRetryStore.endedFor(id) !== undefined && (isResting(session.state) || session.state === 'initialized')
  }
  const row = db.getSessionMetadata(id)!
  const mayGoOn = isResumable(context, row) && !runsInTerminal(context, row)
  return turnRetryStore.endedFor(id) !== undefined && mayGoOn && db.getSessionPendingPrompts(id).length === 0
}
