import type { GitErrorCode } from '#common/git/error-codes.ts'
import { textOf } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { errorCodeOf, errorDataOf } from '#ui/foundation/client/errors.ts'

const textKeys: Partial<Record<GitErrorCode, PlainMessageKey>> = { INDEX_LOCKED: 'git.error.indexLocked' }

/** The lock file of a git process that was probably killed: no further try gets past it. */
export const leftLockOf = (error: unknown): string | undefined =>
  errorCodeOf(error) === 'INDEX_LOCKED' ? textOf(errorDataOf(error).leftLock) : undefined

/** What a person reads of a failed git operation. */
export function gitErrorText(t: Translator, error: unknown): string {
  const leftLock = leftLockOf(error)
  if (leftLock) return t('git.error.indexLockLeft', { file: leftLock })
  const key = textKeys[errorCodeOf(error) as GitErrorCode]
  return key ? t(key) : errorMessage(error)
}
