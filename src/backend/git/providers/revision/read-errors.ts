import { errorMessage } from '#common/text/error-message.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { flattenGitMessage, gitErrorPatterns } from '#backend/git/process/error-patterns.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'

const toleratedFailures = [
  gitErrorPatterns.notARepository,
  gitErrorPatterns.mustRunInWorkTree,
  /is outside repository|no such path|does not have any commits|unknown revision or path/i,
]

/** Returns for a failure that a read of content can live with, and throws any other. `startTime` is of `performance`. */
export function filterGitReadError(err: unknown, label: string, startTime?: number): void {
  if (isPassThroughError(err)) throw err
  const message = errorMessage(err)
  if (toleratedFailures.some((pattern) => pattern.test(message))) {
    const elapsed = startTime === undefined ? '' : ` [${Math.round(performance.now() - startTime)}ms]`
    return Logger.warn(`[${label}] Git ${flattenGitMessage(message)}${elapsed}`)
  }
  // A stash has a third parent only when it holds untracked files.
  if (!gitErrorPatterns.badRevision.exec(message)?.[1]?.endsWith('^3')) throw err
}
