import { isResting } from '#backend/agents/sessions/chat/stream.ts'
import type { ManagerContext } from '../manager-context.ts'
import type { InboxWakeStatus } from '../ports/session-inbox.ts'
import { awaitsReattach } from '../recovery/awaiting-reattach.ts'
import { canWakeStored } from './inbox-delivery.ts'

/** Whether the inbox may wake the session now, or has to wait for it, or for the user. */
export function inboxWakeStatus(context: ManagerContext, id: string): InboxWakeStatus {
  const { live, memory } = context
  const terminal = live.terminal.get(id)
  if (terminal) return isResting(terminal.state) && !terminal.inboxWakeInFlight() ? 'idle' : 'busy'
  const session = live.acp.get(id)
  if (!session) return storedStatus(context, id)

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

/** One that sleeps is started again for its inbox. */
function storedStatus(context: ManagerContext, id: string): InboxWakeStatus {
  const { chat, memory } = context
  if (!chat.workspaceMcp) return 'external'
  if (awaitsReattach(context, id) || memory.inboxDeliveries.has(id)) return 'busy'
  return canWakeStored(context, id) ? 'idle' : 'dormant'
}
