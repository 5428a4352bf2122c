import type { TaskStage } from '#common/records/task-stage.ts'

/** How far a task is. */
export interface StoredTaskStage {
  taskId: string
  /** The stage that the evidence shows. */
  stage: TaskStage | null
  /** False when `stage` is only what the evidence was taken to show when the stage below was set. */
  observed: boolean
  explicit: ExplicitTaskStage | null
}

/** A stage that somebody set, against whatever the evidence shows. */
export interface ExplicitTaskStage {
  stage: TaskStage
  source: 'user' | 'agent' | 'automation'
  sessionId: string | null
  /** What the evidence showed then: once it shows more, the set stage is out of date. */
  evidenceStage: TaskStage | null
  setAt: string
}

/** What a page has observed of a task; null for no evidence. */
export interface TaskStageReport {
  taskId: string
  stage: TaskStage | null
}
