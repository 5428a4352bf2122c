import type { ToolCallEntry, TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'

/** A row of the list: an entry of the transcript, or one that only the list has. */
export type ListEntry = TranscriptEntry | ToolClusterEntry | LoadingEntry

export type EntryOf<Kind extends ListEntry['type']> = Extract<ListEntry, { type: Kind }>

/** Consecutive tool calls that are shown as one row. */
export interface ToolClusterEntry {
  type: 'tool_cluster'
  id: string
  sessionId: string
  timestamp?: string
  calls: readonly ToolCallEntry[]
}

export interface LoadingEntry {
  type: 'loading'
  id: string
  sessionId: string
  timestamp?: string
}
