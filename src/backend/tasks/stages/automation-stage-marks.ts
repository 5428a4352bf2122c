import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { StageTracker } from './stage-tracker.ts'

/**
 * Marks tasks of automations as done, but never changes a stage that a person or an agent has set. None of these
 * methods fails.
 */
export function createAutomationStageMarks(db: AppDatabase, stages: StageTracker, parent: ScopedLogger) {
  const logger = parent.child('automation-stage')

  async function guarded(action: string, id: string, work: () => unknown): Promise<void> {
    try {
      await work()
    } catch (err) {
      logger.warn(`could not ${action}`, { id, err })
    }
  }

  const clear = (taskId: string | null | undefined) =>
    taskId &&
    stages.getStage(taskId).explicit?.source === 'automation' &&
    stages.setExplicitStage(taskId, null, { source: 'automation' })

  return {
    markDone: (taskId: string, sessionId: string | null) =>
      guarded('mark an automation task done', taskId, () => {
        const { stage, observed, explicit } = stages.getStage(taskId)
        const evidenceStage = observed ? stage : null
        const mayMark =
          db.getTaskSummary(taskId)?.status === 'active' && (!explicit || explicit.source === 'automation')
        if (!mayMark || evidenceStage === 'done') return undefined
        return stages.setExplicitStage(taskId, 'done', { source: 'automation', sessionId, evidenceStage })
      }),
    clearIfAutomation: (taskId: string) => guarded('clear an automation Done', taskId, () => clear(taskId)),
    clearForSession: (sessionId: string) =>
      guarded('clear an automation Done', sessionId, () => clear(db.getSessionMetadata(sessionId)?.taskId)),
  }
}
