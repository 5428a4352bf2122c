/*
 * Provides an insights object that does nothing, so that callers needn't check whether the
 * insights are available. Notifications and writes are dropped, lookups answer empty, and only
 * asking for a metric fails.
 */
import type { InsightsStatus } from '#common/insights/insights.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { Insights } from '../insights.ts'

/** Stands in while the insights are turned off or can't be opened. */
export function createUnavailableInsights(state: Pick<InsightsStatus, 'enabled' | 'openError'>): Insights {
  const ignore = () => {}
  // Async, so that callers can await it or chain on it as on the real work.
  const ignoreLater = async () => {}
  return {
    // The backfill is reported as done, since none will ever run here.
    status: () => ({ ...state, backfill: { done: true, sessionsTotal: 0, sessionsDone: 0 } }),
    listMetrics: () => [],
    // Throws instead of answering empty figures, which would look like real ones. An open error is
    // named in preference to the insights being off.
    metric() {
      const reason = state.openError ? `The insights can't be opened: ${state.openError}` : 'The insights are off.'
      throw new CodedError('insights_unavailable', reason, { kind: 'unavailable' })
    },
    taskRelations: () => undefined,
    sessionLinks: () => undefined,
    recordActionFired: ignore,
    refresh: ignoreLater,
    clear: ignore,
    runBackfill: ignoreLater,
    turnCompleted: ignore,
    turnChanged: ignore,
    sessionLogRewritten: ignoreLater,
    beforeSessionsDeleted: ignoreLater,
    recordSessionFact: ignore,
    refreshTaskSummary: ignoreLater,
    syncTasks: ignoreLater,
    prEvents: { linkChanged: ignore, pushed: ignore },
    deletedNames: { remember: ignore },
    openDatabase: () => undefined,
    close: ignoreLater,
  }
}
