import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { switchMode } from '../options/switch-mode.ts'
import { storeMode } from '../records/store-mode.ts'
import type { DeliveryRoom } from './delivery-room.ts'

/** Lets an agent whose plan was approved leave its planning mode, before it hears of the approval. */
export async function raiseToImplementMode(room: DeliveryRoom, session: AcpAgentSession): Promise<void> {
  const { id, initializedAdapter } = session
  const { modeId, fromModeIds = [] } = initializedAdapter.planReview?.implementMode ?? {}
  const { currentModeId } = session.getCapabilitiesSnapshot()
  if (modeId === undefined || currentModeId === undefined || !fromModeIds.includes(currentModeId)) return
  try {
    await switchMode(session, modeId)
  } catch (err) {
    room.logger.warn('failed to raise the session to its plan implement mode', { sessionId: id, err })
    return
  }
  storeMode(room.db, id, modeId)
}

/** Notes the mode to which this way of approving a plan leads. Some agents go there by themselves. */
export async function recordApprovedMode(
  room: DeliveryRoom,
  session: AcpAgentSession,
  optionId: string,
): Promise<void> {
  const { logger } = room
  const { id: sessionId, adapterId } = session
  const modes = session.initializedAdapter.planReview?.approveOptionModes
  if (!modes) return
  const mode = Object.hasOwn(modes, optionId) ? modes[optionId] : undefined
  if (!mode) {
    logger.warn('plan approved with an unmapped option; session mode not recorded', { sessionId, adapterId, optionId })
    return
  }
  storeMode(room.db, sessionId, mode.modeId)
  if (mode.agentPublishesModeUpdate) return
  try {
    await switchMode(session, mode.modeId)
  } catch (err) {
    logger.warn('failed to apply the approved plan mode to the live session', { sessionId, err })
  }
}
