import type { GitErrorCode } from '#common/git/error-codes.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'

const textKeys: Partial<Record<GitErrorCode, PlainMessageKey>> = { INDEX_LOCKED: 'git.error.indexLocked' }

/** What a person reads of a failed git operation. */
export function gitErrorText(t: Translator, error: unknown): string {
  const key = textKeys[errorCodeOf(error) as GitErrorCode]
  return key ? t(key) : errorMessage(error)
}
