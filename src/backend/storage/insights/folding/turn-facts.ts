import type { TokenUsage } from './events.ts'

/** What one record of an agent's transcript says beside the conversation. Readers of transcripts provide it. */
export interface TurnFacts {
  compaction?: { mode?: string; contextBefore?: number }
  /** The agent's mode. `change`: it was switched to this mode. `prompt`: a prompt was sent in it. */
  mode?: { id: string; declared?: string }
  model?: { id: string; declared?: string }
  /** Whether this is a record in the person's name that nobody typed. */
  notPrompt?: boolean
  /** Whether something in the background has ended, on which the agent goes on by itself. */
  wakesAgent?: boolean
  /** Whether the person stopped the turn. */
  interrupted?: boolean
  /** The slash command that a prompt called. */
  command?: string
  /**
   * The id of the record before that of the command. When a `localCaveatId` stands there, the command ran without the
   * model.
   */
  commandAfter?: string
  localCaveatId?: string
  contextLoads?: { category: string; chars: number; callId?: string; skill?: string }[]
  toolResults?: { callId: string; chars: number }[]
  toolFailure?: { callId: string; kind: string }
  /** A request to the model. The same id comes again when more of the answer was written. */
  request?: TokenUsage & { id: string }
  /** What the turn has used, from an agent that doesn't tell its single requests. */
  turnUsage?: TokenUsage
  /** The provider's id of a request whose record is still to come. */
  responseId?: string
  toolCalls?: string[]
  toolItems?: string[]
}
