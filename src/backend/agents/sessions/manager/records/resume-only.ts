/*
 * Builds the error for such a prompt and logs why it was refused. It returns the error and doesn't
 * throw, so the caller decides how the refusal goes out. Both kinds carry the same code and
 * message; only the way the agent runs picks the kind.
 */
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerGround } from '../manager-ground.ts'
import { PromptNotSentError, TerminalPromptRejectedError } from '../session-errors.ts'

const message =
  'The prompt was not sent because this stopped session starts only from Resume. Your text and attachments can be restored.'

/** Refuses a prompt to a stopped session that only its Resume button starts. */
export function refuseResumeOnlyPrompt(
  { launching, logger }: Pick<ManagerGround, 'launching' | 'logger'>,
  { id, adapterId, strategy }: SessionMetadata,
  reason: string,
): TerminalPromptRejectedError | PromptNotSentError {
  logger.info('composer prompt refused: the stopped session does not start on a prompt', { sessionId: id, reason })
  const adapter = launching.getAdapterMap().get(adapterId)
  // An adapter missing from the map leads to the second error, even if the row says `terminal`.
  return adapter && effectiveStrategy(adapter, strategy) === 'terminal'
    ? new TerminalPromptRejectedError('resume_required', message)
    : new PromptNotSentError('resume_required', message)
}
