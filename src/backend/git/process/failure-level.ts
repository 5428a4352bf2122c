import { CodedError } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { gitErrorPatterns } from './error-patterns.ts'
import { GitError, MissingFolderError, NoRepositoryError, RemovedWorktreeError } from './errors.ts'

/** How loud a log tells of a failure of git. Worktrees are removed while others still read them, which is no fault. */
export const failureLevel = <Level extends 'warn' | 'error'>(err: unknown, level: Level): Level | 'info' =>
  isMissingRepository(err) ? 'info' : level

/** For code that no service hands a logger. */
export function logFailure(err: unknown, message = errorMessage(err)): void {
  if (failureLevel(err, 'error') === 'info') Logger.info(message)
  else Logger.error(err, message)
}

/** No repository lies there, or none any more. */
function isMissingRepository(err: unknown): boolean {
  if (err instanceof MissingFolderError || err instanceof NoRepositoryError || err instanceof RemovedWorktreeError)
    return true
  if (err instanceof GitError)
    return isMissingRepository(err.original) || gitErrorPatterns.notARepository.test(err.stderr ?? '')
  if (err instanceof CodedError && err.code === 'PATH_NOT_FOUND') return true
  return err instanceof Error && isMissingRepository(err.cause)
}
