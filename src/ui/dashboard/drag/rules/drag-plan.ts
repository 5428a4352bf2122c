import type { BucketContext } from '#common/attention/task-rows.ts'
import { taskStages } from '#common/records/task-stage.ts'
import type { OrderAnchor, TaskGroup } from '#common/tasks/organising.ts'
import type { DashboardSection } from '#ui/dashboard/model/grouping/sections.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { cardFacts } from './card-facts.ts'
import { cardBarChips, chipOrder, type BarChip } from './drop-chips.ts'
import { chipTarget, isChipTarget, isPillTarget, type ChipKey } from './drop-keys.ts'
import {
  dropVerdict,
  pillVerdicts,
  type Acceptance,
  type CardDrop,
  type DropVerdict,
  type DropView,
} from './drop-rules.ts'

type Verdicts = ReadonlyMap<string, DropVerdict>

/** Where everything that is dragged can go. It is made once, when the cards are lifted. */
export interface DragPlan {
  /** The card that is held. */
  taskId: string
  taskIds: readonly string[]
  /** The verdicts of each task for each target. */
  perCard: ReadonlyMap<string, Verdicts>
  perCardBar: ReadonlyMap<string, readonly BarChip[]>
  /** For all of them together. */
  verdicts: Verdicts
  bar: readonly BarChip[]
  /** The dragged cards that aren't archived. */
  groupable: readonly string[]
  /** What takes at least one of them. */
  targets: ReadonlySet<string>
}

export interface PlannedCard {
  taskId: string
  verdicts: Verdicts
  bar: readonly BarChip[]
  isArchived: boolean
}

const chipRank = ({ key }: BarChip) => chipOrder.indexOf(key)

/** What takes one of them takes the drag, and the held card is asked first. */
function mergeVerdicts(cards: readonly PlannedCard[], key: string): DropVerdict {
  const verdicts = cards.map(({ verdicts: own }) => own.get(key) ?? null)
  return verdicts.find((verdict) => verdict?.kind === 'accepts') ?? verdicts.find((verdict) => verdict !== null) ?? null
}

export function buildDragPlan(
  taskId: string,
  cards: readonly PlannedCard[],
  pills: ReadonlyMap<string, Acceptance>,
): DragPlan {
  const heldFirst = cards.toSorted((one, other) => Number(other.taskId === taskId) - Number(one.taskId === taskId))
  const keys = new Set(cards.flatMap(({ verdicts }) => [...verdicts.keys()]))
  const verdicts = new Map([...[...keys].map((key) => [key, mergeVerdicts(heldFirst, key)] as const), ...pills])
  const chips = new Map<ChipKey, BarChip>()
  for (const chip of heldFirst.flatMap(({ bar }) => bar)) if (!chips.has(chip.key)) chips.set(chip.key, chip)
  const bar = [...chips.values()].toSorted((one, other) => chipRank(one) - chipRank(other))
  const accepting = [...verdicts].filter(([, verdict]) => verdict?.kind === 'accepts').map(([key]) => key)
  return {
    taskId,
    taskIds: cards.map((card) => card.taskId),
    perCard: new Map(
      // Every card that can be in a group goes into the one of the pill.
      cards.map((card) => [card.taskId, card.isArchived ? card.verdicts : new Map([...card.verdicts, ...pills])]),
    ),
    perCardBar: new Map(cards.map((card) => [card.taskId, card.bar])),
    verdicts,
    bar,
    groupable: cards.filter(({ isArchived }) => !isArchived).map((card) => card.taskId),
    targets: new Set([...accepting, ...bar.map(({ key }) => chipTarget(key))]),
  }
}

export interface DragSource {
  /** The held card, and all that are dragged with it, as they are shown. */
  row: DashboardTaskRow
  rows: readonly DashboardTaskRow[]
  /** The section from which the held card was lifted. */
  originKey: string
  sections: readonly DashboardSection<DashboardTaskRow>[]
  view: DropView
  isBoard: boolean
  groups: readonly TaskGroup[]
  context: BucketContext
  now: number
}

export function planDrag({
  row,
  rows,
  originKey,
  sections,
  view,
  isBoard,
  groups,
  context,
  now,
}: DragSource): DragPlan {
  const targets = new Set([
    ...sections.map(({ key }) => key),
    ...(isBoard && view.groupBy === 'progress' && view.groupIds.size === 0 ? taskStages : []),
  ])
  const cards = rows.map((item): PlannedCard => {
    const facts = cardFacts(item, now, context)
    const current =
      item.id === row.id
        ? [originKey]
        : sections.filter(({ items }) => items.some(({ id }) => id === item.id)).map(({ key }) => key)
    return {
      taskId: item.id,
      verdicts: new Map([...targets].map((key) => [key, dropVerdict(view, facts, key, current)])),
      bar: cardBarChips(facts),
      isArchived: facts.isArchived,
    }
  })
  return buildDragPlan(row.id, cards, pillVerdicts(row, sections, view, groups, new Set(rows.map(({ id }) => id))))
}

export interface PlacedDrop {
  taskId: string
  drop: CardDrop
}

/** What becomes of each of the dragged cards on one target, and how many it doesn't take. */
export function splitManyDrop(plan: DragPlan, target: string): { drops: PlacedDrop[]; refused: number } {
  const drops = plan.taskIds.flatMap((taskId) => {
    const verdict = plan.perCard.get(taskId)?.get(target)
    const drop = isChipTarget(target)
      ? plan.perCardBar.get(taskId)?.find(({ key }) => chipTarget(key) === target)?.drop
      : verdict?.kind === 'accepts'
        ? verdict.drop
        : undefined
    return drop ? [{ taskId, drop }] : []
  })
  return { drops, refused: plan.taskIds.length - drops.length }
}

/** What a drag is over. */
export interface DragOver {
  plan: DragPlan
  overKey: string | null
  overAnchor: OrderAnchor | null
}

export type DropPill = { kind: 'join'; groupId: string | null } | { kind: 'new'; taskId: string }

/** Where the cards would go if they were let go now. */
export type DropPlacement =
  | { kind: 'into'; sectionKey: string }
  | { kind: 'before' | 'after'; taskId: string }
  | { kind: 'chip'; action: ChipKey }
  | { kind: 'pill'; pill: DropPill }

export function pillOf(plan: DragPlan, target: string): DropPill | null {
  const verdict = plan.verdicts.get(target)
  if (verdict?.kind !== 'accepts') return null
  const { action } = verdict.drop
  if (action.kind === 'group') return { kind: 'join', groupId: action.groupId }
  return action.kind === 'group-with' ? { kind: 'new', taskId: action.taskId } : null
}

export function describeDropTarget(drag: DragOver | null): DropPlacement | null {
  const key = drag?.overKey
  if (!drag || key == null) return null
  const { overAnchor: anchor, plan } = drag
  if (isChipTarget(key)) {
    const chip = plan.bar.find((each) => chipTarget(each.key) === key)
    return chip ? { kind: 'chip', action: chip.key } : null
  }
  if (isPillTarget(key)) {
    const pill = pillOf(plan, key)
    return pill && { kind: 'pill', pill }
  }
  const verdict = plan.verdicts.get(key)
  if (verdict?.kind !== 'accepts') return null
  if (anchor)
    return 'before' in anchor ? { kind: 'before', taskId: anchor.before } : { kind: 'after', taskId: anchor.after }
  return verdict.drop.action.kind === 'reorder' ? null : { kind: 'into', sectionKey: key }
}
