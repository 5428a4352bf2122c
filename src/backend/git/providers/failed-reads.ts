import { CancellationError } from '#common/async/cancellation.ts'
import { known, unknown, type Reading } from '#common/git/reading.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { GitError, isPassThroughError } from '../process/errors.ts'
import { logFailure } from '../process/failure-level.ts'

/**
 * Git's words for a revision that doesn't exist, or a commit that isn't here. A branch whose own commit is missing is named
 * by the same words, but not by a sha: that is damage, and no answer.
 */
const missingRevision =
  /not a valid object name|bad (?:revision|tree-ish)|unknown revision|(?:bad object|not a valid commit name) [0-9a-f]{40,64}\b|does not have any commits yet|no upstream configured|does not point to a branch|no such branch/i

export const isMissingRevision = (err: unknown): boolean =>
  err instanceof GitError && err.exitCode === 128 && missingRevision.test(err.stderr ?? '')

/** Answers undefined where a revision of the question doesn't exist. Raises every other failure. */
export const unlessMissingRevision = <Value>(read: Promise<Value>): Promise<Value | undefined> =>
  read.catch((err: unknown) => {
    if (!isMissingRevision(err)) throw err
    return undefined
  })

/** Nobody gave up what has run into its own time limit. */
const isRefusal = (err: unknown): boolean =>
  isPassThroughError(err) && !(err instanceof CancellationError && err.reason === 'timeout')

/** For whoever can go on without the answer, but has to say or to heed that it is missing. A cancellation or a refusal passes. */
export const readingOf = <Value>(read: Promise<Value>): Promise<Reading<Value>> =>
  read.then(known, (err: unknown) => {
    if (isRefusal(err)) throw err
    logFailure(err)
    return unknown(errorMessage(err).trim())
  })

/**
 * For the `catch` of something that is only an extra: nothing is offered, deleted, promised or shown as a fact because it is
 * missing. A cancellation or a refusal passes.
 */
export const goOnWithout =
  (extra: string) =>
  (err: unknown): undefined => {
    if (isRefusal(err)) throw err
    logFailure(err, `Going on without ${extra}: ${errorMessage(err)}`)
  }
