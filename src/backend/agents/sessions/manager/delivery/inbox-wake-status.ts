import { isResting } from '#backend/agents/sessions/chat/stream.ts'
import type { ManagerContext } from '../manager-context.ts'
import type { InboxWakeStatus } from '../ports/session-inbox.ts'

/** Whether the inbox may wake the session now, or has to wait for it, or for the user. */
export function inboxWakeStatus({ live, memory }: ManagerContext, id: string): InboxWakeStatus {
  const terminal = live.terminal.get(id)
  if (terminal) return isResting(terminal.state) && !terminal.inboxWakeInFlight() ? 'idle' : 'busy'
  const session = live.acp.get(id)
  if (!session) return 'dormant'

  const isDelivering = memory.inboxDeliveries.has(id)
  // Without the workspace tools the agent can't read what it would be woken for.
  const isExternal = !session.hasWorkspaceMcp()
  const restOr = (isAtRest: boolean) => (isExternal ? 'external' : isAtRest && !isDelivering ? 'idle' : 'busy')
  if (memory.sleepingStops.has(id)) return restOr(true)
  const state = session.inboxWakeState()
  if (state === 'starting') return 'busy'
  if (state !== 'closed') return restOr(state === 'idle')
  const afterFailure = session.inboxWakeAfterFailure()
  return afterFailure === 'closed' ? 'dormant' : restOr(afterFailure !== 'busy')
}
