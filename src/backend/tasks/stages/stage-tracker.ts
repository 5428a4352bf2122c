import type { TaskStage } from '#common/records/task-stage.ts'
import type { ExplicitTaskStage, StoredTaskStage, TaskStageReport } from '#common/tasks/task-stages.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'
import { requireTask } from '../service/task-errors.ts'

/** The part of the hold service that the tracker uses. */
export interface TaskHolds {
  prepareWake(taskId: string, wake: WakeCondition): Promise<void>
  setAside(taskId: string, hold: { disposition: 'on-hold' | 'later'; wake?: WakeCondition }, by: Provenance): unknown
  takeBack(taskId: string): unknown
}

export interface StageChange extends Partial<Pick<ExplicitTaskStage, 'sessionId' | 'evidenceStage'>> {
  source: ExplicitTaskStage['source']
  /** When the task comes back; for the stage `on-hold` only. */
  wake?: WakeCondition
}

/** Keeps two stages for each task: the one that follows from the facts, and the one that somebody has set. */
export interface StageTracker {
  /** The stages of a task. Both are null when it has none. */
  getStage(taskId: string): StoredTaskStage
  reportStages(reports: readonly TaskStageReport[]): void
  /**
   * Sets a stage by hand. `on-hold` and `later` set the task aside and keep the stage underneath. Any other stage, and
   * null for the one that follows from the facts, brings the task back, unless an automation sets it.
   */
  setExplicitStage(taskId: string, stage: TaskStage | null, change: StageChange): Promise<StoredTaskStage>
}

export function createStageTracker({
  db,
  events,
  holds,
}: {
  db: AppDatabase
  events: BackendEventEmitter
  holds: TaskHolds
}): StageTracker {
  const getStage = (taskId: string) =>
    db.getTaskStage(taskId) ?? { taskId, stage: null, observed: false, explicit: null }

  return {
    getStage,
    reportStages(reports) {
      // Being set aside is nothing that evidence shows.
      const changed = db.reportTaskStages(reports.filter(({ stage }) => stage !== 'on-hold' && stage !== 'later'))
      if (changed.length > 0) events.emit('task-stages-changed', changed)
    },
    async setExplicitStage(taskId, stage, { source, sessionId = null, evidenceStage, wake }) {
      const { status } = requireTask(db, taskId)
      if (stage === 'on-hold' || stage === 'later') {
        if (wake) await holds.prepareWake(taskId, wake)
        const addedBy = source === 'automation' ? 'system' : source
        await holds.setAside(taskId, { disposition: stage, ...(wake && { wake }) }, { addedBy, sessionId })
        return getStage(taskId)
      }
      const before = getStage(taskId)
      evidenceStage ??= before.observed ? before.stage : null
      if (db.setExplicitTaskStage(taskId, stage && { stage, source, sessionId, evidenceStage })) {
        events.emit('task-stages-changed', [getStage(taskId)])
      }
      if (status === 'on-hold' && source !== 'automation') await holds.takeBack(taskId)
      return getStage(taskId)
    },
  }
}
