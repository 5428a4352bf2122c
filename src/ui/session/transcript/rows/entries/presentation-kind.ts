import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'

/** How a tool call is drawn. */
export type ToolCallPresentationKind = 'plan' | 'subagent' | 'subagent-child' | 'diff' | 'artifact' | 'plain'

export function toolCallPresentationKind(call: ToolCallEntry): ToolCallPresentationKind {
  // Agents propose a plan by asking to leave the mode in which they plan.
  if (call.kind === 'switch_mode') return 'plan'
  if (call.isSubagent) return 'subagent'
  if (call.parentToolCallId !== undefined) return 'subagent-child'
  if (call.content?.some(({ type }) => type === 'diff')) return 'diff'
  return call.artifact ? 'artifact' : 'plain'
}
