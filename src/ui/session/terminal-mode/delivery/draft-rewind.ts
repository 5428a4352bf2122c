import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import type { ComposerAttachment } from '#ui/session/composer/attachments/composer-attachment.ts'
import type { DraftContent } from '#ui/session/composer/drafts/session-drafts.ts'

/** How the draft was changed when a prompt was put back into the composer. */
export interface AttemptDraftChange {
  attemptId: string
  /** The content that was put back. */
  restored: DraftContent
  before: DraftContent
  after: DraftContent
  /** The composer was closed, and was opened for the prompt. */
  openedComposer: boolean
}

interface RewindRecord {
  record: AttemptDraftChange
  /** The back end has listed the attempt. When it disappears from the list after that, the prompt has arrived. */
  seenInLedger: boolean
}

/** The draft changes of each session, the oldest first. */
const records = new Map<string, readonly RewindRecord[]>()

function setRecords(sessionId: string, next: readonly RewindRecord[]): void {
  if (next.length > 0) records.set(sessionId, next)
  else records.delete(sessionId)
}

export const recordAttemptDraftChange = (sessionId: string, record: AttemptDraftChange): void =>
  setRecords(sessionId, [...(records.get(sessionId) ?? []), { record, seenInLedger: false }])

/** Forgets a draft change whose attempt the person has ended themselves, so that the draft stays as it is. */
export const forgetAttemptDraftChange = (sessionId: string, attemptId: string | undefined): void =>
  setRecords(
    sessionId,
    (records.get(sessionId) ?? []).filter(({ record }) => record.attemptId !== attemptId),
  )

/**
 * Removes prompts from the draft that have reached the agent after all: left there, they would be sent twice. Text
 * around them stays. Null when the draft has no such prompt, or the person has edited it since.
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

/** Removes the prompt from a text; undefined when it doesn't stand there on lines of its own. */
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
