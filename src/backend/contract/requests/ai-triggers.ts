import { defineRequestGroup } from './define.ts'
import { namedBody, positionalQuery } from './forms.ts'

/** Automations and their runs. */
export const aiTriggerRequests = defineRequestGroup('aiTriggers', {
  // Automations
  listTriggers: { get: true, path: '/api/ai-triggers', lane: 'interactive' },
  createTrigger: { path: '/api/ai-triggers', lane: 'interactive', body: 'first-arg' },
  updateTrigger: {
    path: '/api/ai-triggers/update',
    lane: 'interactive',
    body: { ...namedBody(['id', 'input']), bodyFields: ['id'] },
  },
  enableTrigger: { path: '/api/ai-triggers/enable', lane: 'interactive', body: namedBody(['id']) },
  disableTrigger: { path: '/api/ai-triggers/disable', lane: 'interactive', body: namedBody(['id']) },
  runTriggerNow: { path: '/api/ai-triggers/run-now', lane: 'interactive', body: namedBody(['id']) },
  deleteTrigger: { delete: true, path: '/api/ai-triggers', lane: 'interactive', body: namedBody(['id']) },
  listTriggerRuns: {
    get: true,
    path: '/api/ai-triggers/runs',
    lane: 'interactive',
    query: positionalQuery(['id', 'before', 'limit']),
  },
  listAutomationRuns: {
    get: true,
    path: '/api/ai-triggers/automation-runs',
    lane: 'upstream',
    query: positionalQuery(['limit', 'waitingTaskIds']),
  },
  stopRun: { path: '/api/ai-triggers/runs/stop', lane: 'interactive', body: namedBody(['runId']) },
  listLaunchedTasks: { get: true, path: '/api/ai-triggers/launched-tasks', lane: 'interactive' },
})
