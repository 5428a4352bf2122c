/*
 * Queues an agent's new replies for reading aloud, and renders nothing itself. On each change of
 * the session's stream, the whole replies are compared with those of the change before, and the
 * added ones go to the player.
 */
import { useEffect, useRef } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useLatest } from '#ui/session/composer/use-latest.ts'
import type { SpokenReply } from '#ui/session/read-aloud/read-aloud-engine.ts'
import { messageText } from '#ui/session/transcript/rows/messages/message-text.ts'
import { shownRows } from '#ui/session/transcript/stream/shown-rows.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import { useSessionStream } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { useVoiceOptions } from './use-read-aloud-engine.ts'

/** The agent's replies that are whole. While a turn goes on, its last words may still grow. */
function listWholeReplies(stream: SessionStreamState): SpokenReply[] {
  const rows = shownRows(stream)
  // Only the very last row is held back during an open turn. With the rows reply A, another row,
  // reply B, A counts as whole at once, and B only when no turn is open any more.
  const isGrowing = stream.openTurnPromptIds.size > 0
  return rows.flatMap((row, index): SpokenReply[] => {
    if (row.type !== 'assistant' || row.parentToolCallId !== undefined) return []
    const markdown = isGrowing && index === rows.length - 1 ? null : messageText(row)
    return markdown === null ? [] : [{ messageId: row.id, markdown }]
  })
}

/** Reads a session's replies from now on. */
export function ContinuousReader({ sessionId }: { sessionId: string }) {
  const { data: stream } = useSessionStream(sessionId)
  const options = useLatest(useVoiceOptions())
  // Null until the stream first arrives. That first list is only remembered, so replies from
  // before aren't read.
  const known = useRef<Set<string> | null>(null)
  useEffect(() => {
    if (!stream) return
    const replies = listWholeReplies(stream)
    const before = known.current
    known.current = new Set(replies.map(({ messageId }) => messageId))
    const fresh = before ? replies.filter(({ messageId }) => !before.has(messageId)) : []
    if (fresh.length === 0) return
    logFailure(
      'reading a new reply aloud',
      import('./player.ts').then(({ readAloudPlayer }) => {
        // The options are taken when the player has loaded, not when the reply came.
        for (const reply of fresh) readAloudPlayer.add(sessionId, reply, options.current)
      }),
    )
  }, [stream, sessionId, options])
  return null
}
