import { useEffect, useRef } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import type { SpokenReply } from './read-aloud-engine.ts'
import { messageText } from '../transcript/rows/messages/message-text.ts'
import type { TranscriptEntry } from '../transcript/stream/entries.ts'
import { shownRows } from '../transcript/stream/shown-rows.ts'
import type { SessionStreamState } from '../transcript/stream/stream-state.ts'
import { useSessionStream } from '../transcript/stream/use-session-transcript.ts'
import { dictationController } from '#ui/voice/dictation/registration.ts'
import { useVoiceOptions } from './use-read-aloud-engine.ts'

/** The rows that won't change any more. While a turn runs, its last one may still grow. */
function listWholeRows(stream: SessionStreamState): readonly TranscriptEntry[] {
  const rows = shownRows(stream)
  return stream.openTurnPromptIds.size > 0 ? rows.slice(0, -1) : rows
}

/** The agent's own replies, without those of its subagents. */
function listReplies(rows: readonly TranscriptEntry[]): SpokenReply[] {
  return rows.flatMap((row): SpokenReply[] => {
    if (row.type !== 'assistant' || row.parentToolCallId !== undefined) return []
    const markdown = messageText(row)
    return markdown === null ? [] : [{ messageId: row.id, markdown }]
  })
}

/** Reads the replies aloud that a session gets from now on. */
export function ContinuousReader({ sessionId }: { sessionId: string }) {
  const { data: stream } = useSessionStream(sessionId)
  const options = useLatest(useVoiceOptions())
  const isDictating = usePageValue(dictationController) !== undefined
  const known = useRef<Set<string> | null>(null)
  useEffect(() => {
    // The microphone would hear the voice, so replies that come during a dictation are read after it.
    if (!stream || (known.current && isDictating)) return
    const isBeginning = known.current === null
    const ids = (known.current ??= new Set())
    const rows = listWholeRows(stream)
    // Earlier history that is loaded later has unknown ids too, but stands before the known rows.
    const added = rows.slice(rows.findLastIndex(({ id }) => ids.has(id)) + 1)
    for (const { id } of added) ids.add(id)
    const fresh = isBeginning ? [] : listReplies(added)
    if (fresh.length === 0) return
    logFailure(
      'reading a new reply aloud',
      import('./player.ts').then(({ readAloudPlayer }) => {
        for (const reply of fresh) readAloudPlayer.add(sessionId, reply, options.current)
      }),
    )
  }, [stream, sessionId, options, isDictating])
  return null
}
