import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import type { ComposerAttachment } from '#ui/session/composer/attachments/composer-attachment.ts'
import type { DraftContent } from '#ui/session/composer/drafts/session-drafts.ts'

/** What putting a prompt back has done to the composer's draft. */
export interface AttemptDraftChange {
  attemptId: string
  /** What was put back. */
  restored: DraftContent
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
 * when the draft has nothing of the kind, or the prompt in it was changed since. What was written around it stays.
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
    const current: DraftContent = rewound ?? draft
    const isUntouched = isSameDraft(current, record.after)
    const without = isUntouched ? record.before : withoutPrompt(current, record)
    if (!without) continue
    rewound = without
    closeComposer ||= isUntouched && record.openedComposer
  }
  return rewound && { draft: rewound, closeComposer }
}

/** Nothing when the prompt doesn't stand there any more on lines of its own. */
function withoutPrompt(
  { text, attachments }: DraftContent,
  { restored, before }: AttemptDraftChange,
): DraftContent | null {
  const [lines, prompt] = [`\n${text}\n`, `\n${restored.text.trim()}\n`]
  const start = lines.indexOf(prompt)
  if (restored.text.trim() === '' || start === -1) return null
  const hasCome = ({ id }: ComposerAttachment) =>
    restored.attachments.some((file) => file.id === id) && !before.attachments.some((file) => file.id === id)
  return {
    text: mergeTexts(lines.slice(0, start), lines.slice(start + prompt.length)).trim(),
    attachments: attachments.filter((file) => !hasCome(file)),
  }
}

const isSameDraft = (one: DraftContent, other: DraftContent) =>
  one.text.trim() === other.text.trim() &&
  one.attachments.length === other.attachments.length &&
  one.attachments.every(({ id }, place) => id === other.attachments[place]!.id)
