import { useMemo } from 'react'
import type { TranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import type { QueuedPrompt } from '#ui/session/transcript/stream/stream-state.ts'

/**
 * Shows the prompt that a session begins with as if it were sent already, while the agent is being started, or can't be.
 * Answers the prompt too, so that it doesn't also show among those that wait.
 */
export function useFirstPrompt(
  sessionId: string,
  rows: TranscriptRows,
  queued: readonly QueuedPrompt[],
): { rows: TranscriptRows; firstPromptId: string | undefined } {
  const first = rows.entries.length === 0 ? queued.find(({ held }) => !held) : undefined
  return useMemo(() => {
    if (!first) return { rows, firstPromptId: undefined }
    const { attachments, promptId, text: content = '' } = first
    const entry = { type: 'user', id: `queued:${promptId}`, sessionId, promptId, content, attachments } as const
    return { rows: { ...rows, entries: [entry] }, firstPromptId: promptId }
  }, [sessionId, rows, first])
}
