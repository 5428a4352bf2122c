/*
 * Turns a failed share operation into a translated sentence for the person. The code of a
 * CodedError picks the message, the operation refines it where one code needs different words for
 * sharing, stopping or opening, and a failure without a known code ends in the general message.
 */
import { textOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { maxSharePatchBytes } from '#common/sharing/task-share.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { errorDataOf } from '#ui/foundation/client/errors.ts'

export type ShareOperation = 'share' | 'stop' | 'open'

export const bytesPerMebibyte = 1_048_576

const deniedKeys = {
  share: 'taskSharing.error.shareDenied',
  stop: 'taskSharing.error.stopDenied',
  open: 'taskSharing.error.openDenied',
} as const

/**
 * An empty code counts as unknown too. No case matches that word, so the default answers.
 */
const shareFailureReason = (error: unknown): string =>
  error instanceof CodedError && error.code ? error.code : 'unknown'

/** What went wrong, and what the person can do about it. */
export function shareErrorText(t: Translator, operation: ShareOperation, error: unknown): string {
  const data = errorDataOf(error)
  switch (shareFailureReason(error)) {
    case 'signed-out':
      return t('taskSharing.error.signedOut')
    case 'denied':
      return t(deniedKeys[operation])
    case 'not-found':
      return t(operation === 'open' ? 'taskSharing.error.openNotFound' : 'taskSharing.failed')
    case 'newer-version':
      return t('taskSharing.error.newerVersion')
    case 'too-large':
      return t('taskSharing.error.tooLarge', { limit: maxSharePatchBytes / bytesPerMebibyte })
    case 'over-limits':
      return t('taskSharing.error.overLimits')
    case 'conversation-unavailable':
      return t('taskSharing.error.conversationUnavailable', { name: textOf(data.name) ?? '' })
    // Only sharing has its own texts for a rejection. A missing or empty detail picks the sentence
    // that has no gap to fill.
    case 'rejected': {
      const detail = textOf(data.detail)
      if (operation !== 'share') return t('taskSharing.failed')
      return detail ? t('taskSharing.error.shareRejected', { detail }) : t('taskSharing.error.shareRejectedNoDetail')
    }
    default:
      return t('taskSharing.failed')
  }
}
