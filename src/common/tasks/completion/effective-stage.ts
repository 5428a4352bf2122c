import type { TaskStage } from '#common/records/task-stage.ts'

/** The stages that evidence can show, lowest first. */
export const evidenceStages = ['exploration', 'development', 'review', 'done'] as const
export type EvidenceStage = (typeof evidenceStages)[number]

/** -1 for none, and for a stage that only sets a task aside. */
export const stageRank = (stage: TaskStage | null | undefined): number => evidenceStages.indexOf(stage as EvidenceStage)

export interface ExplicitStage {
  stage: TaskStage
  /** What the evidence showed when the stage was set; null when nobody had looked, as with no page open. */
  evidenceStage: TaskStage | null
}

/** A stage that somebody set holds until the evidence has grown since, and has passed it. */
export function combineStages(
  evidence: TaskStage | null,
  explicit: ExplicitStage | null | undefined,
): { stage: TaskStage | null; source: 'explicit' | 'evidence' } {
  if (!explicit) return { stage: evidence, source: 'evidence' }
  const isOvertaken = stageRank(evidence) > Math.max(stageRank(explicit.evidenceStage), stageRank(explicit.stage))
  return isOvertaken ? { stage: evidence, source: 'evidence' } : { stage: explicit.stage, source: 'explicit' }
}

/** The stage of a stored record, below any hold. */
export const effectiveStage = (
  record: { stage: TaskStage | null; observed: boolean; explicit: ExplicitStage | null } | undefined,
): TaskStage | null => combineStages(record?.observed ? record.stage : null, record?.explicit).stage
