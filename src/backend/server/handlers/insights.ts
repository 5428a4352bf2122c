import type { BackendServices } from '../services.ts'
import { checked, id } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/** Requests for figures of what agents did. The service checks them itself, because tools send some, too. */
export const createInsightsHandlers = ({ insights }: Pick<BackendServices, 'insights'>) =>
  ({
    status: () => insights.status(),
    listMetrics: () => insights.listMetrics(),
    metric: (request) => insights.metric(request),
    taskRelations: checked([id], (taskId) => insights.taskRelations(taskId) ?? null),
    sessionLinks: checked([id], (sessionId) => insights.sessionLinks(sessionId) ?? null),
    recordActionFired: (action) => insights.recordActionFired(action),
    refresh: () => insights.refresh(),
    clear: () => insights.clear(),
  }) satisfies HandlerSet<'insights'>
