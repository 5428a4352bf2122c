import { defineRequestGroup } from './define.ts'
import { namedBody } from './forms.ts'

/** Usage insights. */
export const insightsRequests = defineRequestGroup('insights', {
  // Insights
  status: { get: true, path: '/api/insights/status', lane: 'background' },
  listMetrics: { get: true, path: '/api/insights/metrics', lane: 'background' },
  metric: { reads: true, path: '/api/insights/metric', lane: 'background', body: 'first-arg' },
  taskRelations: { reads: true, path: '/api/insights/task-relations', lane: 'background', body: namedBody(['taskId']) },
  sessionLinks: {
    reads: true,
    path: '/api/insights/session-links',
    lane: 'background',
    body: namedBody(['sessionId']),
  },
  recordActionFired: { path: '/api/insights/action-fired', lane: 'interactive', body: 'first-arg' },
  refresh: { path: '/api/insights/refresh', lane: 'interactive' },
  clear: { path: '/api/insights/clear', lane: 'interactive' },
})
