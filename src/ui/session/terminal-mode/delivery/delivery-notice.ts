/*
 * Turns the fate of a terminal prompt into words for the person. A failed send goes through
 * `classifySendFailure`, which gives an outcome, a reason and perhaps a toast. A staged prompt or
 * a noted attempt goes through `terminalDeliveryNotice`, which picks tone, kind and reason, and
 * then through `terminalDeliveryNoticeText`, which joins the sentences. The back end's names for
 * reasons are mapped to the page's own keys on the way; an unknown name becomes null and adds no
 * sentence.
 */
import { finiteNumberOf, textOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { maxAttachmentBytes } from '#common/session/attachments.ts'
import { deliveryUncertainCode, type TerminalPromptDelivery } from '#common/session/terminal-prompt.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { errorDataOf } from '#ui/foundation/client/errors.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { AttachmentTooLargeError } from '#ui/session/composer/attachments/attachment-errors.ts'
import { failureData, isFailure, isQuiet, isWordedForPeople } from '#ui/work/agents/error-kinds.ts'
import type { SubmissionAttempt } from '../submission-attempt.ts'

/**
 * The keys make up the type `NoticeReason` and are also what `isNoticeReason` checks at run time.
 * A reason that the back end reports needs an entry in `backendReasons` as well.
 */
const reasonTexts = {
  versionUnreadable: 'chat.terminalMode.notice.causeVersionUnreadable',
  promptTooLong: 'chat.terminalMode.notice.causePromptTooLong',
  stagedWaiting: 'chat.terminalMode.notice.reason.stagedWaiting',
  sendCancelled: 'chat.terminalMode.notice.reason.sendCancelled',
  overrideBlocked: 'chat.terminalMode.notice.reason.overrideBlocked',
  pasteRejected: 'chat.terminalMode.notice.reason.pasteRejected',
  heldByDesign: 'chat.terminalMode.notice.promptStaged',
} as const

export type NoticeReason = keyof typeof reasonTexts

/** Reasons for which a prompt stays staged. A prompt that was sent by hand can't have failed for them. */
const stagedReasons = new Set<NoticeReason>(['versionUnreadable', 'promptTooLong'])

/** The back end's names for the reasons that have a message. */
const backendReasons: Record<string, NoticeReason> = {
  version_unreadable: 'versionUnreadable',
  prompt_too_long: 'promptTooLong',
  staged_waiting: 'stagedWaiting',
  staged_prompt_waiting: 'stagedWaiting',
  send_cancelled: 'sendCancelled',
  override_blocked: 'overrideBlocked',
  paste_rejected: 'pasteRejected',
  held_by_design: 'heldByDesign',
}

/**
 * The own-property check keeps a name such as `toString` from finding something inherited.
 */
export const noticeReasonOf = (reason: string | undefined): NoticeReason | null =>
  reason !== undefined && Object.hasOwn(backendReasons, reason) ? backendReasons[reason]! : null

export interface SendFailure {
  outcome: 'rejected' | 'uncertain'
  reason: NoticeReason | null
  /**
   * With null, `tellFailure` stays silent about a rejection, but shows a general message when the
   * outcome is uncertain.
   */
  toast: { title: string; message: string } | null
}

/** The error codes with which a terminal refuses a prompt. Some errors also name a reason. */
const refusals = new Set(['resume_required', 'staged_prompt_waiting', 'interrupt_blocked', 'activity_unconfirmed'])
/**
 * `staged_prompt_waiting` is left out: it gets a reason for the notice instead of a toast.
 */
const refusalsToTell = new Set(['resume_required', 'interrupt_blocked', 'activity_unconfirmed'])

/**
 * One of the refusal codes is its own reason. Any other coded error may name one in its data.
 */
const refusalReasonOf = (error: unknown): string | undefined => {
  if (!(error instanceof CodedError)) return undefined
  return refusals.has(error.code) ? error.code : textOf(errorDataOf(error).reason)
}

/** Tells from an error what became of a prompt. */
export function classifySendFailure(error: unknown): SendFailure {
  const rejected = (message?: string, reason: NoticeReason | null = null): SendFailure => ({
    outcome: 'rejected',
    reason,
    toast: message === undefined ? null : { title: translate('chat.sendFailed.title'), message },
  })
  const uncertain: SendFailure = { outcome: 'uncertain', reason: null, toast: null }
  // This has to come first: the error is a `CodedError`, and would otherwise end up as a rejection
  // further down.
  if (error instanceof CodedError && error.code === deliveryUncertainCode) return uncertain
  const refusal = refusalReasonOf(error)
  if (error instanceof AttachmentTooLargeError || refusal === 'too_large') {
    const data = errorDataOf(error)
    const { fileName, limitBytes } = error instanceof AttachmentTooLargeError ? error : {}
    // The error's own limit goes before the one in its data, and the general limit is the last
    // resort. A limit of 10485760 bytes is shown as 10 MB.
    const limit = limitBytes ?? finiteNumberOf(data.limit) ?? maxAttachmentBytes
    const max = `${Math.round(limit / 1_048_576)} MB`
    return rejected(translate('chat.attachTooLarge', { name: fileName ?? textOf(data.name) ?? '', max }))
  }
  if (isFailure(error, 'attachmentMissing')) {
    const name = textOf(failureData(error, 'attachmentMissing')?.name) ?? ''
    return rejected(translate('composer.attachment.missing', { name }))
  }
  // `staged_prompt_waiting` gives the reason `stagedWaiting` and no toast. `activity_unconfirmed`
  // has no entry among the reasons, so it gives a toast with the error's message and a null
  // reason.
  if (refusal !== undefined && error instanceof CodedError) {
    return rejected(refusalsToTell.has(refusal) ? error.message : undefined, noticeReasonOf(refusal))
  }
  if (isQuiet(error) || isFailure(error, 'gone')) return rejected()
  if (isWordedForPeople(error)) return rejected(error.message)
  // With an error of its own, the back end has answered, so it did not take the prompt.
  if (error instanceof CodedError) return rejected()
  // What is left brought no answer, such as a lost connection: the prompt may have arrived.
  return uncertain
}

export type ShownDelivery =
  | { kind: 'staged'; delivery: TerminalPromptDelivery }
  | { submission: Pick<SubmissionAttempt, 'outcome' | 'reason'>; fromStaged: boolean }

export interface TerminalDeliveryNotice {
  tone: 'info' | 'warning'
  kind: 'dormant' | 'held' | 'unconfirmed' | 'staged' | 'prompt' | 'rejected'
  reason: NoticeReason | null
  held?: { senderName: string | null; count: number }
}

/** `dormant`: no agent is running that could take the prompt. */
export function terminalDeliveryNotice(shown: ShownDelivery, dormant: boolean): TerminalDeliveryNotice {
  // This hides whatever else is known about the prompt, even that its fate is uncertain.
  if (dormant) return { tone: 'info', kind: 'dormant', reason: null }
  if ('delivery' in shown) {
    const { heldCount = 1, heldSenderName = null, reason, status } = shown.delivery
    // The reason is looked at before the status, so a prompt held back by a filled input line is
    // shown as held even if its status is uncertain.
    if (reason === 'input_line_not_empty') {
      return { tone: 'info', kind: 'held', reason: null, held: { senderName: heldSenderName, count: heldCount } }
    }
    if (status === 'uncertain') return { tone: 'warning', kind: 'unconfirmed', reason: null }
    if (reason === 'readiness_unverified') return { tone: 'info', kind: 'staged', reason: null }
    return { tone: 'info', kind: 'prompt', reason: noticeReasonOf(reason) }
  }
  const { submission, fromStaged } = shown
  // An attempt is checked against the page's own keys, not the back end's names as a delivery is.
  const reason = isNoticeReason(submission.reason) ? submission.reason : null
  const stagedReason = reason && stagedReasons.has(reason) ? reason : null
  if (submission.outcome === 'uncertain') return { tone: 'warning', kind: 'unconfirmed', reason: null }
  // `promptTooLong` is dropped for a prompt sent by hand and kept for one that was staged. With
  // `stagedWaiting` it is the other way round.
  if (!fromStaged) return { tone: 'warning', kind: 'rejected', reason: stagedReason ? null : reason }
  return reason === 'heldByDesign'
    ? { tone: 'info', kind: 'staged', reason: null }
    : { tone: 'info', kind: 'prompt', reason: stagedReason }
}

const isNoticeReason = (reason: string | undefined): reason is NoticeReason =>
  reason !== undefined && Object.hasOwn(reasonTexts, reason)

export const terminalDeliveryReasonText = (
  reason: NoticeReason | null,
  name: string,
  t: Translator,
): string | undefined => (reason ? t(reasonTexts[reason], { name }) : undefined)

const openingOf = (kind: TerminalDeliveryNotice['kind']) => {
  if (kind === 'rejected') return 'chat.terminalMode.notice.messageNotSent'
  return kind === 'unconfirmed' ? 'chat.terminalMode.notice.unconfirmed' : 'chat.terminalMode.notice.promptNotSent'
}

export function terminalDeliveryNoticeText(notice: TerminalDeliveryNotice, name: string, t: Translator): string {
  const { held, kind, reason } = notice
  if (kind === 'staged') return t('chat.terminalMode.notice.promptStaged', { name })
  if (held) {
    // Used when the delivery names no sender.
    const sender = held.senderName ?? 'Orvane'
    // One of the held messages is the sender's own, so a count of 3 reads as the sender and 2
    // more.
    const more = held.count - 1
    const detail =
      more > 0
        ? t('chat.terminalMode.notice.heldDetailMore', { sender, count: more })
        : t('chat.terminalMode.notice.heldDetail', { sender })
    return `${t('chat.terminalMode.notice.heldTitle')} ${detail}`
  }
  // A reason without text and the false of a dormant notice are filtered out, so a dormant notice
  // is the opening sentence alone.
  return [
    t(openingOf(kind), { name }),
    terminalDeliveryReasonText(reason, name, t),
    kind !== 'dormant' && t('chat.terminalMode.notice.checkTerminal'),
  ]
    .filter(Boolean)
    .join(' ')
}
