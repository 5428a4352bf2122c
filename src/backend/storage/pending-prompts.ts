/*
 * Keeps held prompts in one SQLite table, a row per prompt, and turns them into columns and back.
 * Writing replaces the whole list of a session: its rows are deleted and the new ones inserted in
 * one transaction. Reading takes the rows by position and checks the JSON parts again, so a
 * damaged part costs the prompt that part and not the whole row.
 */
import { parseJson } from '#common/json/read.ts'
import { isSessionOrigin } from '#common/records/session-origin.ts'
import { isInlineAttachment, isPromptAttachment } from '#common/session/attachments.ts'
import type { PendingPromptRow, StoredPendingPrompt } from '#common/session/pending-prompts.ts'
import type { TableContext } from './table-context.ts'

/** The prompts that a session holds back, so that they outlive the back end. */
export interface PendingPromptStore {
  /** The waiting prompts in queue order. */
  getSessionPendingPrompts(sessionId: string): StoredPendingPrompt[]
  /** Replaces the waiting prompts, within the transaction that the caller has open. */
  replaceSessionPendingPrompts: (sessionId: string, prompts: PendingPromptRow[]) => void
}

/**
 * The names match the columns and the `:name` parameters of the insert, so a new field needs a
 * change here, in the insert and in both converters. `session_id` is added at the insert.
 */
type Columns = {
  prompt_id: string
  position: number
  text: string
  attachments_json: string
  quota_held: number
  quota_release_at: number | null
  origin_json: string | null
  limit_resends: number | null
  quota_from_usage: number | null
  limit_continue: number | null
  limit_resent: number | null
  after_turn: number | null
  turn_retry: number | null
}

export function createPendingPromptStore({ db, transaction, warn }: TableContext): PendingPromptStore {
  const selectAll = db.prepare<Columns>('SELECT * FROM session_pending_prompts WHERE session_id = ? ORDER BY position')
  const deleteAll = db.prepare('DELETE FROM session_pending_prompts WHERE session_id = ?')
  const insert = db.prepare(`INSERT INTO session_pending_prompts (
      session_id, prompt_id, position, text, attachments_json, quota_held, quota_release_at, origin_json, limit_resends,
      quota_from_usage, limit_continue, limit_resent, after_turn, turn_retry
    ) VALUES (
      :session_id, :prompt_id, :position, :text, :attachments_json, :quota_held, :quota_release_at, :origin_json,
      :limit_resends, :quota_from_usage, :limit_continue, :limit_resent, :after_turn, :turn_retry
    )`)

  return {
    getSessionPendingPrompts: (sessionId) => selectAll.all(sessionId).map((row) => fromColumns(row, warn)),
    replaceSessionPendingPrompts(sessionId, prompts) {
      // Deleting and inserting belong together: if an insert throws, the rollback brings back the
      // old rows, and the session keeps its queue.
      transaction(() => {
        deleteAll.run(sessionId)
        for (const prompt of prompts) insert.run({ session_id: sessionId, ...toColumns(prompt) })
      })
    },
  }
}

/**
 * Absent and false flags both become null, so a false one reads back as absent. `limitResends`
 * goes through `??` instead, since 0 is a count to keep. `quota_held` has a column of its own
 * because a hold may have no release time, and a null `quota_release_at` alone could not tell that
 * from no hold.
 */
function toColumns(prompt: PendingPromptRow): Columns {
  const { quotaHold, origin, turnRetry } = prompt
  return {
    prompt_id: prompt.promptId,
    position: prompt.position,
    text: prompt.text,
    attachments_json: JSON.stringify(prompt.attachments ?? []),
    quota_held: quotaHold ? 1 : 0,
    quota_release_at: quotaHold?.releaseAt ?? null,
    origin_json: origin ? JSON.stringify(origin) : null,
    limit_resends: prompt.limitResends ?? null,
    quota_from_usage: quotaHold?.fromUsage ? 1 : null,
    limit_continue: prompt.limitContinue ? 1 : null,
    limit_resent: prompt.limitResent ? 1 : null,
    after_turn: prompt.afterTurn ? 1 : null,
    turn_retry: turnRetry?.attempt ?? null,
  }
}

function fromColumns(row: Columns, warn: (message: string) => void): StoredPendingPrompt {
  const prompt: StoredPendingPrompt = { promptId: row.prompt_id, position: row.position, text: row.text }

  const stored = parseJson(row.attachments_json)
  const list: unknown[] = Array.isArray(stored) ? stored : []
  const attachments = list.filter(isPromptAttachment)
  const inline = list.filter(isInlineAttachment)
  if (attachments.length > 0) prompt.attachments = attachments
  if (inline.length > 0) prompt.inlineAttachments = inline
  // An entry that neither filter accepts is dropped and leaves the sum short: `[{ name: 'n' }]`
  // gives 0 + 0 against 1, so the prompt is flagged. A stored value that is no array is flagged
  // too, while the `[]` of a prompt without attachments gives 0 against 0 and is not.
  const isWhole = Array.isArray(stored) && attachments.length + inline.length === list.length
  if (!isWhole) prompt.invalidAttachments = true

  if (row.quota_held) {
    prompt.quotaHold = { releaseAt: row.quota_release_at }
    if (row.quota_from_usage) prompt.quotaHold.fromUsage = true
  }
  if (row.origin_json !== null) {
    const origin = parseJson(row.origin_json)
    if (isSessionOrigin(origin)) prompt.origin = origin
    else warn(`The origin of the held prompt ${row.prompt_id} cannot be read; keeping the prompt without it`)
  }
  if (row.limit_resends !== null) prompt.limitResends = row.limit_resends
  if (row.limit_continue) prompt.limitContinue = true
  if (row.limit_resent) prompt.limitResent = true
  if (row.after_turn) prompt.afterTurn = true
  if (row.turn_retry !== null) prompt.turnRetry = { attempt: row.turn_retry }
  return prompt
}
