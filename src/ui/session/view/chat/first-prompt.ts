import { useMemo } from 'react'
import type { TranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import type { QueuedPrompt } from '#ui/session/transcript/stream/stream-state.ts'

/**
 * Shows the first prompt of a session in the conversation while the agent is being started, or can't be. It also
 * answers that prompt, so that it isn't listed among the waiting ones.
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
