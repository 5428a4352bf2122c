import { skipToken, useQuery, type UseQueryResult } from '@tanstack/react-query'
import { useMemo } from 'react'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { sessionStreamQuery } from './history/live-stream.ts'
import { shownRows, steadyRows, transcriptToolCalls } from './shown-rows.ts'
import {
  createEmptySessionStream,
  type AnchoredTranscriptView,
  type SessionStreamState,
  type TranscriptViewModel,
} from './stream-state.ts'
import { useHistoryReader } from './use-history-pages.ts'
import { useWantedRow } from '../reading/reading-place.ts'

export interface SessionStreamOptions {
  /** False for a view that is out of sight. */
  enabled?: boolean
}

/**
 * Reads a session's stream, and keeps it up to date while the component is mounted. With `select`, the component
 * renders again only when the selected part changes: `useSessionStream(id, (stream) => stream.queuedPrompts)`.
 */
export function useSessionStream<Part = SessionStreamState>(
  sessionId: string,
  select?: (stream: SessionStreamState) => Part,
  { enabled = true }: SessionStreamOptions = {},
): UseQueryResult<Part> {
  const reader = useHistoryReader(sessionId)
  return useQuery({ ...sessionStreamQuery(reader), enabled, select })
}

const emptyStream = createEmptySessionStream()

/** The transcript to show for a session: the live one, or the part of the older history that the person has opened. */
export function useSessionTranscript(sessionId: string, options?: SessionStreamOptions): TranscriptViewModel {
  const { data: live = emptyStream } = useSessionStream(sessionId, undefined, options)
  const { data: anchored = null } = useQuery<AnchoredTranscriptView>({
    queryKey: queryKeys.sessionStreamAnchored(sessionId),
    queryFn: skipToken,
  })
  const wanted = useWantedRow(sessionId)

  const { state } = anchored ?? { state: live }
  const messages = useMemo(() => (anchored ? shownRows(state) : steadyRows(state)), [anchored, state])
  const { deferredToolCalls } = state
  const toolCalls = useMemo(() => transcriptToolCalls(messages, deferredToolCalls), [messages, deferredToolCalls])
  return {
    messages,
    streamingPreview: anchored ? null : state.streamingPreview,
    deferredToolCalls,
    transcriptToolCalls: toolCalls,
    droppedPromptReasons: state.droppedPromptIds,
    codexSubagentThreads: state.codexSubagentThreads,
    baseSeq: state.baseSeq ?? 0,
    turnsBefore: state.turnsBefore ?? 0,
    subagentSteps: state.subagentSteps,
    anchored,
    anchorSeq: anchored?.anchorSeq ?? wanted?.anchorSeq ?? null,
    epoch: state.epoch,
    transcriptTruncated: live.transcriptTruncated ?? false,
    transcriptStatus: live.transcriptStatus,
  }
}
