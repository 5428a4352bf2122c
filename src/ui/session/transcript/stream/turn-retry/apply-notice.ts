/*
 * Keeps one transcript row up to date while a failed turn is retried. A notice either continues
 * the outage that state.openOutage points to or begins a new one; the pending lastTurnError is
 * first counted as a failed retry or as the first failure, and then follow applies the notice
 * itself. The outage and its text are stored together in the row, and openOutage is cleared once
 * the outage has ended or recovered. Outages are copied, not changed in place.
 */
import { finiteNumberOf, textOf } from '#common/json/read.ts'
import type { SessionNotice } from '#common/session/updates.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import type { TranscriptEntry } from '../entries.ts'
import { commitAssistantDraft } from '../reducer/assistant-text.ts'
import type { StreamEdit } from '../reducer/stream-edit.ts'
import type { TurnError } from '../stream-state.ts'
import { failureFamilyOf } from './failure-family.ts'
import { turnRetryOutageText, type TurnRetryEndReason, type TurnRetryOutage } from './outage.ts'

type RetryNoticeKind = 'turn_retry' | 'turn_retry_armed' | 'turn_retry_ended'
export type TurnRetryNotice = Extract<SessionNotice, { kind: RetryNoticeKind }>

/**
 * Goes by the prefix alone, so a new notice kind that starts with it also gets here and needs a
 * case in follow.
 */
export const isTurnRetryNotice = (notice: SessionNotice): notice is TurnRetryNotice =>
  notice.kind.startsWith('turn_retry')

/** Updates the row that tells how a failed turn is retried, from the failure to the end. */
export function applyTurnRetryNotice(edit: StreamEdit, notice: TurnRetryNotice): void {
  const { lastTurnError: error } = edit.state
  const at = edit.record.at ?? undefined
  // Without an open outage the place is -1, which finds no row, so the notice begins a new outage.
  const place = placeOfOutage(edit)
  const row = edit.rows[place]
  const known = row?.type === 'system' ? row.turnRetryOutage : undefined
  // The failure is counted before the notice is followed, because follow derives a missing attempt
  // number from it: after retry 1 has failed, failed is 1 and the next retry becomes attempt 2.
  const outage = follow(known ? withFailure(known, error) : beginOutage(notice, error, at), notice, at)
  if (known && row?.type === 'system') {
    edit.setRow(place, { ...row, content: turnRetryOutageText(translateToEnglish, outage), turnRetryOutage: outage })
  } else {
    // Comes before the echo is sought and the row is added, so that both work on the rows as the
    // commit leaves them.
    commitAssistantDraft(edit)
    if (error?.echoRowId) removeEcho(edit, error.echoRowId, error.message)
    edit.addRow({
      type: 'system',
      ...edit.startRow('outage'),
      content: turnRetryOutageText(translateToEnglish, outage),
      turnRetryOutage: outage,
    })
  }
  const isOpen = outage.phase === 'open'
  // A new row was added last. Its index is taken only now, because removing the echo may have
  // moved the rows.
  const index = known ? place : edit.rows.length - 1
  // The error is used up here; left in place, the next notice would count the same failure again.
  edit.set({ lastTurnError: undefined, openOutage: isOpen ? { id: edit.rows[index]!.id, index } : undefined })
}

/** Marks an outage as over, because the retried turn has finished. */
export function recoverOutage(edit: StreamEdit): void {
  const place = placeOfOutage(edit)
  const row = edit.rows[place]
  const outage = row?.type === 'system' ? row.turnRetryOutage : undefined
  // Without a retry that was sent, the finished turn says nothing about the outage, and the row
  // stays as it is.
  if (row?.type !== 'system' || !outage?.sent) return
  const { attempt } = outage.sent
  const recovered: TurnRetryOutage = {
    ...outage,
    phase: 'recovered',
    recovered: { attempt, ...(edit.record.at !== null && { at: edit.record.at }) },
    events: [...outage.events, { kind: 'went-through', attempt }],
  }
  edit.setRow(place, {
    ...row,
    content: turnRetryOutageText(translateToEnglish, recovered),
    turnRetryOutage: recovered,
  })
  edit.set({ openOutage: undefined })
}

