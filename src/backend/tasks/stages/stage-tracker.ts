import type { TaskStage } from '#common/records/task-stage.ts'
import type { ExplicitTaskStage, StoredTaskStage, TaskStageReport } from '#common/tasks/task-stages.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'
import { requireTask } from '../service/task-errors.ts'

/** What the tracker needs of the hold service. */
export interface TaskHolds {
  prepareWake(taskId: string, wake: WakeCondition): Promise<void>
  setAside(taskId: string, hold: { disposition: 'on-hold' | 'later'; wake?: WakeCondition }, by: Provenance): unknown
  takeBack(taskId: string): unknown
}

export interface StageChange extends Partial<Pick<ExplicitTaskStage, 'sessionId' | 'evidenceStage'>> {
  source: ExplicitTaskStage['source']
  /** For the stage `on-hold`. */
  wake?: WakeCondition
}

/** Keeps, per task, the stage that the evidence shows and the one that somebody set. */
export interface StageTracker {
  /** A task without a stage has a record of nulls. */
  getStage(taskId: string): StoredTaskStage
  reportStages(reports: readonly TaskStageReport[]): void
  /**
   * `on-hold` and `later` set the task aside and keep the stage below. Any other stage, and null for the evidence's, takes
   * it back, unless an automation says so.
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
