import { useMemo } from 'react'
import type { TranscriptEntry } from '../stream/entries.ts'
import type { TranscriptViewModel } from '../stream/stream-state.ts'
import type { ListEntry } from './list-entries.ts'

/** The rows as the list shows them. Indexes of rows, as `scrollToIndex` takes them, count `entries`. */
export interface TranscriptRows {
  entries: readonly ListEntry[]
  /** By tool call id: what the subagent behind it has done, in order. */
  subagentChildren: ReadonlyMap<string, readonly TranscriptEntry[]>
}

const noChildren: TranscriptRows['subagentChildren'] = new Map()

/** `const rows = useTranscriptRows(useSessionTranscript(sessionId))` */
export function useTranscriptRows({ messages }: TranscriptViewModel): TranscriptRows {
  return useMemo(() => ({ entries: messages, subagentChildren: noChildren }), [messages])
}
