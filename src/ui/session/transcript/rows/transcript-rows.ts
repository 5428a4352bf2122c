import { useMemo } from 'react'
import { buildPermissionBookkeeping, type PermissionBookkeeping } from '../requests/permissions/bookkeeping.ts'
import type { ToolCallEntry, TranscriptEntry } from '../stream/entries.ts'
import type { TranscriptViewModel } from '../stream/stream-state.ts'
import type { ListEntry } from './entries/list-entries.ts'
import { toolCallsShownAsQuestions } from './entries/questions.ts'
import { subagentChildrenByParent } from './entries/subagent-threads.ts'
import { clusterToolCalls } from './entries/tool-clusters.ts'

/** The rows as the list shows them. Indexes of rows, as `scrollToIndex` takes them, count `entries`. */
export interface TranscriptRows {
  entries: readonly ListEntry[]
  /** By tool call id: what the subagent behind it has done, in order. */
  subagentChildren: ReadonlyMap<string, readonly TranscriptEntry[]>
  permissions: PermissionBookkeeping
}

/** `const rows = useTranscriptRows(useSessionTranscript(sessionId))` */
export const useTranscriptRows = ({ messages, deferredToolCalls }: TranscriptViewModel): TranscriptRows =>
  useMemo(() => buildTranscriptRows(messages, deferredToolCalls), [messages, deferredToolCalls])

/** Leaves out what stands inside another row, and folds runs of tool calls. */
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