function placeOfOutage({ state, rows }: StreamEdit): number {
  const { openOutage } = state
  if (!openOutage) return -1
  const { id, index } = openOutage
  // The index is only a shortcut, since rows may have been added or removed before it; the id
  // decides. The result is -1 when the row is gone.
  return rows[index]?.id === id ? index : rows.findLastIndex((row) => row.id === id)
}

function beginOutage(notice: TurnRetryNotice, error: TurnError | undefined, at: string | undefined): TurnRetryOutage {
  // The failure's own time is preferred, because the notice may come later.
  const startedAt = error?.at ?? at
  return {
    family: failureFamilyOf(familyOf(notice)),
    phase: 'open',
    ...(startedAt && { startedAt }),
    failed: 0,
    events: error ? [{ kind: 'cut-off', error: error.message }] : [],
  }
}

const familyOf = (notice: TurnRetryNotice) => ('failure' in notice ? textOf(notice.failure) : undefined)

/** The outage after a retry that has failed, too. */
function withFailure(outage: TurnRetryOutage, error: TurnError | undefined): TurnRetryOutage {
  const { sent, failed, events } = outage
  // A failure counts only against a retry that was sent. Clearing sent below keeps one retry from
  // being counted twice.
  if (!sent || !error) return outage
  return {
    ...outage,
    failed: failed + 1,
    sent: undefined,
    events: [...events, { kind: 'failed', attempt: sent.attempt, error: error.message }],
  }
}

function follow(outage: TurnRetryOutage, notice: TurnRetryNotice, at: string | undefined): TurnRetryOutage {
  const failure = familyOf(notice)
  const family = failure ? failureFamilyOf(failure) : outage.family
  switch (notice.kind) {
    case 'turn_retry_armed':
      return { ...outage, family }
    case 'turn_retry': {
      // A notice without a usable number gets the one after the failed retries: with failed at 2,
      // this is attempt 3.
      const attempt = finiteNumberOf(notice.attempt) ?? outage.failed + 1
      const max = finiteNumberOf(notice.maxAttempts)
      const retry = { attempt, ...(max !== undefined && { max }) }
      return {
        ...outage,
        sent: { ...retry, ...(at && { at }) },
        events: [...outage.events, { kind: 'asked', ...retry, manual: notice.manual === true }],
      }
    }
    case 'turn_retry_ended': {
      const reason = endReasonOf(notice.reason)
      // What the notice says comes first; the outage's own count and the record's time stand in
      // for missing values.
      const end = { reason, tries: finiteNumberOf(notice.tries) ?? outage.failed, at: textOf(notice.at) ?? at }
      return { ...outage, family, phase: 'ended', end, events: [...outage.events, { kind: 'end', reason }] }
    }
  }
}

/** Why retrying has ended. A usage limit counts like a stop by the person. */
const endReasonOf = (reason: string): TurnRetryEndReason =>
  reason === 'message' || reason === 'restart' || reason === 'exhausted' ? reason : 'stopped'

/** Removes the row in which the agent reported the same failure, because the outage's row contains it now. */
function removeEcho(edit: StreamEdit, rowId: string, message: string): void {
  const place = edit.rows.findLastIndex(({ id }) => id === rowId)
  const row: TranscriptEntry | undefined = edit.rows[place]
  const part = row?.type === 'assistant' ? row.content.at(-1) : undefined
  if (row?.type !== 'assistant' || part?.type !== 'text') return
  // Cuts by length without comparing, so the row's last text has to end with the message. From
  // "Done. Overloaded" and the message "Overloaded", the last 10 characters go and "Done." stays.
  const text = part.text.trimEnd().slice(0, -message.trim().length).trimEnd()
  // Only the echo goes: text before it stays, an emptied part is dropped if the row has others,
  // and otherwise the whole row is removed.
  if (text !== '') edit.setRow(place, { ...row, content: [...row.content.slice(0, -1), { ...part, text }] })
  else if (row.content.length > 1) edit.setRow(place, { ...row, content: row.content.slice(0, -1) })
  else edit.removeRow(place)
}
