import type { OrderAnchor } from '#common/tasks/organising.ts'
import type { DragPlan } from '../rules/drag-plan.ts'
import { isChipTarget, isPillTarget } from '../rules/drop-keys.ts'
import { cardId, cardsIn } from './drop-line.ts'

export interface AnchorRules {
  /** The order of cards is the person's own. */
  isManual: () => boolean
  /** Another card can go next to this one. */
  isAnchor: (taskId: string) => boolean
}

/** The card next to which a drop at this height would put the dragged ones; null where a drop doesn't choose a place. */
export function findDropAnchor(
  root: HTMLElement,
  { plan, key, y }: { plan: DragPlan; key: string; y: number },
  { isManual, isAnchor }: AnchorRules,
): OrderAnchor | null {
  const verdict = isPillTarget(key) || isChipTarget(key) ? undefined : plan.verdicts.get(key)
  if (verdict?.kind !== 'accepts') return null
  if (!isManual() && verdict.drop.action.kind !== 'reorder') return null
  if (root.querySelector(`[data-drop-folded][data-drop-key="${CSS.escape(key)}"]`)) return null
  const dragged = new Set(plan.taskIds)
  const cards = cardsIn(root, key)
  const others = cards.filter((card) => !dragged.has(cardId(card)) && isAnchor(cardId(card)))
  const index = others.filter((card) => {
    const { height, top } = card.getBoundingClientRect()
    return top + height / 2 < y
  }).length
  const held = cards.findIndex((card) => cardId(card) === plan.taskId)
  const isAlone = plan.taskIds.length === 1 && held >= 0
  // Where the card comes from, nothing would change.
  if (isAlone && cards.slice(0, held).filter((card) => others.includes(card)).length === index) return null
  const [before, after] = [others[index - 1], others[index]]
  if (before) return { after: cardId(before) }
  return after ? { before: cardId(after) } : null
}
