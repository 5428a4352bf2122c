import { setTimeout as sleep } from 'node:timers/promises'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { requestMarkOf } from '#backend/agents/sessions/tracking/request-marks.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { QuestionGoneError, SessionNotFoundError } from '../session-errors.ts'
import type { DeliveryRoom } from './delivery-room.ts'

/** Who asks, while the question is open; `decided` once its answer is stored. */
export type FoundQuestion = { chat: AcpAgentSession } | { terminal: TerminalAgentSession } | 'decided'

const lookAgainMs = 100

/**
 * After a restart, the page shows a question before its agent has been found again. Answers wait until it is known whether the
 * question is still open: only a stored answer makes it a decided one.
 */
export async function findQuestion(room: DeliveryRoom, id: string, requestId: string): Promise<FoundQuestion> {
  const { live, operations, terminals, times } = room
  for (const end = Date.now() + times.heldRequestWaitMs; ; await sleep(lookAgainMs)) {
    await operations.whenSettled(id, ['reattach', 'reconnect', 'spawn'])
    const chat = live.acp.get(id)
    const terminal = live.terminal.get(id)
    if (chat) {
      if (isOpen(chat, requestId)) return { chat }
      if (isDecided(chat, requestId)) return 'decided'
      throw new QuestionGoneError(chat.adapterName)
    }
    if (!terminal) throw new SessionNotFoundError(id)
    const known = terminals.findRequest(terminal, requestId)
    if (known === 'open') return { terminal }
    if (known === 'ended') return 'decided'
    // The program's hook asks again as soon as it finds the new back end.
    if (Date.now() > end) throw new QuestionGoneError(terminal.adapterName)
  }
}

const isOpen = ({ permissions, elicitationRequests, heldPlanReviews }: AcpAgentSession, requestId: string): boolean =>
  permissions.has(requestId) || elicitationRequests.has(requestId) || heldPlanReviews.has(requestId)

function isDecided({ updates }: AcpAgentSession, requestId: string): boolean {
  const last = updates.snapshot().log.findLast(({ update }) => requestMarkOf(update)?.requestId === requestId)
  return last !== undefined && requestMarkOf(last.update)!.opens === null
}
