import { createContext, use } from 'react'
import type { PermissionBookkeeping } from '../requests/permissions/bookkeeping.ts'
import type { AssistantEntry, TranscriptEntry, UserEntry } from '../stream/entries.ts'
import type { SubagentSteps } from '../stream/stream-state.ts'
import type { TurnMarkers } from '../stream/turn-markers.ts'
import type { OnQuote } from '../quotes/quote-locations.ts'

/** What the rows of one transcript share. It stays the same object while a reply is being written. */
export interface TranscriptScope {
  sessionId: string
  /** The agent is at work on its turn. */
  turnActive: boolean
  markers: TurnMarkers
  /** The last words of each turn. What the agent says between its steps has no footer of its own. */
  turnReplyIds: ReadonlySet<string>
  /** By tool call id: what the subagent behind it has done, in order. */
  subagentChildren: ReadonlyMap<string, readonly TranscriptEntry[]>
  /** What the history says of their number, as older ones may not be loaded. */
  subagentSteps: SubagentSteps | undefined
  /** Which requests show inside the rows of their tool calls. */
  permissions: PermissionBookkeeping
  /** Absent where prompts can't be edited. */
  editOfferOf?: (entry: UserEntry) => EditOffer | null
  /** Quotes a reply in the prompt that the person writes. Absent where nobody can answer. */
  onReply?: (entry: AssistantEntry) => void
  /** Begins another session that knows the conversation up to an update. Absent where there is no place for one. */
  onGoOnFrom?: (seq: number) => void
  /** Takes a passage that the person has selected into the prompt. */
  onQuote?: OnQuote
  /** Takes a question of the agent into the prompt, with what was answered so far. Absent where nobody can answer. */
  onDiscuss?: (question: string, words: string) => void
  /** The text that "Copy" takes for a message; null for the message's own text. */
  copyTextOf?: (messageId: string) => string | null
}

/** Whether a prompt can be changed and sent again, with everything after it taken back. */
export interface EditOffer {
  /** Why not: the session is at work, the prompt is the first one, or the agent can't go back. */
  unavailable?: 'busy' | 'first' | 'history'
  onEdit: () => void
}

export const TranscriptScopeContext = createContext<TranscriptScope | null>(null)

export function useTranscriptScope(): TranscriptScope {
  const scope = use(TranscriptScopeContext)
  if (!scope) throw new Error('Rows of a transcript stand in a Transcript')
  return scope
}
