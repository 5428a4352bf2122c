/*
 * Interprets the loosely typed data that agents attach to updates, calls and results, to tell
 * which child something belongs to and how it ended. Input of an unexpected shape yields no answer
 * rather than an error.
 */
import { isText } from '#common/json/checks.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { AnnouncedChild, SubagentEnd } from '#backend/agents/sessions/acp/session-announcement.ts'

/** Reads the marks by which agents tell, beyond the protocol, that something is a child's. */

export function childOfMarks(value: unknown): { marked?: { id: string; parentId?: string }; agentId?: string } {
  const meta = recordOf(value)
  if (!meta) return {}
  const session = recordOf(meta['opencode/child-session'])
  const id = textOf(session?.id)
  if (id) return { marked: { id, parentId: textOf(session?.parentID) } }
  return { agentId: textOf(recordOf(meta['github.com/copilot'])?.agentId) }
}

/**
 * Compared with the whole name in lower case: 'Task' matches, 'task list' does not.
 */
const spawningTools = new Set(['task', 'agent', 'subagent'])

export function isSpawningCall(call: object): boolean {
  const { name, title, rawInput } = recordOf(call) ?? {}
  return [name, title, recordOf(rawInput)?._toolName].some(
    (tool) => isText(tool) && spawningTools.has(tool.toLowerCase()),
  )
}

export function childNamedByOutput(rawOutput: unknown): string | undefined {
  const metadata = recordOf(recordOf(rawOutput)?.metadata)
  return textOf(metadata?.sessionId) ?? textOf(metadata?.sessionID)
}

/**
 * Undefined means that the child has not ended. An idle child has: 'cancelled' stays 'cancelled',
 * a missing reason or 'end_turn' gives 'completed', and another text such as 'max_tokens' gives
 * 'failed'.
 */
export function endOfState({ state, stopReason }: NonNullable<AnnouncedChild['state']>): SubagentEnd | undefined {
  if (state === 'completed' || state === 'failed' || state === 'cancelled') return state
  if (state !== 'idle') return undefined
  if (stopReason === 'cancelled') return 'cancelled'
  return isText(stopReason) && stopReason !== 'end_turn' ? 'failed' : 'completed'
}
