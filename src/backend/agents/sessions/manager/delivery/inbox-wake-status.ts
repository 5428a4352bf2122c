import { isInTrustedPlace } from '#backend/agents/sessions/chat/places/trusted-place.ts'
import type { InboxWakeStatus } from '../ports/session-inbox.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { canWakeStored } from './inbox-delivery.ts'

/** Whether the inbox may wake the session now, or has to wait for it, or for the user. */
export function inboxWakeStatus(room: DeliveryRoom, id: string): InboxWakeStatus {
  const { db, live, operations } = room
  if (!isInTrustedPlace(room, db.getSessionMetadata(id) ?? {})) return 'dormant'
  const terminal = live.terminal.get(id)
  const status = terminal?.inboxWakeStatus()
  if (status) return status === 'terminal' ? 'external' : status
  const session = live.acp.get(id)
  if (!session) return storedStatus(room, id)

  const isDelivering = operations.has(id, 'inbox-delivery')
  // Without the workspace tools the agent can't read what it would be woken for.
  const isExternal = !session.hasWorkspaceMcp()
  const restOr = (isAtRest: boolean) => (isExternal ? 'external' : isAtRest && !isDelivering ? 'idle' : 'busy')
  if (operations.has(id, 'sleep')) return restOr(true)
  const state = session.inboxWakeState()
  if (state === 'starting') return 'busy'
  if (state !== 'closed') return restOr(state === 'idle')
  const afterFailure = session.inboxWakeAfterFailure()
  return afterFailure === 'closed' ? 'dormant' : restOr(afterFailure !== 'busy')
}

/** The wake status of a session without a live object: one that sleeps is started again for its inbox. */
function storedStatus(room: DeliveryRoom, id: string): InboxWakeStatus {
  const { chat, operations } = room
  if (!chat.workspaceMcp) return 'external'
  if (operations.has(id, 'reattach') || operations.has(id, 'inbox-delivery')) return 'busy'
  return canWakeStored(room, id) ? 'idle' : 'dormant'
}
