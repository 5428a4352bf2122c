import { taskStages } from '#common/records/task-stage.ts'
import type { CardFacts } from './card-facts.ts'
import type { ChipKey } from './drop-keys.ts'
import type { CardDrop, DropVerb } from './drop-rules.ts'
import { decideStageMove, isAside, reopenDecision } from './stage-moves.ts'

/** One place of the drop bar. */
export interface BarChip {
  key: ChipKey
  /** `state`: a stage that the task can be in. */
  group: 'verb' | 'state'
  drop: CardDrop
}

/** The chips in the order in which they stand in the bar. */
export const chipOrder: readonly ChipKey[] = ['restore', 'mark-read', 'mark-unread', ...taskStages, 'reopen', 'archive']

const chip = (key: ChipKey, group: BarChip['group'], action: DropVerb): BarChip => ({
  key,
  group,
  drop: { action, placement: null, alsoMarkRead: false },
})

/** What can be done with a card by dropping it on the bar. */
export function cardBarChips(facts: CardFacts): BarChip[] {
  const { hasSessions, isArchived, item, needsUser, signalled, unread } = facts
  if (isArchived) return [chip('restore', 'verb', { kind: 'restore' })]
  const canMarkUnread = !unread && hasSessions && !needsUser && !signalled
  return [
    ...(unread ? [chip('mark-read', 'verb', { kind: 'mark-read' })] : []),
    ...(canMarkUnread ? [chip('mark-unread', 'verb', { kind: 'mark-unread' })] : []),
    ...taskStages
      .filter((stage) => !(isAside(stage) && item.stage === 'done') && decideStageMove(item, stage).kind !== 'none')
      .map((stage) => chip(stage, 'state', { kind: 'stage', target: stage })),
    ...(reopenDecision(item).kind === 'none' ? [] : [chip('reopen', 'verb', { kind: 'reopen' })]),
    chip('archive', 'verb', { kind: 'stage', target: 'archived' }),
  ]
}
