import {
  attributePendingPermissions,
  buildPermissionBookkeeping,
} from '#ui/session/transcript/requests/permissions/bookkeeping.ts'
import type { PermissionRequestEntry, TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { emptyTranscript, type TranscriptViewModel } from '#ui/session/transcript/stream/stream-state.ts'

/** The conversation of one subagent as a transcript of its own, with all of its steps visible. */
export function threadTranscript(
  items: readonly TranscriptEntry[],
  known: readonly TranscriptEntry[],
  requests: readonly PermissionRequestEntry[],
): TranscriptViewModel {
  const steps = items.map((item): TranscriptEntry => ({ ...item, parentToolCallId: undefined }) as TranscriptEntry)
  return { ...emptyTranscript, messages: [...steps, ...stepsBelow(items, known), ...requests] }
}

/** The steps of the subagent's own subagents, which stay below their calls. */
function stepsBelow(items: readonly TranscriptEntry[], known: readonly TranscriptEntry[]): TranscriptEntry[] {
  const calls = new Set(items.map((item) => (item.type === 'tool_call' ? item.toolCallId : undefined)))
  return known.filter((entry) => {
    if (entry.parentToolCallId === undefined || !calls.has(entry.parentToolCallId)) return false
    if (entry.type === 'tool_call') calls.add(entry.toolCallId)
    return true
  })
}

/** The waiting requests of a subagent and of its own subagents. */
export function openRequestsOf(
  { messages, deferredToolCalls, transcriptToolCalls, codexSubagentThreads }: TranscriptViewModel,
  toolCallId: string,
): PermissionRequestEntry[] {
  const permissions = buildPermissionBookkeeping([...messages, ...deferredToolCalls])
  const { inside } = attributePendingPermissions(
    messages,
    permissions,
    transcriptToolCalls,
    codexSubagentThreads,
    toolCallId,
  )
  return messages.filter(
    (entry) => entry.type === 'permission_request' && inside.has(entry.requestId),
  ) as PermissionRequestEntry[]
}
