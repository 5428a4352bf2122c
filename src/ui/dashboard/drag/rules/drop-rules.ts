import type { TaskStage } from '#common/records/task-stage.ts'
import type { OrderAnchor, TaskGroup } from '#common/tasks/organising.ts'
import { readCellKey, type DashboardSection } from '#ui/dashboard/model/grouping/sections.ts'
import type { TaskListGrouping } from '#ui/dashboard/model/grouping/task-sections.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import type { CardFacts } from './card-facts.ts'
import { groupIdOfKey, pillTarget } from './drop-keys.ts'
import { decideStageMove, isAside, type StageTarget } from './stage-moves.ts'

/** What becomes of a card that is dropped. */
export type DropVerb =
  | { kind: 'stage'; target: StageTarget }
  | { kind: 'reopen' }
  | { kind: 'restore' }
  | { kind: 'mark-read' }
  | { kind: 'mark-unread' }
  | { kind: 'star' }
  /** Null: out of its group. */
  | { kind: 'group'; groupId: string | null }
  /** A new group with another task. */
  | { kind: 'group-with'; taskId: string }
  /** Only its place among the others changes. */
  | { kind: 'reorder' }

export interface CardDrop {
  action: DropVerb
  /** The section in which the card is shown at once; null where it stays in its own. */
  placement: string | null
  alsoMarkRead: boolean
  /** The card's new place in the section. */
  order?: OrderAnchor
  /** First the task goes into this group. */
  group?: { groupId: string | null }
}

export type RefusalReason =
  | 'restoreFirst'
  | 'waitingOnYou'
  | 'noSessions'
  | 'alreadyDone'
  | 'agentWorking'
  | 'heldFirst'
  | 'startsWithASession'
  | 'clearsWhenYouRespond'
  | 'showsWhileWorking'
  | 'sortedByActivity'

export type Acceptance = { kind: 'accepts'; drop: CardDrop }
/** Null: the target doesn't react at all. */
export type DropVerdict = Acceptance | { kind: 'refuses'; reason: RefusalReason } | null

/** How the list that is dragged in is grouped. */
export interface DropView {
  groupBy: TaskListGrouping
  /** The groups that have a lane or section of their own; none where the list isn't grouped by them. */
  groupIds: ReadonlySet<string>
}

type SectionKeys = readonly string[]

const accept = (action: DropVerb, placement: string | null, alsoMarkRead = false): Acceptance => ({
  kind: 'accepts',
  drop: { action, placement, alsoMarkRead },
})
const refuse = (reason: RefusalReason): DropVerdict => ({ kind: 'refuses', reason })

/** Lets a card go back to where it would sit by itself. */
export function offerBucketMove(facts: CardFacts, bucket: string): Acceptance | undefined {
  const { activeBucket, developmentBucket, isArchived, item, recencyBucket } = facts
  const { status } = item.task
  if (activeBucket === bucket || (status !== 'active' && recencyBucket === bucket)) {
    if (isArchived) return accept({ kind: 'restore' }, bucket, bucket !== 'needs-attention')
    if (status !== 'on-hold') return undefined
    return accept({ kind: 'stage', target: item.stageUnderlying }, bucket)
  }
  if (developmentBucket !== bucket || isArchived) return undefined
  if (decideStageMove(item, 'development').kind !== 'pick') return undefined
  return accept({ kind: 'stage', target: 'development' }, bucket)
}

export function inboxDropVerdict(facts: CardFacts, bucket: string, current: SectionKeys): DropVerdict {
  const { hasSessions, isArchived, item, live, needsUser, signalled, unread } = facts
  const isWorking = live || current.includes('running')
  const moved = (target: StageTarget) => accept({ kind: 'stage', target }, bucket, isArchived || unread)
  switch (bucket) {
    case 'unread':
      if (isArchived) return refuse('restoreFirst')
      if (!hasSessions) return refuse('noSessions')
      return needsUser || signalled ? refuse('waitingOnYou') : accept({ kind: 'mark-unread' }, bucket)
    case 'on-hold':
    case 'later':
      if (isArchived) return moved(bucket)
      if (needsUser) return refuse('waitingOnYou')
      return item.stage === 'done' ? refuse('alreadyDone') : moved(bucket)
    case 'done':
      if (isArchived) return moved(bucket)
      if (needsUser || signalled) return refuse('waitingOnYou')
      return isWorking ? refuse('agentWorking') : moved(bucket)
    case 'archived':
      return accept({ kind: 'stage', target: bucket }, bucket)
    case 'important':
      if (isArchived) return offerBucketMove(facts, bucket) ?? refuse('restoreFirst')
      if (item.task.starred) return offerBucketMove(facts, bucket) ?? null
      if (needsUser || signalled) return refuse('waitingOnYou')
      if (item.task.status === 'on-hold') return refuse('heldFirst')
      if (isWorking) return refuse('agentWorking')
      return item.stage === 'done' ? refuse('alreadyDone') : accept({ kind: 'star' }, bucket, unread)
    case 'not-started':
      return offerBucketMove(facts, bucket) ?? refuse('startsWithASession')
    case 'needs-attention':
      return offerBucketMove(facts, bucket) ?? refuse('clearsWhenYouRespond')
    case 'running':
      return offerBucketMove(facts, bucket) ?? refuse('showsWhileWorking')
    case 'recent':
    case 'earlier':
      if (!isArchived && !needsUser && facts.readBucket === bucket) return accept({ kind: 'mark-read' }, bucket)
      return offerBucketMove(facts, bucket) ?? refuse('sortedByActivity')
    default:
      return null
  }
}

