import { errorMessage } from '#common/text/error-message.ts'
import { isPassThroughError } from '../process/errors.ts'
import { logFailure } from '../process/failure-level.ts'

/** For the `catch` of a read that answers a neutral value when git fails. A cancellation or a refusal passes. */
export const degradeTo =
  <Neutral>(neutral: Neutral, read: string) =>
  (err: unknown): Neutral => {
    if (isPassThroughError(err)) throw err
    logFailure(err, `${read} failed: ${errorMessage(err)}`)
    return neutral
  }
