import type { ShownSubmissionAttempt } from '#common/session/session-requests.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { createId, type ComposerAttachment } from '#ui/session/composer/attachments/composer-attachment.ts'
import type { DraftContent } from '#ui/session/composer/drafts/session-drafts.ts'
import type { SubmissionAttempt } from '../submission-attempt.ts'

/** The most attempts that a session keeps. */
export const maxSubmissionAttempts = 4

type Attempts = readonly SubmissionAttempt[]

const none: Attempts = []
/** The attempts of each session, the newest last. */
const lists = createPageValue<ReadonlyMap<string, Attempts>>(new Map())

/** The ids of the attempts that the back end stores, by session; missing until it has listed them. */
const ledgers = createPageValue<ReadonlyMap<string, readonly string[]>>(new Map())

/** The unsettled attempts of this page, each with the id of the one that it repeats. */
const ownAttempts = new Map<string, { retries?: string | undefined }>()
/** Attempts that are listed as being sent, but that no page seems to be sending any more. */
const doubted = new Set<string>()
/** Facts about attempts that the back end hasn't listed yet. */
const notes = new Map<string, { reason?: string; restored?: true }>()

export const listSubmissionAttempts = (sessionId: string): Attempts => lists.read().get(sessionId) ?? none

export const useSubmissionAttempts = (sessionId: string): Attempts => usePageValue(lists).get(sessionId) ?? none

/** Whether this page is sending the attempt. */
export const isOwnAttempt = (id: string): boolean => ownAttempts.has(id)

export const readSubmissionLedger = (sessionId: string): readonly string[] | undefined => ledgers.read().get(sessionId)

export const useSubmissionLedger = (sessionId: string): readonly string[] | undefined =>
  usePageValue(ledgers).get(sessionId)

function setAttempts(sessionId: string, attempts: Attempts): void {
  const next = new Map(lists.read())
  if (attempts.length > 0) next.set(sessionId, attempts)
  else next.delete(sessionId)
  lists.set(next)
}

export const findSubmissionAttempt = (sessionId: string, id: string | undefined): SubmissionAttempt | undefined =>
  listSubmissionAttempts(sessionId).find((attempt) => attempt.id === id)

/**
 * Creates an attempt; null when the session has too many. `retriedId` is the attempt that this one repeats; it stays
 * until the back end has the new one.
 */
export function recordSubmissionAttempt(
  sessionId: string,
  text: string,
  attachments: readonly ComposerAttachment[],
  retriedId?: string,
  reviewItemIds: readonly string[] = [],
): SubmissionAttempt | null {
  const listed = listSubmissionAttempts(sessionId)
  const isRetry = listed.some(({ id, outcome }) => id === retriedId && outcome !== 'sending')
  if (listed.length - (isRetry ? 1 : 0) >= maxSubmissionAttempts) return null
  const attempt: SubmissionAttempt = {
    id: createId(),
    text,
    attachments: attachments.map(({ status: _status, progress: _progress, ...attachment }) => attachment),
    outcome: 'sending',
    ...(reviewItemIds.length > 0 && { reviewItemIds }),
  }
  ownAttempts.set(attempt.id, { retries: isRetry ? retriedId : undefined })
  setAttempts(sessionId, [...listed, attempt])
  return attempt
}

/** Adds an attempt, or replaces the one with the same id. */
export function putSubmissionAttempt(sessionId: string, attempt: SubmissionAttempt): void {
  const listed = listSubmissionAttempts(sessionId)
  const place = listed.findIndex(({ id }) => id === attempt.id)
  setAttempts(sessionId, place === -1 ? [...listed, attempt] : listed.with(place, attempt))
}

