import { useQueryClient } from '@tanstack/react-query'
import { messageText } from '#ui/session/transcript/rows/messages/message-text.ts'
import { cachedStream } from '#ui/session/transcript/stream/history/live-stream.ts'
import { shownRows } from '#ui/session/transcript/stream/shown-rows.ts'
import type { AssistantEntry, TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { useReadAloudEngine } from './use-read-aloud-engine.ts'
import type { SpokenReply } from './read-aloud-engine.ts'

/** The row as a reply to read aloud; empty when it isn't the agent's own text. */
export function spokenReplyOf(row: TranscriptEntry): SpokenReply[] {
  const markdown = row.type === 'assistant' && row.parentToolCallId === undefined ? messageText(row) : null
  return markdown === null ? [] : [{ messageId: row.id, markdown }]
}

/** Answers a function that reads a reply and those after it; null when this browser can't speak. */
export function useReadFromMessage(sessionId: string): ((message: AssistantEntry) => void) | null {
  const engine = useReadAloudEngine()
  const queryClient = useQueryClient()
  if (!engine) return null
  return (message) => {
    const stream = cachedStream({ queryClient, sessionId })
    const rows = stream ? shownRows(stream) : []
    const later = rows.slice(rows.findIndex(({ id }) => id === message.id) + 1)
    const queue = [message, ...later].flatMap(spokenReplyOf)
    engine.read({ anchor: { sessionId, messageId: message.id }, queue })
  }
}
