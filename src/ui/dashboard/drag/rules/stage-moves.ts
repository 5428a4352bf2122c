import { taskStages, type TaskStage } from '#common/records/task-stage.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { stageRequestFor, type StageRequest } from '#ui/work/tasks/stage-request.ts'

export type StageTarget = TaskStage | 'archived'

/** What a move to another stage comes to. */
export type StageDecision =
  | { kind: 'none' }
  | { kind: 'archive' }
  | { kind: 'restore'; target: TaskStage }
  | { kind: 'pick'; request: StageRequest }

const none: StageDecision = { kind: 'none' }

export const isAside = (stage: string): stage is 'on-hold' | 'later' => stage === 'on-hold' || stage === 'later'

/** The row's own stage counts, not what its task had: it may have been moved a moment ago. */
function pickStage(row: DashboardTaskRow, wanted: TaskStage | null): StageDecision {
  const { stage, stageEvidence: evidence, stageSource: source, task } = row
  if (stage === 'archived') return none
  const request = stageRequestFor({ task, effective: stage, source, evidence }, wanted)
  return request ? { kind: 'pick', request } : none
}

export function decideStageMove(row: DashboardTaskRow, target: string): StageDecision {
  const { stage, stageEvidence, stageSource } = row
  if (target === stage) return none
  if (target === 'archived') return { kind: 'archive' }
  const wanted = taskStages.find((each) => each === target)
  if (!wanted) return none
  if (stage === 'archived') return { kind: 'restore', target: wanted }
  if (isAside(wanted) && stage === 'done') return none
  // Back where its work stands, a task follows its work again.
  const isAutomatic = wanted === stageEvidence && (stageSource !== 'evidence' || isAside(stage))
  return pickStage(row, isAutomatic ? null : wanted)
}

/** A done task goes back to where its work stands, or else into development. */
export function reopenDecision(row: DashboardTaskRow): StageDecision {
  const { stage, stageEvidence, stageSource } = row
  if (stage !== 'done') return none
  const followsWork = stageSource === 'explicit' && stageEvidence !== null && stageEvidence !== 'done'
  return pickStage(row, followsWork ? null : 'development')
}
