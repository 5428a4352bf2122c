import { useMemo } from 'react'
import { dashboardTaskBucket } from '#common/attention/task-rows.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { readCellKey } from '#ui/dashboard/model/grouping/sections.ts'
import type { Placement } from '#ui/dashboard/model/grouping/task-sections.ts'
import { stageMovedRow, type DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { groupIdOfKey } from '../rules/drop-keys.ts'
import { isAside, type StageTarget } from '../rules/stage-moves.ts'

/** What dropped cards show until the back end has answered, by task. */
export const pendingStages = createPageValue<ReadonlyMap<string, StageTarget>>(new Map())
/** The keys of the sections in which they stand. */
export const pendingPlacements = createPageValue<ReadonlyMap<string, string>>(new Map())

/** A stage that somebody has just set counts as set, whatever the task's work shows. */
export function withPendingStage(row: DashboardTaskRow, stage: StageTarget | undefined, now: number): DashboardTaskRow {
  if (stage === undefined || stage === row.stage) return row
  const moved: DashboardTaskRow = { ...stageMovedRow(row, stage, now), stageSource: 'explicit' }
  if (stage === 'archived') return moved
  if (!isAside(stage)) return { ...moved, stageUnderlying: stage }
  const hold = { kind: stage, source: 'user', setAt: new Date(now).toISOString() } as const
  const aside = { ...moved, task: { ...moved.task, status: 'on-hold', hold } as const }
  return { ...aside, bucket: dashboardTaskBucket(aside, now) }
}

function placementOf(key: string, groupIds: ReadonlySet<string>): Placement {
  const cell = readCellKey(key)
  const groupId = groupIdOfKey(cell?.outerKey ?? key, groupIds)
  if (groupId === undefined) return { bucket: key }
  return { groupId, ...(cell && { bucket: cell.bucketKey }) }
}

/** The rows as they stand after the last drops, and where those are shown that were moved. */
export function usePendingDrops(
  rows: readonly DashboardTaskRow[],
  groupIds: ReadonlySet<string>,
  now: number,
): { rows: readonly DashboardTaskRow[]; placements: ReadonlyMap<string, Placement> } {
  const stages = usePageValue(pendingStages)
  const placements = usePageValue(pendingPlacements)
  return {
    rows: useMemo(
      () => (stages.size === 0 ? rows : rows.map((row) => withPendingStage(row, stages.get(row.id), now))),
      [rows, stages, now],
    ),
    placements: useMemo(
      () => new Map([...placements].map(([id, key]) => [id, placementOf(key, groupIds)])),
      [placements, groupIds],
    ),
  }
}
