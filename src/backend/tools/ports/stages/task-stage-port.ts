import { isDeepStrictEqual } from 'node:util'
import type { HoldCondition } from '#common/approvals/facts.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { effectiveStage, type EvidenceStage } from '#common/tasks/completion/effective-stage.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { HoldService } from '#backend/tasks/holds/hold-service.ts'
import type { TaskService } from '#backend/tasks/service/task-service.ts'
import type { StageTracker } from '#backend/tasks/stages/stage-tracker.ts'
import { unknownTask } from '#backend/tools/server/refusals.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { ToolError } from '#backend/tools/tool-error.ts'

interface StageServices {
  db: AppDatabase
  holds: Pick<HoldService, 'checkConnected' | 'checkWake' | 'refreshEvidence' | 'setAside' | 'takeBack'>
  taskStages: Pick<StageTracker, 'setExplicitStage'>
  tasks: Pick<TaskService, 'updateTask'>
}

export interface StageUpdate {
  /** `automatic` hands the stage back to git and pull requests. */
  stage?: EvidenceStage | 'automatic'
  hold?: boolean
  later?: boolean
  until?: WakeCondition
}

export type FieldChanges = Record<string, { from: unknown; to: unknown }>

/** A wake condition in the words of the `until` argument. */
export function describeWake(wake: WakeCondition): HoldCondition {
  if (wake.on === 'task-done') return { on: wake.on, task: typedId('task', wake.taskId) }
  return wake.on === 'time' ? wake : { on: wake.on, pr: wake.prUrl ?? 'any' }
}

export type TaskStagePort = ReturnType<typeof createTaskStagePort>

export function createTaskStagePort({ db, holds, taskStages, tasks }: StageServices) {
  /** Reads how far a task is. `stage` is the one that it has below any hold. */
  function readStage(taskId: string) {
    const [record, hold] = [db.getTaskStage(taskId), db.getTaskHold(taskId)]
    return {
      stage: effectiveStage(record) ?? 'exploration',
      automatic: !record?.explicit,
      hold: hold?.kind === 'on-hold',
      later: hold?.kind === 'later',
      until: hold?.wake ? describeWake(hold.wake) : null,
    }
  }

  return {
    readStage,

    /**
     * Checks whether a task can wait for this. It reads the pull requests again first, since the stored checks may be
     * from before the agent's last push.
     */
    async checkHoldWake(taskId: string, wake: WakeCondition): Promise<void> {
      await holds.refreshEvidence(taskId, wake)
      try {
        await holds.checkConnected(taskId, wake)
        holds.checkWake(taskId, wake)
      } catch (err) {
        throw err instanceof CodedError ? new ToolError(err.message, err.code) : err
      }
    },

    /**
     * Changes a task, and answers the fields that changed. A new stage takes the task up again, unless the same update
     * sets it aside.
     */
    async taskUpdate(
      sessionId: string,
      taskId: string,
      { stage, hold, later, until }: StageUpdate,
    ): Promise<FieldChanges> {
      if (db.getTaskName(taskId) === undefined) throw unknownTask(taskId)
      const before = readStage(taskId)
      if (stage)
        await taskStages.setExplicitStage(taskId, stage === 'automatic' ? null : stage, { source: 'agent', sessionId })
      if (hold || later) {
        const aside = { disposition: hold ? 'on-hold' : 'later', wake: until } as const
        holds.setAside(taskId, aside, { addedBy: 'agent', sessionId })
      } else if ((hold === false && before.hold) || (later === false && before.later)) holds.takeBack(taskId)

      const changes = Object.entries(readStage(taskId)).map(
        ([field, to]) => [field, { from: before[field as keyof typeof before], to }] as const,
      )
      return Object.fromEntries(changes.filter(([, { from, to }]) => !isDeepStrictEqual(from, to)))
    },

    taskRename: (sessionId: string, taskId: string, name: string) =>
      tasks.updateTask(taskId, { name }, { addedBy: 'agent', sessionId }),
  }
}
