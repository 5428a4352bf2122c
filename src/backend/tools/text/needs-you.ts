/*
 * Picks the sessions that wait for the user and words them for an agent. `needsYouItems` reduces
 * session records to typed ids, a kind and what sorting needs, in the order they came.
 * `needsYouSummary` then sorts them, shows the first ten and escapes the text before it is
 * wrapped.
 */
import { attentionKindOf, attentionKinds, type AttentionKind } from '#common/attention/session-buckets.ts'
import { injectedContextTag } from '#common/prompts/injected-context.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { contextBlock, escapeContextBlockBody } from '#backend/agents/sessions/context/context-block.ts'
import { typedId } from './tool-ids.ts'

export interface NeedsYouItem {
  session: string
  task?: string
  kind: AttentionKind
  /**
   * True only together with the kind `approval`.
   */
  destructive: boolean
  lastActiveAt: string
}

const maxRows = 10

export function needsYouItems(records: readonly SessionRecord[], callerSessionId: string): NeedsYouItem[] {
  // An empty array drops the record. The caller and archived sessions get no kind, whatever state
  // they are in.
  return records.flatMap((record) => {
    const { id, taskId, archived, awaitingApproval, lastActiveAt } = record
    const kind = id === callerSessionId || archived ? undefined : attentionKindOf(record)
    if (!kind) return []
    const destructive = kind === 'approval' && awaitingApproval === 'destructive'
    return {
      session: typedId('session', id),
      ...(taskId && { task: typedId('task', taskId) }),
      kind,
      destructive,
      lastActiveAt,
    }
  })
}

/** A block of context that tells an agent what waits for its user. It holds ids only, so no name can speak to the agent. */
export function needsYouSummary(items: readonly NeedsYouItem[]): string {
  const body = items.length === 0 ? 'Nothing needs the user.' : summaryLines(items).join('\n')
  return contextBlock(injectedContextTag.needsYou, {}, escapeContextBlockBody(body))
}

function summaryLines(items: readonly NeedsYouItem[]): string[] {
  // The order of `attentionKinds` decides first, and each further comparison counts only on a tie:
  // destructive before others, then the latest activity. `toSorted` leaves the caller's list as it
  // was.
  const sorted = items.toSorted(
    (a, b) =>
      attentionKinds.indexOf(a.kind) - attentionKinds.indexOf(b.kind) ||
      Number(b.destructive) - Number(a.destructive) ||
      b.lastActiveAt.localeCompare(a.lastActiveAt),
  )
  const rows = sorted
    .slice(0, maxRows)
    .map(
      ({ kind, destructive, session, task }) =>
        `- ${kind}${destructive ? ', destructive' : ''}: ${session}${task ? ` on ${task}` : ''}`,
    )
  // The heading counts all items, not just the rows. Ten items need no closing count, while 13 end
  // in `- and 3 more`.
  return [
    sorted.length === 1 ? '1 session needs the user:' : `${sorted.length} sessions need the user:`,
    ...rows,
    ...(sorted.length > maxRows ? [`- and ${sorted.length - maxRows} more`] : []),
    'Names and details: session_list query:"is:needs-you". What an approval asks: approval_list.',
    'Bring this up only when the user asks what needs them or it bears on their request.',
  ]
}
