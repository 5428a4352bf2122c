/*
 * Turns the keys and placements of a drag into translated text. `dropTargetText` speaks while
 * cards are on their way and starts from a placement, whereas `dropTargetName` starts from the
 * dropped key and its plan and supplies the name for the sentence afterwards. Both draw on the
 * same helpers for chips, sections and groups, so a target is called the same in either. `null`
 * means that there is nothing to name.
 */
import { taskStages, type TaskStage } from '#common/records/task-stage.ts'
import type { TaskGroup } from '#common/tasks/organising.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { readCellKey } from '#ui/dashboard/model/grouping/sections.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import type { DropTargetName } from './effects/many-drop-announcement.ts'
import { pillOf, type DragPlan, type DropPill, type DropPlacement } from './rules/drag-plan.ts'
import { chipTarget, isChipTarget, isPillTarget, type ChipKey } from './rules/drop-keys.ts'

/** What the texts of a drag call things by. */
export interface DropNames {
  t: Translator
  labelOf: (sectionKey: string) => string
  groups: readonly TaskGroup[]
  rowsById: ReadonlyMap<string, DashboardTaskRow>
}

export function chipLabel(t: Translator, key: ChipKey): string {
  // The search narrows the key to a stage, which shares its wording with approvals. `reopen` isn't
  // found and reads `dashboard.drop.chip.reopen`.
  const stage = taskStages.find((each) => each === key)
  return stage ? t(`approvals.stage.${stage}`) : t(`dashboard.drop.chip.${key as Exclude<ChipKey, TaskStage>}`)
}

function sectionName(key: string, { labelOf, t }: DropNames): string {
  // For a cell, `labelOf` gets the whole key for the bucket's name and the outer key for the
  // group's.
  const cell = readCellKey(key)
  return cell ? t('dashboard.drop.cellInGroup', { bucket: labelOf(key), group: labelOf(cell.outerKey) }) : labelOf(key)
}

/**
 * A group that is no longer in the list reads as ungrouped, just like `null`.
 */
const groupName = (groupId: string | null, { groups, t }: DropNames) =>
  groups.find(({ id }) => id === groupId)?.name ?? t('dashboard.group.ungrouped')

export const pillText = (pill: DropPill, names: DropNames): string =>
  pill.kind === 'join'
    ? names.t('dashboard.drop.pillJoin', { group: groupName(pill.groupId, names) })
    : names.t('dashboard.drop.pillNew')

/** What the cards are over, for people who don't see it. */
export function dropTargetText(placement: DropPlacement | null, count: number, names: DropNames): string | null {
  const { rowsById, t } = names
  if (!placement) return null
  const read = (): string | null => {
    switch (placement.kind) {
      case 'pill': {
        // Names the other card where its title is known, else falls back to the pill's own text.
        const title = placement.pill.kind === 'new' ? rowsById.get(placement.pill.taskId)?.title : undefined
        return title === undefined ? pillText(placement.pill, names) : t('dashboard.drop.targetGroupWith', { title })
      }
      case 'chip':
        return chipLabel(t, placement.action)
      case 'into':
        return t('dashboard.drop.targetInto', { section: sectionName(placement.sectionKey, names) })
      default: {
        const title = rowsById.get(placement.taskId)?.title
        // A place before or after a card can't be told without its title, so nothing is said.
        if (title === undefined) return null
        return t(placement.kind === 'before' ? 'dashboard.drop.targetBefore' : 'dashboard.drop.targetAfter', { title })
      }
    }
  }
  const text = read()
  return text !== null && count > 1 ? t('dashboard.drop.targetMany', { target: text, count }) : text
}

/** What the sentence after a drop calls its target. */
export function dropTargetName(key: string, plan: DragPlan, names: DropNames): DropTargetName | null {
  const { t } = names
  if (isChipTarget(key)) {
    const chip = plan.bar.find((each) => chipTarget(each.key) === key)
    if (!chip) return null
    // Has to come before the check for verbs, so that archiving is always told as a place.
    if (chip.key === 'archive') return { kind: 'place', name: t('dashboard.stage.archived') }
    return chip.group === 'verb' ? { kind: 'verb', verb: chip.key } : { kind: 'place', name: chipLabel(t, chip.key) }
  }
  if (isPillTarget(key)) {
    const pill = pillOf(plan, key)
    // Only joining has a group to name; a new one has no name yet.
    return pill?.kind === 'join' ? { kind: 'place', name: groupName(pill.groupId, names) } : null
  }
  return { kind: 'place', name: sectionName(key, names) }
}
