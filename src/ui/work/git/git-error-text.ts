import type { GitErrorCode } from '#common/git/error-codes.ts'
import { textOf, textsOf } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { errorCodeOf, errorDataOf } from '#ui/foundation/client/errors.ts'

const textKeys: Partial<Record<GitErrorCode, PlainMessageKey>> = { INDEX_LOCKED: 'git.error.indexLocked' }

/** The lock file that a killed git process has left behind; git fails until somebody removes it. */
export const leftLockOf = (error: unknown): string | undefined =>
  errorCodeOf(error) === 'INDEX_LOCKED' ? textOf(errorDataOf(error).leftLock) : undefined

/**
 * Says which staged changes are others than the person saw, when git refused something for that reason; undefined when
 * the error names none.
 */
export function stagedChangesText(t: Translator, error: unknown): string | undefined {
  if (errorCodeOf(error) !== 'INDEX_CHANGED') return undefined
  const [path, ...others] = textsOf(errorDataOf(error).changedPaths)
  return path === undefined ? undefined : t('git.error.stagedChanged', { count: others.length + 1, path })
}

/** The message for a failed git operation. */
export function gitErrorText(t: Translator, error: unknown): string {
  const changed = stagedChangesText(t, error)
  if (changed !== undefined) return changed
  const leftLock = leftLockOf(error)
  if (leftLock) return t('git.error.indexLockLeft', { file: leftLock })
  const key = textKeys[errorCodeOf(error) as GitErrorCode]
  return key ? t(key) : errorMessage(error)
}