/** Sections that are stages take whatever can be moved to them. */
export function progressDropVerdict({ item }: CardFacts, stage: string): DropVerdict {
  if (isAside(stage) && item.stage === 'done') return refuse('alreadyDone')
  if (decideStageMove(item, stage).kind === 'none') return null
  return accept({ kind: 'stage', target: stage as TaskStage | 'archived' }, stage)
}

function sectionVerdict({ groupBy }: DropView, facts: CardFacts, key: string, current: SectionKeys): DropVerdict {
  if (groupBy === 'inbox') return inboxDropVerdict(facts, key, current)
  // What a task works on, or what its agents do, nobody changes by dragging.
  return groupBy === 'progress' ? progressDropVerdict(facts, key) : null
}

/** For lanes of task groups across the sections: a card may change its group, its section, or both. */
export function groupDropVerdict(view: DropView, facts: CardFacts, key: string, current: SectionKeys): DropVerdict {
  const cell = readCellKey(key)
  const laneKey = cell?.outerKey ?? key
  const groupId = groupIdOfKey(laneKey, view.groupIds)
  if (groupId === undefined) return null
  const cells = current.flatMap((each) => readCellKey(each) ?? [])
  const isInLane = current.includes(laneKey) || cells.some(({ outerKey }) => outerKey === laneKey)
  const buckets = cells.map(({ bucketKey }) => bucketKey)
  const file = { kind: 'group', groupId } as const
  if (!cell) {
    if (isInLane) return null
    if (facts.isArchived) return refuse('restoreFirst')
    return accept(file, buckets[0] === undefined ? laneKey : `${laneKey}\n${buckets[0]}`)
  }
  if (current.includes(key)) return accept({ kind: 'reorder' }, null)
  if (!isInLane && facts.isArchived) return refuse('restoreFirst')
  if (!isInLane && buckets.includes(cell.bucketKey)) return accept(file, key)
  const verdict = sectionVerdict(view, facts, cell.bucketKey, buckets)
  if (verdict?.kind !== 'accepts') return verdict
  return { ...verdict, drop: { ...verdict.drop, placement: key, ...(!isInLane && { group: { groupId } }) } }
}

/** Whether a card can be dropped on a section, and what that does. `current`: the sections that hold it now. */
export function dropVerdict(view: DropView, facts: CardFacts, key: string, current: SectionKeys): DropVerdict {
  const cell = readCellKey(key)
  const groupId = groupIdOfKey(cell?.outerKey ?? key, view.groupIds)
  if (view.groupBy !== 'groups' && groupId !== undefined) return groupDropVerdict(view, facts, key, current)
  if (current.includes(key)) return accept({ kind: 'reorder' }, null)
  if (view.groupBy !== 'groups') return sectionVerdict(view, facts, key, current)
  if (groupId === undefined) return null
  if (facts.isArchived) return refuse('restoreFirst')
  if (cell?.bucketKey !== 'archived') return accept({ kind: 'group', groupId }, key)
  const { drop } = accept({ kind: 'stage', target: 'archived' }, key)
  return { kind: 'accepts', drop: { ...drop, ...(!current.includes(cell.outerKey) && { group: { groupId } }) } }
}

/** Beside which cards the dragged one can be put into a group: into theirs, or into a new one with them. */
export function pillVerdicts(
  { task }: DashboardTaskRow,
  sections: readonly DashboardSection<DashboardTaskRow>[],
  { groupBy }: DropView,
  groups: readonly TaskGroup[],
  dragged: ReadonlySet<string>,
): Map<string, Acceptance> {
  const verdicts = new Map<string, Acceptance>()
  if (task.status === 'archived') return verdicts
  const live = new Set(groups.filter(({ archived }) => !archived).map(({ id }) => id))
  const groupOf = (groupId: string | null | undefined) => (groupId && live.has(groupId) ? groupId : null)
  for (const { items, within } of sections) {
    for (const other of items) {
      if (dragged.has(other.id) || other.pendingLaunch || other.task.status === 'archived') continue
      const groupId = groupOf(other.task.groupId)
      if (groupId === null) verdicts.set(pillTarget(other.id), accept({ kind: 'group-with', taskId: other.id }, null))
      // Where groups are lanes, the lane takes the card.
      else if ((!within || groupBy === 'groups') && groupId !== groupOf(task.groupId)) {
        verdicts.set(pillTarget(other.id), accept({ kind: 'group', groupId }, null))
      }
    }
  }
  return verdicts
}

/** Whether a card is shown in a section by what is known of it, so that nobody has to hold it there any longer. */
export function cardBelongsToSection(key: string, facts: CardFacts, view: DropView): boolean {
  const { activeBucket, isArchived, item, recencyBucket, unread } = facts
  const { hold, groupId, starred, status } = item.task
  const cell = readCellKey(key)
  if (cell) {
    const isLaneAlone = view.groupBy !== 'inbox' && cell.bucketKey !== 'archived'
    return (
      cardBelongsToSection(cell.outerKey, facts, view) &&
      (isLaneAlone || cardBelongsToSection(cell.bucketKey, facts, view))
    )
  }
  const laneGroup = groupIdOfKey(key, view.groupIds)
  if (laneGroup !== undefined) {
    return isArchived || (groupId && view.groupIds.has(groupId) ? groupId : null) === laneGroup
  }
  const isActive = status === 'active'
  switch (key) {
    case 'unread':
      return unread
    case 'on-hold':
    case 'later':
      return hold?.kind === key && !unread
    case 'important':
      return isActive && starred === true && !unread
    case 'not-started':
      return isActive && activeBucket === key
    case 'done':
      return item.stage === 'done' && !unread
    case 'archived':
      return isArchived
    case 'needs-attention':
    case 'running':
      return isActive
    case 'recent':
    case 'earlier':
      return isActive && recencyBucket === key
    default:
      return true
  }
}
