import { createContext, use } from 'react'
import type { PermissionBookkeeping } from '../requests/permissions/bookkeeping.ts'
import type { AssistantEntry, TranscriptEntry, UserEntry } from '../stream/entries.ts'
import type { SubagentSteps } from '../stream/stream-state.ts'
import type { TurnMarkers } from '../stream/turn-markers.ts'
import type { OnQuote } from '../quotes/quote-locations.ts'

/** Facts that all rows of a transcript share. The object stays the same while a reply is being written. */
export interface TranscriptScope {
  sessionId: string
  /** The agent is at work on its turn. */
  turnActive: boolean
  markers: TurnMarkers
  /** The ids of the last reply of each turn. Only these have a footer; texts between the agent's steps have none. */
  turnReplyIds: ReadonlySet<string>
  /** What each subagent has done, in order, by the tool call that started it. */
  subagentChildren: ReadonlyMap<string, readonly TranscriptEntry[]>
  /** How many steps each subagent has taken, from the history, because older ones may not be loaded. */
  subagentSteps: SubagentSteps | undefined
  /** Which permission requests are shown in the rows of their tool calls. */
  permissions: PermissionBookkeeping
  /** Absent where prompts can't be edited. */
  editOfferOf?: (entry: UserEntry) => EditOffer | null
  /** Quotes a reply in the composer. Absent where there is none. */
  onReply?: (entry: AssistantEntry) => void
  /** Starts another session with the conversation up to an update. Absent where no session can be started. */
  onGoOnFrom?: (seq: number) => void
  /** Quotes a selected passage in the composer. */
  onQuote?: OnQuote
  /** Moves an agent's question into the composer, with the answers typed so far. Absent where there is none. */
  onDiscuss?: (question: string, words: string) => void
  /** Answers the text that "Copy" copies for a message, or null for the message's own text. */
  copyTextOf?: (messageId: string) => string | null
}

/** Whether a prompt can be edited and sent again, which removes everything after it. */
export interface EditOffer {
  /** Why it can't: the session is at work, the prompt is the first one, or the agent can't go back that far. */
  unavailable?: 'busy' | 'first' | 'history'
  onEdit: () => void
}

export const TranscriptScopeContext = createContext<TranscriptScope | null>(null)

export function useTranscriptScope(): TranscriptScope {
  const scope = use(TranscriptScopeContext)
  if (!scope) throw new Error('Rows of a transcript stand in a Transcript')
  return scope
}
