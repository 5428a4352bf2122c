import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'
import { requireText } from './request-checks.ts'

/** Figures of what agents did. The service itself checks the requests for them, because tools send some, too. */
export const createInsightsHandlers = ({ insights }: Pick<BackendServices, 'insights'>) =>
  ({
    status: () => insights.status(),
    listMetrics: () => insights.listMetrics(),
    metric: (request) => insights.metric(request),
    taskRelations: (taskId) => insights.taskRelations(requireText(taskId, 'taskId')) ?? null,
    sessionLinks: (sessionId) => insights.sessionLinks(requireText(sessionId, 'sessionId')) ?? null,
    recordActionFired: (action) => insights.recordActionFired(action),
    refresh: () => insights.refresh(),
    clear: () => insights.clear(),
  }) satisfies HandlerSet<'insights'>
