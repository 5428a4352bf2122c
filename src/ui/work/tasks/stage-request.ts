import type { TaskStage } from '#common/records/task-stage.ts'
import { combineStages } from '#common/tasks/completion/effective-stage.ts'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'

/** A change of a task's stage. */
export interface StageRequest {
  taskId: string
  /** Null removes the chosen stage, so that the task's work decides again. */
  stage: TaskStage | null
  /** The stage that the task's work showed at that moment. */
  evidenceStage?: TaskStage
  /** Only with `on-hold`: what ends the hold. Null holds the task until somebody takes it up. */
  wake?: WakeCondition | null
}

export interface StageState {
  task: TaskSummary
  /** The stage that the task would have without its hold. */
  effective: TaskStage
  source: 'explicit' | 'evidence'
  evidence: TaskStage | null
}

export function stageStateOf(task: TaskSummary, record: StoredTaskStage | undefined): StageState {
  const evidence = record?.observed ? record.stage : null
  const { stage, source } = combineStages(evidence, record?.explicit)
  return { task, effective: stage ?? 'exploration', source, evidence }
}

/** Makes the request for a stage; undefined when it would change nothing. */
export function stageRequestFor(
  { task: { id: taskId, hold }, effective, source, evidence }: StageState,
  wanted: TaskStage | null,
): StageRequest | undefined {
  const isThere = wanted === null ? !hold && source === 'evidence' : wanted === (hold?.kind ?? effective)
  if (isThere) return undefined
  return { taskId, stage: wanted, ...(evidence && { evidenceStage: evidence }) }
}
