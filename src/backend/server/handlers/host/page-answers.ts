import { currentRequestContext } from '#backend/server/request-context.ts'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '../handler-sets.ts'

/** A window answers what the back end asked of it. */
export const createPageAnswerHandlers = ({
  pageRequests: { ui, settingApply },
}: Pick<BackendServices, 'pageRequests'>) =>
  ({
    claimUiRequest: (requestId, decision) => ui.answer(requestId, decision, currentRequestContext().callerId),
    ackSettingApply: (requestId, outcome) => settingApply.answer(requestId, outcome, currentRequestContext().callerId),
  }) satisfies HandlerSet<'app'>
