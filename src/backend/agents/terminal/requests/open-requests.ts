import type { AgentQuestionSignal, PermissionRequestSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { HookEventFacts } from '#backend/agents/adapters/hooks/hook-event.ts'
import { noteRequestEndFact, noteRequestFact, type RequestEnd } from '../observed/session-facts.ts'
import type { OpenRequest } from '../terminal-run.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { buildPendingPermission, buildPendingQuestion } from './shown-request.ts'

/** Keeps the permissions and questions that a program waits for. No function here commits the session. */

const maxRecentToolUses = 32
const maxEndedDeliveries = 256

const contentOf = (agentId: string | undefined, toolName: string | undefined, input: unknown) =>
  JSON.stringify([agentId, toolName, input])

export type RequestEvent = HookEventFacts & (PermissionRequestSignal | AgentQuestionSignal)

/** Notes a new request; undefined when it has ended already. A request that is sent again stays one. */
export function openRequest(session: TerminalSession, event: RequestEvent, isHeld: boolean): OpenRequest | undefined {
  const { run, adapter, worktreePath: cwd } = session
  const { requestId, agentId, delivery } = event
  if (delivery && run.endedDeliveries.has(delivery.id)) return undefined
  const permission = event.type === 'permission_request' ? event : undefined
  const input = event.type === 'permission_request' ? event.toolInput : event.originalToolInput
  const content = contentOf(agentId, permission?.toolName, input)
  const known = [...run.openPrompts.values()].findLast((open) =>
    delivery ? open.deliveryId === delivery.id : !open.deliveryId && open.content === content,
  )
  const toolUseId =
    permission?.toolUseId ?? known?.toolUseId ?? run.recentToolUses.findLast((use) => use.content === content)?.id
  const facts = { held: adapter.hooks?.heldResponses, cwd, modeOutsidePlan: run.modeOutsidePlan }
  const request: OpenRequest = {
    shown:
      event.type === 'permission_request'
        ? buildPendingPermission({ ...event, toolUseId }, facts)
        : buildPendingQuestion(event),
    isHeld: true,
    openedAt: known?.openedAt ?? Date.now(),
    agentId,
    deliveryId: delivery?.id,
    content,
    toolUseId,
    tool: permission && { name: permission.toolName, input },
    suggestions: permission?.permissionSuggestions,
    endsOnlyByRequest: permission?.endsOnlyByRequest,
  }
  if (!isHeld && !known?.isHeld) leaveToDialog(request)
  if (known && known.shown.requestId !== requestId) run.openPrompts.delete(known.shown.requestId)
  run.openPrompts.set(requestId, request)
  if (known?.shown.requestId !== requestId) noteRequestFact(session, request)
  run.promptsSettledAtSize = undefined
  return request
}

/** Shows the request without options, because no hook waits for an answer: only the program's dialog can take one. */
export function leaveToDialog(request: OpenRequest): void {
  request.isHeld = false
  request.shown = { ...request.shown, options: [], answerInTerminal: true }
}

/** Closes requests and lets their hooks go without a decision. False when there was none. */
export function retirePendingRequests(
  session: TerminalSession,
  reason: RequestEnd,
  isMeant: (request: OpenRequest) => boolean = () => true,
): boolean {
  const { id: sessionId, run, services } = session
  const closed = [...run.openPrompts].filter(([, request]) => isMeant(request))
  for (const [requestId, { deliveryId, toolUseId }] of closed) {
    run.openPrompts.delete(requestId)
    run.closedRequests.add(requestId)
    run.recentToolUses = run.recentToolUses.filter(({ id }) => id !== toolUseId)
    if (deliveryId) run.endedDeliveries.add(deliveryId)
    if (run.endedDeliveries.size > maxEndedDeliveries) run.endedDeliveries.delete([...run.endedDeliveries][0]!)
    noteRequestEndFact(session, requestId, reason)
    services.hooks.retireTerminalPending(sessionId, requestId)
    services.logger.debug('terminal request resolved', { sessionId, requestId, reason })
  }
  return closed.length > 0
}

/**
 * Closes the request for a tool that has run: it was allowed. Programs name the call in the tool's events, but not
 * always in its request.
 */
export function noteHeldToolUse(
  session: TerminalSession,
  { agentId, toolName }: { agentId?: string; toolName?: string },
  use: { phase: 'began' | 'ended'; id?: string; input?: unknown } | undefined,
): void {
  const { run, adapter } = session
  if (!adapter.hooks?.heldResponses?.settledInTranscript) {
    // Nothing else will tell that its dialog was answered.
    const isOver = (open: OpenRequest) => !open.isHeld && !open.endsOnlyByRequest && open.agentId === agentId
    if (use?.phase !== 'began') retirePendingRequests(session, 'activity', isOver)
    return
  }
  if (!use?.id) return
  const content = contentOf(agentId, toolName, use.input)
  const unnamed = [...run.openPrompts.values()].find((open) => !open.toolUseId && open.content === content)
  if (use.phase === 'ended') {
    const isQuestion = (open: OpenRequest) => toolName === 'AskUserQuestion' && !open.tool && open.agentId === agentId
    retirePendingRequests(
      session,
      'tool_ended',
      (open) => open.toolUseId === use.id || open === unnamed || isQuestion(open),
    )
  } else if (unnamed) {
    unnamed.toolUseId = use.id
    run.promptsSettledAtSize = undefined
  } else {
    run.recentToolUses = [...run.recentToolUses, { id: use.id, content }].slice(-maxRecentToolUses)
  }
}