/** Changes an attempt. When it isn't listed yet, the change is applied as soon as it is. */
export function noteSubmissionAttempt(
  sessionId: string,
  id: string,
  change: Partial<Pick<SubmissionAttempt, 'outcome' | 'reason' | 'restored'>>,
): void {
  const attempt = findSubmissionAttempt(sessionId, id)
  const { outcome, ...note } = change
  if (outcome === 'uncertain') doubted.add(id)
  else if (outcome) doubted.delete(id)
  if (attempt) putSubmissionAttempt(sessionId, { ...attempt, ...change })
  else notes.set(id, { ...notes.get(id), ...note })
}

/** Removes an attempt whose outcome is known, or that the person has dismissed. */
export function settleSubmissionAttempt(sessionId: string, id: string): void {
  ownAttempts.delete(id)
  doubted.delete(id)
  notes.delete(id)
  const listed = listSubmissionAttempts(sessionId)
  const kept = listed.filter((attempt) => attempt.id !== id)
  if (kept.length < listed.length) setAttempts(sessionId, kept)
}

/** Takes over the back end's list of a session's attempts, and keeps those that it can't have yet. */
export function reconcileSubmissionAttempts(sessionId: string, stored: readonly ShownSubmissionAttempt[]): void {
  const before = listSubmissionAttempts(sessionId)
  const storedIds = new Set(stored.map(({ attemptId }) => attemptId))
  const inFlight = before.filter(
    ({ id, outcome }) => outcome === 'sending' && !storedIds.has(id) && ownAttempts.has(id),
  )
  const entries = stored.map((attempt) => {
    const { attemptId: id } = attempt
    const held = before.find((each) => each.id === id)
    const entry = toSubmissionAttemptEntry(attempt, held)
    const note = notes.get(id)
    notes.delete(id)
    const reason = entry.reason ?? held?.reason ?? note?.reason
    const isRestored = entry.restored ?? held?.restored ?? note?.restored
    if (reason === entry.reason && isRestored === entry.restored) return entry
    return { ...entry, ...(reason !== undefined && { reason }), ...(isRestored && { restored: isRestored }) }
  })
  const added = inFlight.filter(({ id }) => !storedIds.has(ownAttempts.get(id)?.retries ?? ''))
  const room = Math.max(0, maxSubmissionAttempts - added.length)
  setAttempts(sessionId, [...(room > 0 ? entries.slice(-room) : []), ...inFlight])
  ledgers.set(new Map(ledgers.read()).set(sessionId, [...storedIds]))
}

function toSubmissionAttemptEntry(
  { attemptId: id, text, attachments = [], outcome: stored, origin, restored, reviewItemIds }: ShownSubmissionAttempt,
  held: SubmissionAttempt | undefined,
): SubmissionAttempt {
  const outcome = stored === 'sending' && doubted.has(id) ? 'uncertain' : stored
  if (held && !held.attachmentSummaries) {
    const isRestored = restored ?? held.restored
    if (held.outcome === outcome && held.restored === isRestored) return held
    return { ...held, outcome, ...(isRestored && { restored: isRestored }) }
  }
  return {
    id,
    text,
    attachments: [],
    attachmentSummaries: attachments.map((attachment) => ({ ...attachment })),
    outcome,
    ...(origin && { origin }),
    ...(restored && { restored }),
    ...(reviewItemIds?.length && { reviewItemIds }),
  }
}

/** The attempt whose content is in the draft, and that the next send repeats. */
export function findAttemptForDraft(sessionId: string, draft: DraftContent): SubmissionAttempt | undefined {
  const filesOf = (files: readonly { name: string; mimeType: string }[]) =>
    JSON.stringify(files.map(({ name, mimeType }) => [name, mimeType]))
  const idsOf = (files: readonly ComposerAttachment[]) => JSON.stringify(files.map(({ id }) => id))
  return listSubmissionAttempts(sessionId).findLast(
    ({ text, attachments, attachmentSummaries }) =>
      text.trim() === draft.text.trim() &&
      // Attempts of other pages know their files only by name and type (`attachmentSummaries`).
      (attachmentSummaries
        ? filesOf(attachmentSummaries) === filesOf(draft.attachments)
        : idsOf(attachments) === idsOf(draft.attachments)),
  )
}
