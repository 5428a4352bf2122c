/*
 * Splits the transcript of a session into numbered turns and tells whether two stream states would
 * give the same ones. `buildSessionTurns` reads the messages in order: a prompt opens a turn, and
 * calls and requests join the latest one, or open one if there is none. `hasSameTurns` compares
 * only the entries that this reading uses.
 */
import type { Translator } from '#contract/messages/translator.ts'
import { withoutItemIds } from '#common/reviews/quote-header.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'

/** What a session did in answer to one prompt. */
export interface AgentGraphTurn {
  /** The turn's number in the session, from 1. */
  ordinal: number
  /**
   * Null when something other than a prompt opened the turn.
   */
  promptText: string | null
  /** In milliseconds. */
  startedAt: number | null
  toolCalls: ToolCallEntry[]
  attention: AskedRequest[]
}

/** A request that waits for the person's answer. */
export interface AskedRequest {
  kind: 'permission' | 'question' | 'approval'
  label: string
  requestId: string
}

type TurnSource = Pick<SessionStreamState, 'messages' | 'deferredToolCalls'> & { turnsBefore?: number | undefined }

export function buildSessionTurns(stream: TurnSource, t: Translator): AgentGraphTurn[] {
  const turns: AgentGraphTurn[] = []
  // The number of the latest turn so far, starting with the count of turns that aren't loaded.
  // With 3 of those, a call before any prompt gets 3 and the next prompt 4.
  let counter = stream.turnsBefore ?? 0
  const open = (promptText: string | null, startedAt: number | null): AgentGraphTurn => {
    // Rows before the first loaded prompt belong to the last turn that isn't loaded.
    const ordinal = promptText === null && turns.length === 0 ? Math.max(counter, 1) : counter + 1
    counter = ordinal
    const turn = { ordinal, promptText, startedAt, toolCalls: [], attention: [] }
    turns.push(turn)
    return turn
  }

  for (const entry of stream.messages) {
    const time = Date.parse(entry.timestamp ?? '')
    const at = Number.isNaN(time) ? null : time
    // Opens a turn only when an entry needs one, so agent text alone creates none.
    const current = () => turns.at(-1) ?? open(null, at)
    switch (entry.type) {
      case 'user':
        open(withoutItemIds(entry.content), at)
        break
      case 'tool_call':
        current().toolCalls.push(entry)
        break
      case 'permission_request': {
        // Comes before the check for an answer, because an answered request must still open its
        // turn.
        const { attention } = current()
        if (entry.resolved) break
        const label = entry.toolCall.title || t('agentGraph.node.permission')
        attention.push({ kind: 'permission', label, requestId: entry.requestId })
        break
      }
      case 'elicitation_request': {
        const { attention } = current()
        if (entry.resolved) break
        attention.push({ kind: 'question', label: entry.message, requestId: entry.requestId })
        break
      }
    }
  }
  // Calls without a place go to the last turn. Without this check, an empty stream would get an
  // empty turn.
  if (stream.deferredToolCalls.length > 0) {
    const current = turns.at(-1) ?? open(null, null)
    current.toolCalls.push(...stream.deferredToolCalls)
  }
  return turns
}

/**
 * Must name each type that the switch above handles; otherwise `hasSameTurns` would miss changes
 * to it.
 */
const shownTypes = new Set<SessionStreamState['messages'][number]['type']>([
  'user',
  'tool_call',
  'permission_request',
  'elicitation_request',
])

/** Whether two states of a stream have the same turns. Text that the agent wrote in between doesn't count. */
export function hasSameTurns(one: TurnSource, other: TurnSource): boolean {
  if (one.deferredToolCalls !== other.deferredToolCalls || one.turnsBefore !== other.turnsBefore) return false
  if (one.messages === other.messages) return true
  const shown = ({ messages }: TurnSource) => messages.filter(({ type }) => shownTypes.has(type))
  const [before, after] = [shown(one), shown(other)]
  // Compares entries by identity, so an entry that is changed in place goes unnoticed.
  return before.length === after.length && before.every((entry, index) => entry === after[index])
}
