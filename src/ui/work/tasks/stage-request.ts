import type { TaskStage } from '#common/records/task-stage.ts'
import { combineStages } from '#common/tasks/completion/effective-stage.ts'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'

/** One change of how far a task is. */
export interface StageRequest {
  taskId: string
  /** Null: the task follows its work again. */
  stage: TaskStage | null
  /** What the work showed when the change was made. */
  evidenceStage?: TaskStage
  /** With `on-hold`: what ends it. Null keeps the task on hold until somebody takes it up. */
  wake?: WakeCondition | null
}

export interface StageState {
  task: TaskSummary
  /** Below any hold. */
  effective: TaskStage
  source: 'explicit' | 'evidence'
  evidence: TaskStage | null
}

export function stageStateOf(task: TaskSummary, record: StoredTaskStage | undefined): StageState {
  const evidence = record?.observed ? record.stage : null
  const { stage, source } = combineStages(evidence, record?.explicit)
  return { task, effective: stage ?? 'exploration', source, evidence }
}

/** Nothing when it would change nothing. */
export function stageRequestFor(
  { task: { id: taskId, hold }, effective, source, evidence }: StageState,
  wanted: TaskStage | null,
): StageRequest | undefined {
  const isThere = wanted === null ? !hold && source === 'evidence' : wanted === (hold?.kind ?? effective)
  if (isThere) return undefined
  return { taskId, stage: wanted, ...(evidence && { evidenceStage: evidence }) }
}
