import { useMemo } from 'react'
import { buildPermissionBookkeeping, type PermissionBookkeeping } from '../requests/permissions/bookkeeping.ts'
import type { ToolCallEntry, TranscriptEntry } from '../stream/entries.ts'
import type { TranscriptViewModel } from '../stream/stream-state.ts'
import type { ListEntry } from './entries/list-entries.ts'
import { toolCallsShownAsQuestions } from './entries/questions.ts'
import { subagentChildrenByParent } from './entries/subagent-threads.ts'
import { clusterToolCalls } from './entries/tool-clusters.ts'

/** The rows of the list. Indexes of rows, as in `scrollToIndex`, refer to `entries`. */
export interface TranscriptRows {
  entries: readonly ListEntry[]
  /** What each subagent has done, in order, by the tool call that started it. */
  subagentChildren: ReadonlyMap<string, readonly TranscriptEntry[]>
  permissions: PermissionBookkeeping
}

/** Makes the rows of a transcript: `const rows = useTranscriptRows(useSessionTranscript(sessionId))`. */
export const useTranscriptRows = ({ messages, deferredToolCalls }: TranscriptViewModel): TranscriptRows =>
  useMemo(() => buildTranscriptRows(messages, deferredToolCalls), [messages, deferredToolCalls])

/** Leaves out entries that another row shows, and folds consecutive tool calls. */
export function buildTranscriptRows(
  messages: readonly TranscriptEntry[],
  deferredToolCalls: readonly ToolCallEntry[],
): TranscriptRows {
  const entries = deferredToolCalls.length > 0 ? [...messages, ...deferredToolCalls] : messages
  const subagentChildren = subagentChildrenByParent(entries)
  const permissions = buildPermissionBookkeeping(entries)
  const asQuestions = toolCallsShownAsQuestions(entries)
  const subagents = subagentChildren.size > 0 ? subagentsAmong(entries) : null
  const isInsideAnother = (entry: TranscriptEntry) =>
    (entry.parentToolCallId !== undefined && subagents?.has(entry.parentToolCallId)) ||
    (entry.type === 'tool_call' && asQuestions.has(entry.toolCallId)) ||
    (entry.type === 'permission_request' && permissions.supersededPermissionIds.has(entry.id))
  return {
    entries: clusterToolCalls(entries.filter((entry) => !isInsideAnother(entry))),
    subagentChildren,
    permissions,
  }
}

const subagentsAmong = (entries: readonly TranscriptEntry[]): ReadonlySet<string> =>
  new Set(entries.flatMap((entry) => (entry.type === 'tool_call' && entry.isSubagent ? [entry.toolCallId] : [])))
