/*
 * Carries the answers of a window back to the requests that wait for them in pageRequests. The
 * callerId is taken from the request context and not from the arguments, so a window cannot answer
 * in the name of another.
 */
import { z } from 'zod'
import { currentRequestContext } from '#backend/server/request-context.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * focusedAt must be sent, but may be null; leaving it out is refused.
 */
const browserHostReport = z.object({
  focusedAt: z.number().nullable(),
  tabs: z.array(z.object({ tabId: id, sessionId: id })),
})

/** Requests with which a window answers what the back end has asked of it. */
export const createPageAnswerHandlers = ({
  pageRequests: { ui, settingApply, browser },
}: Pick<BackendServices, 'pageRequests'>) =>
  ({
    claimUiRequest: (requestId, decision) => ui.answer(requestId, decision, currentRequestContext().callerId),
    ackSettingApply: (requestId, outcome) => settingApply.answer(requestId, outcome, currentRequestContext().callerId),
    reportBrowserHost: checked([browserHostReport], (report) =>
      browser.report(currentRequestContext().callerId, report),
    ),
    answerBrowserRequest: (requestId, answer) => browser.answer(requestId, answer, currentRequestContext().callerId),
  }) satisfies HandlerSet<'app'>
