import {
  attributePendingPermissions,
  buildPermissionBookkeeping,
} from '#ui/session/transcript/requests/permissions/bookkeeping.ts'
import type { PermissionRequestEntry, TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { emptyTranscript, type TranscriptViewModel } from '#ui/session/transcript/stream/stream-state.ts'

/** The conversation of one subagent as a transcript of its own, in which nothing of it is folded away. */
export function threadTranscript(
  items: readonly TranscriptEntry[],
  known: readonly TranscriptEntry[],
  requests: readonly PermissionRequestEntry[],
): TranscriptViewModel {
  const steps = items.map((item): TranscriptEntry => ({ ...item, parentToolCallId: undefined }) as TranscriptEntry)
  return { ...emptyTranscript, messages: [...steps, ...stepsBelow(items, known), ...requests] }
}

/** What the subagents of the subagent have done: it stays under their calls. */
function stepsBelow(items: readonly TranscriptEntry[], known: readonly TranscriptEntry[]): TranscriptEntry[] {
  const calls = new Set(items.map((item) => (item.type === 'tool_call' ? item.toolCallId : undefined)))
  return known.filter((entry) => {
    if (entry.parentToolCallId === undefined || !calls.has(entry.parentToolCallId)) return false
    if (entry.type === 'tool_call') calls.add(entry.toolCallId)
    return true
  })
}

/** What the subagent behind a tool call, or one of its own subagents, waits for. */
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
