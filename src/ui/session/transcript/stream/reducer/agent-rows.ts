/*
 * Turns the agent's step lists, notices and compaction updates into rows of the transcript. Step
 * lists and compactions first look backwards for a row to replace, and add one if there is none,
 * while a notice adds a row each time. Before a row is added, the reply being written is
 * committed, so that it stands above the new row. Replacing a row leaves that reply open.
 */
import { isRecord, textOf } from '#common/json/read.ts'
import type { AcpSessionUpdate, ContentBlock, PlanEntry } from '#common/session/acp.ts'
import type { CompactionEntry } from '../entries.ts'
import { commitAssistantDraft } from './assistant-text.ts'
import type { StreamEdit } from './stream-edit.ts'

type Update<Kind extends AcpSessionUpdate['sessionUpdate']> = Extract<AcpSessionUpdate, { sessionUpdate: Kind }>

/** Shows the agent's list of steps. Agents send the whole list with each change, so in one turn it stays one row. */
export function applyPlanEntries(edit: StreamEdit, sent: PlanEntry[], parentToolCallId: string | undefined): void {
  if (!Array.isArray(sent)) return
  // Entries come from the agent as they are, so those without a text are dropped instead of
  // failing when shown.
  const entries = sent.filter((entry) => isRecord(entry) && typeof entry.content === 'string')
  // The search also stops at a user row, which keeps plans of earlier turns as they were. With the
  // rows user, plan, user it finds the last one, and a new plan row is added.
  const place = edit.rows.findLastIndex(
    (row) => row.type === 'user' || (row.type === 'plan' && row.parentToolCallId === parentToolCallId),
  )
  const row = edit.rows[place]
  if (row?.type === 'plan') return edit.setRow(place, { ...row, entries })
  commitAssistantDraft(edit)
  edit.addRow({ type: 'plan', ...edit.startRow('plan'), entries, ...(parentToolCallId && { parentToolCallId }) })
}

export function applyAgentNotice(edit: StreamEdit, update: Update<'notice'>): void {
  commitAssistantDraft(edit)
  const description = textOf(update.description)
  const notice = { kind: 'agent', severity: update.severity, ...(description && { description }) } as const
  edit.addRow({ type: 'system', ...edit.startRow('system'), content: textOf(update.title) ?? '', notice })
}

export function applyCompaction(
  edit: StreamEdit,
  update: Update<'compaction_update'> | Update<'compaction_summary_chunk'>,
): void {
  const { compactionId } = update
  const place = edit.rows.findLastIndex((row) => row.type === 'compaction' && row.compactionId === compactionId)
  const row = edit.rows[place]
  const before: CompactionEntry =
    row?.type === 'compaction'
      ? row
      : { type: 'compaction', ...edit.startRow('compaction'), compactionId, status: 'in_progress', summary: '' }
  const next = { ...before }
  if (update.sessionUpdate === 'compaction_summary_chunk') next.summary += textOfBlocks([update.content])
  else {
    next.status = update.status
    // An undefined summary leaves the text gathered from chunks, while null empties it.
    if (update.summary !== undefined) next.summary = textOfBlocks(update.summary ?? [])
    if (update.error !== undefined) next.error = textOf(update.error)
  }
  if (row) return edit.setRow(place, next)
  commitAssistantDraft(edit)
  edit.addRow(next)
}

const textOfBlocks = (blocks: readonly ContentBlock[]) =>
  blocks.map((block) => (block.type === 'text' ? block.text : '')).join('')
