/*
 * Collects the tool calls of the transcript, keeps those still running, and turns them into chips
 * together with the background tasks that the session reports.
 */
import { useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import {
  useBackgroundTaskChips,
  useRunningToolCallChips,
  type RowReference,
} from '#ui/session/transcript/requests/origins/background-work.tsx'
import type { ListEntry } from '#ui/session/transcript/rows/entries/list-entries.ts'
import { subagentStatus } from '#ui/session/transcript/rows/entries/subagent-threads.ts'
import type { TranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { subagentChips, type WorkChip } from './work-chips.tsx'

/** The chips for work beside the agent's own turn: subagents first, then background work. */
export function useWorkChips(
  { id, backgroundTasks = [] }: SessionRecord,
  { entries, subagentChildren }: TranscriptRows,
  openSubagent: (toolCallId: string) => void,
): WorkChip[] {
  const t = useTranslation()
  const calls = useMemo(() => listToolCalls(entries), [entries])
  const running = calls.filter(({ entry }) => subagentStatus(entry) === 'running')
  // A task that the session reports already gets its chip from `useBackgroundTaskChips`. Without
  // this check its running call would add a second one.
  const isReported = ({ entry }: RowReference) =>
    backgroundTasks.some(({ taskId }) => taskId === entry.backgroundTaskId)
  // The hooks sit inside the array but run on every render in the same order. The last one gets
  // all calls, not just the running ones.
  return [
    ...subagentChips(
      t,
      running.filter(({ entry }) => entry.isSubagent),
      openSubagent,
      subagentChildren,
    ),
    ...useRunningToolCallChips(running.filter((row) => row.entry.backgroundTaskId !== undefined && !isReported(row))),
    ...useBackgroundTaskChips(id, backgroundTasks, calls),
  ]
}

/**
 * Calls in a cluster share the index of its row: a cluster of three at row 4 gives three
 * references to 4.
 */
const listToolCalls = (entries: readonly ListEntry[]): RowReference[] =>
  entries.flatMap((entry, index) => {
    if (entry.type === 'tool_call') return [{ entry, index }]
    return entry.type === 'tool_cluster' ? entry.calls.map((call) => ({ entry: call, index })) : []
  })
