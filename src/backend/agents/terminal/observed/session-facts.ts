import { isDeepStrictEqual } from 'node:util'
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { projectObservation } from '#common/session/observed-settings.ts'
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import { commandShape } from '#backend/storage/insights/commands/command-shape.ts'
import type { OpenRequest } from '../terminal-run.ts'
import type { TerminalSession } from '../terminal-session.ts'

/**
 * What the insights learn of an agent in a terminal beside its transcript: where its turns began and ended, how long it
 * waited for the person, and what its status line says.
 */

export type RequestEnd =
  | 'activity'
  | 'answered'
  | 'auto_approved'
  | 'denied'
  | 'hook_ended'
  | 'program'
  | 'program_dialog_closed'
  | 'prompt_submitted'
  | 'run_ended'
  | 'subagent_ended'
  | 'tool_ended'
  | 'transcript'
  | 'turn_ended'

/**
 * For each way in which a request ends, the event that says what became of it. After any other end, the agent's next
 * event does.
 */
const clearings: Partial<Record<RequestEnd, string>> = {
  activity: 'activity',
  answered: 'answered',
  denied: 'permission_denied',
  prompt_submitted: 'turn_interrupted',
  run_ended: 'session_end',
  subagent_ended: 'idle',
  tool_ended: 'activity',
  turn_ended: 'idle',
}
const clearingEvents = new Set<TerminalHookSignal['type']>([
  'activity',
  'idle',
  'permission_denied',
  'session_end',
  'turn_interrupted',
])

function noteHook({ id, services }: TerminalSession, value: JsonRecord, at = Date.now()): void {
  services.recordFact(id, { kind: 'hook', at, value })
}

/**
 * Notes what a hook event tells of turns and requests. Call it before the event moves the session. A replayed event is
 * left out, because it says nothing of when it happened.
 */
export function noteHookFact(session: TerminalSession, event: TerminalHookSignal, seeded: boolean): void {
  const { run } = session
  if (event.agentId !== undefined || seeded) return
  if (clearingEvents.has(event.type)) {
    for (const [requestId, at] of run.endedRequests) {
      noteHook(session, { type: 'block_cleared', requestId, by: event.type }, at)
    }
    run.endedRequests.clear()
  }
  switch (event.type) {
    case 'prompt_submitted':
      noteHook(session, { type: event.type })
      break
    case 'idle':
      if (run.turnHooked) noteHook(session, { type: event.type, ...(event.cancelled && { cancelled: true }) })
      break
    case 'turn_interrupted':
    case 'session_end':
      if (run.turnHooked) noteHook(session, { type: event.type })
      break
    case 'question_notice':
      noteHook(session, { type: event.type, requestId: event.requestId })
      run.endedRequests.set(event.requestId, Date.now())
      break
    default:
  }
}

/** Notes that a turn was stopped, when the program's hooks don't say so. */
export function noteInterruptFact(session: TerminalSession): void {
  if (session.run.turnHooked) noteHook(session, { type: 'turn_interrupted' })
}

export function noteRequestFact(session: TerminalSession, { shown, tool, suggestions, openedAt }: OpenRequest): void {
  const { requestId, toolCall } = shown
  const command = toolCall?.kind === 'execute' ? textOf(recordOf(tool?.input)?.command) : undefined
  const shape = command && commandShape(command, session.worktreePath)
  const ofPermission = tool && {
    tool: tool.name,
    ...(shape && { shape: shape.flags, parts: shape.parts }),
    suggested: suggestions?.length ?? 0,
  }
  const type = tool ? 'permission_request' : 'agent_question'
  noteHook(session, { type, requestId, ...ofPermission }, openedAt)
}

export function noteAnswerFact(session: TerminalSession, requestId: string, outcome: string): void {
  noteHook(session, { type: 'answered', requestId, outcome })
}

export function noteRequestEndFact(session: TerminalSession, requestId: string, end: RequestEnd): void {
  // Nobody was waited for.
  if (end === 'auto_approved') return
  const by = clearings[end]
  if (by) noteHook(session, { type: 'block_cleared', requestId, by })
  else session.run.endedRequests.set(requestId, Date.now())
}

/**
 * Notes what the status line says at the end of a turn; the last one counts, which may come a moment after that end.
 * Before a run has ended its first turn, its cost would be taken for that of a turn before it.
 */
export function noteStatusFact(session: TerminalSession, { turnEnded = false } = {}): void {
  const { id, run, services } = session
  if (run.turnOpen || (!turnEnded && !run.statusFact)) return
  const { cost, context, modelId } = projectObservation(run.observed) ?? {}
  const value = { cost, context, modelId }
  if (isDeepStrictEqual(value, run.statusFact)) return
  run.statusFact = value
  if (cost || context || modelId) services.recordFact(id, { kind: 'status', at: Date.now(), value })
}
