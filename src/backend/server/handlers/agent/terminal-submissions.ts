/*
 * Passes requests about kept prompts on to the submissions service, which holds them by session.
 * Saving may name an earlier attempt that the new one replaces, and clearing needs both the
 * session and the attempt.
 */
import { z } from 'zod'
import { submissionStates } from '#backend/agents/sessions/submissions/submission-attempts.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optionalText } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { promptAttachments } from './prompt-arguments.ts'

/**
 * Requests about prompts that may not have reached an agent in its terminal. They are kept so that people can send them
 * again.
 */
export const createTerminalSubmissionHandlers = ({ submissions }: Pick<BackendServices, 'submissions'>) =>
  ({
    getTerminalSubmissionRecovery: checked([id], (sessionId) => submissions.list(sessionId)),
    saveTerminalSubmissionRecovery: checked([id, newAttempt, optionalText], (sessionId, attempt, replacesAttemptId) =>
      submissions.save(sessionId, attempt, { replacesAttemptId }),
    ),
    clearTerminalSubmissionRecovery: checked([id, id], (sessionId, attemptId) =>
      submissions.clear(sessionId, attemptId),
    ),
  }) satisfies HandlerSet<'agent'>

/**
 * An id, a text and a known outcome are required; members not listed here are dropped without an
 * error. The handlers above refer to this constant, so their factory may be called only after the
 * module has loaded.
 */
const newAttempt = z.object({
  attemptId: z.string(),
  text: z.string(),
  attachments: promptAttachments.optional(),
  outcome: z.enum(submissionStates),
  origin: z.string().optional(),
  restored: z.boolean().optional(),
  reviewItemIds: z.array(z.string()).optional(),
  rejectionReason: z.string().optional(),
})
