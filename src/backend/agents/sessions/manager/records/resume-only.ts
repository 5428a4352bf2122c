import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { PromptNotSentError, TerminalPromptRejectedError } from '../session-errors.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** For a prompt to a stopped session that only its Resume button starts. */
export function refuseResumeOnlyPrompt(
  _context: ManagerContext,
  _row: SessionMetadata,
  _reason: string,
): TerminalPromptRejectedError | PromptNotSentError {
  return unfinished('refuseResumeOnlyPrompt')
}
