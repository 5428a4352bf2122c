/*
 * Turns a hook signal into a few fields for a log line. Tool input, question texts and failure
 * details are reduced to flags, counts or a command's shape before they leave the function.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import { commandShape } from '#backend/storage/insights/commands/command-shape.ts'

export type HookSignalSummary = { type: TerminalHookSignal['type']; subagent?: true } & Record<string, unknown>

/**
 * Describes an event for a log, without anything that a person or an agent wrote. Undefined for events that come too
 * often to log.
 */
export function summarizeHookSignal(signal: TerminalHookSignal): HookSignalSummary | undefined {
  const { type } = signal
  // The agent's id itself is not logged, only that the signal came from a subagent.
  const marked = { type, ...(signal.agentId !== undefined && { subagent: true as const }) }
  switch (signal.type) {
    case 'session_start':
      return { type, ...(signal.source && { source: signal.source }) }
    case 'prompt_submitted':
    case 'turn_interrupted':
    case 'turn_failure_noted':
    case 'session_end':
      return { type }
    case 'idle':
      // The flags are left out when they don't hold, so a plain end of a turn logs just its type.
      return { type, ...(signal.failure && { failed: true }), ...(signal.cancelled && { cancelled: true }) }
    case 'permission_request': {
      const { requestId, toolName: tool, toolInput, permissionSuggestions } = signal
      const command = textOf(recordOf(toolInput)?.command)
      // The command's text stops here: only the flags and parts of its shape go on. Input without
      // a textual command gives no shape.
      const shape = command && commandShape(command, null)
      return {
        ...marked,
        requestId,
        tool,
        ...(shape && { shape: shape.flags, parts: shape.parts }),
        ...(permissionSuggestions && { suggested: permissionSuggestions.length }),
      }
    }
    case 'agent_question':
    case 'question_notice':
      return { ...marked, requestId: signal.requestId, questions: signal.questions.length }
    case 'prompt_resolved':
      return { type, requestId: signal.requestId }
    case 'permission_denied':
    case 'subagent_start':
    case 'subagent_stop':
      return marked
    default:
      // A type without a case above is not logged.
      return undefined
  }
}
