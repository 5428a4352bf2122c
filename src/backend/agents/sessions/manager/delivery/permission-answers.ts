/*
 * Passes a user's decision on a permission request to whoever asked, a live chat or a terminal.
 * findQuestion says where the request is open, or that it is already decided. For a chat,
 * approving a plan also changes the session's mode, in two steps around the answer itself.
 */
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { PermissionOption } from '#common/session/acp.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { findQuestion } from './open-question.ts'
import { raiseToImplementMode, recordApprovedMode } from './plan-modes.ts'

export type PermissionAnswer = 'answered' | 'already-decided'

/** Answers a request for permission. Fails for an option that the request doesn't offer. */
export async function answerPermission(
  room: DeliveryRoom,
  id: string,
  requestId: string,
  optionId: string,
  cacheForSession = false,
): Promise<PermissionAnswer> {
  // Keyed by the request, so that answers to the same request meet in the shared memory.
  return room.memory.permissionAnswers.run(requestId, 'answer', async () => {
    const found = await findQuestion(room, id, requestId)
    if (found === 'decided') return 'already-decided'
    if ('chat' in found) return answer(room, found.chat, requestId, optionId, cacheForSession)
    return room.terminals.answerRequest(found.terminal, requestId, { kind: 'permission', optionId })
  })
}

async function answer(
  room: DeliveryRoom,
  session: AcpAgentSession,
  requestId: string,
  optionId: string,
  cacheForSession: boolean,
): Promise<PermissionAnswer> {
  const { id: agentSessionId, adapterId, taskId } = session
  const request = session.permissions.get(requestId)
  if (!request) return 'already-decided'
  const kind = request.options.find((option) => option.optionId === optionId)?.kind
  // An unknown option fails here, before any mode is switched or the request is resolved.
  if (!kind) throw new Error(`Permission request ${requestId} does not offer option ${optionId}`)

  const approvesPlan = request.isPlan && isApproval(kind)
  if (approvesPlan) await raiseToImplementMode(room, session)
  // The agent may have taken the question back meanwhile.
  if (!session.resolvePermission(requestId, optionId, { forSession: cacheForSession })) return 'already-decided'
  // Only after the answer was accepted, so a request taken back in the meantime records no
  // approved mode.
  if (approvesPlan) await recordApprovedMode(room, session, optionId)
  const outcome = isApproval(kind) ? 'allowed' : 'rejected'
  room.track?.('agentPermissionDecision', {
    agentSessionId,
    adapterId,
    taskId: taskId ?? null,
    outcome,
    cacheForSession,
  })
  return 'answered'
}

/**
 * Both kinds count as approval, whether for once or for good: 'allow_once' is tracked as
 * 'allowed', 'reject_once' as 'rejected'.
 */
const isApproval = (kind: PermissionOption['kind']) => kind === 'allow_once' || kind === 'allow_always'
