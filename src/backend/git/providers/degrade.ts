import { errorMessage } from '#common/text/error-message.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isMissingRepository } from '../process/error-patterns.ts'
import { isPassThroughError } from '../process/errors.ts'

/** For the `catch` of a read that answers a neutral value when git fails. A cancellation or a refusal passes. */
export const degradeTo =
  <Neutral>(neutral: Neutral, read: string) =>
  (err: unknown): Neutral => {
    if (isPassThroughError(err)) throw err
    if (isMissingRepository(err)) Logger.info(`${read} failed: ${errorMessage(err)}`)
    else Logger.error(err, `${read} failed`)
    return neutral
  }
