import type { DraftContent } from '#ui/session/composer/drafts/session-drafts.ts'

/** What putting a prompt back has done to the composer's draft. */
export interface AttemptDraftChange {
  attemptId: string
  before: DraftContent
  after: DraftContent
  /** The composer was closed, and was opened for the prompt. */
  openedComposer: boolean
}

interface RewindRecord {
  record: AttemptDraftChange
  /** The back end has listed the attempt. One that it lists no more has arrived after all. */
  seenInLedger: boolean
}

/** By session, the oldest change first. */
const records = new Map<string, readonly RewindRecord[]>()

function setRecords(sessionId: string, next: readonly RewindRecord[]): void {
  if (next.length > 0) records.set(sessionId, next)
  else records.delete(sessionId)
}

export const recordAttemptDraftChange = (sessionId: string, record: AttemptDraftChange): void =>
  setRecords(sessionId, [...(records.get(sessionId) ?? []), { record, seenInLedger: false }])

/** For an attempt that goes because of what the person does: their draft stays as it is. */
export const forgetAttemptDraftChange = (sessionId: string, attemptId: string | undefined): void =>
  setRecords(
    sessionId,
    (records.get(sessionId) ?? []).filter(({ record }) => record.attemptId !== attemptId),
  )

/**
 * A prompt that was put back into the composer has reached the agent after all. Left there, it would be sent twice. Null
 * when the draft has nothing of the kind, or was changed since.
 */
export function rewindDraftForVanishedAttempts(
  sessionId: string,
  ledger: readonly string[],
  draft: DraftContent,
): { draft: DraftContent; closeComposer: boolean } | null {
  const held = records.get(sessionId)
  if (!held) return null
  const isListed = ({ record }: RewindRecord) => ledger.includes(record.attemptId)
  const vanished = held.filter((each) => each.seenInLedger && !isListed(each))
  setRecords(
    sessionId,
    held
      .filter((each) => !vanished.includes(each))
      .map((each) => (isListed(each) ? { ...each, seenInLedger: true } : each)),
  )

  let rewound: DraftContent | null = null
  let closeComposer = false
  for (const { record } of vanished.toReversed()) {
    if (!isSameDraft(rewound ?? draft, record.after)) continue
    rewound = record.before
    closeComposer ||= record.openedComposer
  }
  return rewound && { draft: rewound, closeComposer }
}

const isSameDraft = (one: DraftContent, other: DraftContent) =>
  one.text.trim() === other.text.trim() &&
  one.attachments.length === other.attachments.length &&
  one.attachments.every(({ id }, place) => id === other.attachments[place]!.id)
