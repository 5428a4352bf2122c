import type { TaskStage } from '#common/records/task-stage.ts'
import { combineStages, evidenceStages, stageRank, type EvidenceStage, type ExplicitStage } from './effective-stage.ts'
import type { EvidenceTask } from './evidence.ts'
import type { Ownership } from './ownership.ts'
import { hasLocalChanges, isInProgress, lacksPullRequests, linkedWorkVerdict } from './verdict.ts'

/** What was observed and what was set, both by task id. */
export interface StageState {
  lastObservedStages: ReadonlyMap<string, TaskStage>
  explicitStages: ReadonlyMap<string, ExplicitStage>
}

export interface StageEvidence {
  /** The stage with the task's hold on top. */
  stage: TaskStage
  evidence: EvidenceStage
  underlying: TaskStage
  /** Everything has been read. */
  settled: boolean
  /** What showed a higher stage before is gone, as when a worktree was removed. */
  noEvidence: boolean
  source: 'explicit' | 'evidence'
  /** The task looks done, but a worktree still has changes. */
  localChanges: boolean
}

function currentStage(task: EvidenceTask, ownership: Ownership): EvidenceStage {
  const verdict = linkedWorkVerdict(task, ownership)
  if (verdict === 'done') return 'done'
  if (verdict === 'withheld' || ownership.all.some(({ status }) => status === 'open')) return 'review'
  return ownership.all.length > 0 || ownership.units.some(isInProgress) ? 'development' : 'exploration'
}

export function taskStageEvidence(task: EvidenceTask, state: StageState, ownership: Ownership): StageEvidence {
  const settled = ownership.units.every((unit) => !unit.live || (unit.live.git && !lacksPullRequests(unit)))
  const rank = stageRank(currentStage(task, ownership))
  const lastRank = stageRank(state.lastObservedStages.get(task.id))
  const noEvidence = settled && rank === 0 && lastRank > 0
  const evidence = evidenceStages[settled && !noEvidence ? rank : Math.max(rank, lastRank)]!
  const { stage, source } = combineStages(evidence, state.explicitStages.get(task.id))
  const underlying = stage ?? evidence
  return {
    stage: task.hold?.kind ?? underlying,
    evidence,
    underlying,
    settled,
    noEvidence,
    source,
    localChanges: settled && underlying === 'done' && ownership.units.some(hasLocalChanges),
  }
}
