import type { TaskStage } from '#common/records/task-stage.ts'
import { noGroupKey } from '#ui/dashboard/model/grouping/sections.ts'

/*
 * What a card can be dropped on is named by a text. A section, or a cell of a lane, has its own key; a chip of the drop bar
 * and the pill of another card are told apart by what stands before theirs.
 */

/** The chips of the drop bar. */
export type ChipKey = TaskStage | 'reopen' | 'mark-read' | 'mark-unread' | 'archive' | 'restore'

const chipPrefix = 'chip:'
const pillPrefix = 'pill:'

export const chipTarget = (key: ChipKey): string => `${chipPrefix}${key}`
export const pillTarget = (taskId: string): string => `${pillPrefix}${taskId}`
export const isChipTarget = (target: string): boolean => target.startsWith(chipPrefix)
export const isPillTarget = (target: string): boolean => target.startsWith(pillPrefix)

/** Null for the lane of tasks without a group; undefined for what names no group. */
export function groupIdOfKey(key: string, groupIds: ReadonlySet<string>): string | null | undefined {
  if (key === noGroupKey) return null
  return groupIds.has(key) ? key : undefined
}
