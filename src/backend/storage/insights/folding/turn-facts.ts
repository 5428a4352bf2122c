import type { TokenUsage } from './events.ts'

/** What one record of an agent's transcript tells beside the conversation. Readers of transcripts give these. */
export interface TurnFacts {
  compaction?: { mode?: string; contextBefore?: number }
  /** `change`: it was switched to; `prompt`: a prompt was sent in it. */
  mode?: { id: string; declared?: string }
  model?: { id: string; declared?: string }
  /** Nobody typed this record of the user's. */
  notPrompt?: boolean
  /** What ran in the background has ended, and the agent goes on by itself. */
  wakesAgent?: boolean
  /** The user stopped the turn. */
  interrupted?: boolean
  /** The slash command that a prompt called. */
  command?: string
  /** The record before that of the command; a command that ran without the model follows a `localCaveatId`. */
  commandAfter?: string
  localCaveatId?: string
  contextLoads?: { category: string; chars: number; callId?: string; skill?: string }[]
  toolResults?: { callId: string; chars: number }[]
  toolFailure?: { callId: string; kind: string }
  /** A request to the model. The same id comes again when more of the answer was written. */
  request?: TokenUsage & { id: string }
  /** What the turn has used, from an agent that doesn't tell its single requests. */
  turnUsage?: TokenUsage
  /** Names the request to come, by the id under which its provider knows it. */
  responseId?: string
  toolCalls?: string[]
  toolItems?: string[]
}
