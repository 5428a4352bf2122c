/*
 * Divides task rows into the sections of a list or the cells of a board. `groupTaskRows` does it
 * by one property of the tasks, `groupTaskRowsByTaskGroup` by the person's own groups, and
 * `groupTaskCells` joins both by running the first within each group. Moves that the person has
 * just made come in as placements and override what the rows say. The functions keep nothing
 * between calls and sort copies, so the rows passed in stay as they are.
 */
import { taskBuckets, type TaskBucket } from '#common/attention/task-rows.ts'
import { taskStages, type TaskStage } from '#common/records/task-stage.ts'
import { sessionActivity } from '#common/task-query/match.ts'
import { activityValues } from '#common/task-query/vocabulary.ts'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { noPresence, type RunningPresence } from '../presence/running-presence.ts'
import type { TaskSortMode } from '#ui/tasks/rows/task-order.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { cellKey, noGroupKey, sectionsByKey, type DashboardSection } from './sections.ts'

export const taskGroupings = ['inbox', 'progress', 'activity', 'repository'] as const
export type TaskGroupBy = (typeof taskGroupings)[number]

/** A list can also have the person's own groups alone. */
export const taskListGroupings = [...taskGroupings, 'groups'] as const
export type TaskListGrouping = (typeof taskListGroupings)[number]

type Row = DashboardTaskRow
type Order = (one: Row, other: Row) => number
type Section = DashboardSection<Row>

/** Where a row stands while the person moves it, until the back end tells of it. */
export interface Placement {
  /**
   * The key of a section in the grouping on show. 'archived' also puts the row into its group's
   * archive.
   */
  bucket?: string
  /**
   * Null takes the task out of its group; left out, the group stays as it is.
   */
  groupId?: string | null
}

export interface TaskGroupingOptions {
  runningPresence?: RunningPresence
  heldUnread?: ReadonlySet<string>
  blockedTerminalTaskIds?: ReadonlySet<string>
  placements?: ReadonlyMap<string, Placement>
  keepEmptyStages?: boolean
  /** For a board of archived tasks: also the empty sections of tasks that are set aside, all of them behind the archive. */
  keepDispositionStages?: boolean
  /** Only these repositories have sections. */
  repoSelection?: ReadonlySet<string>
}

/**
 * Their empty sections follow `keepDispositionStages`, those of the other stages
 * `keepEmptyStages`.
 */
const dispositions: readonly TaskStage[] = ['on-hold', 'later']
const noPlacements: ReadonlyMap<string, Placement> = new Map()

export function groupTaskRows(
  rows: readonly Row[],
  groupBy: TaskGroupBy,
  sortMode: TaskSortMode,
  order: Order,
  options: TaskGroupingOptions = {},
): Section[] {
  const { placements = noPlacements } = options
  // Lets a pending move win over the row's own key: a row in 'later' that is placed in 'on-hold'
  // gets ['on-hold']. Grouping by repository doesn't use it, so placements have no effect there.
  const placed = (keyOf: (row: Row) => string) => (row: Row) => [placements.get(row.id)?.bucket ?? keyOf(row)]
  // Sorts the rows within each section and leaves the sections in their order. `orderOf` can give
  // a single section an order of its own.
  const sorted = (sections: Section[], orderOf: (key: string) => Order = () => order) =>
    sections.map((section) => ({ ...section, items: section.items.toSorted(orderOf(section.key)) }))
  switch (groupBy) {
    case 'inbox': {
      const { enteredAt } = options.runningPresence ?? noPresence
      // A row whose agent writes would jump to the top each time.
      const byEntry: Order = (one, other) =>
        (enteredAt.get(other.id) ?? 0) - (enteredAt.get(one.id) ?? 0) || order(one, other)
      // Only in these two modes do running rows stand by entry, the latest first: one that entered
      // at 9000 comes before one at 5000. A row without an entry counts as 0, and ties fall back
      // to `order`.
      const keepsEntry = sortMode === 'updated' || sortMode === 'smart'
      const sections = sectionsByKey(
        rows,
        placed((row) => shownBucket(row, options)),
        { order: taskBuckets },
      )
      return sorted(sections, (key) => (key === 'running' && keepsEntry ? byEntry : order))
    }
    case 'progress': {
      const { keepEmptyStages = false, keepDispositionStages = false } = options
      const keepEmpty = taskStages.filter((stage) =>
        dispositions.includes(stage) ? keepDispositionStages : keepEmptyStages,
      )
      // The archive normally comes last, but first on a board that keeps the stages of tasks set
      // aside.
      return sorted(
        sectionsByKey(
          rows,
          placed(({ stage }) => stage),
          { order: keepDispositionStages ? ['archived', ...taskStages] : [...taskStages, 'archived'], keepEmpty },
        ),
      )
    }
    case 'activity':
      return sorted(
        sectionsByKey(
          rows,
          placed((row) => activityOf(row, options.blockedTerminalTaskIds)),
          { order: activityValues },
        ),
      )
    case 'repository': {
      const { repoSelection } = options
      // A list shows each row once.
      const keysOf = ({ task }: Row) => {
        const ids = [...new Set(task.worktreeEntries.map(({ repoId }) => repoId))]
        // Filtering comes before the cut to one id: a task in repositories a and b, with only b
        // selected, stands under b. Cutting first would lose it.
        return (repoSelection ? ids.filter((id) => repoSelection.has(id)) : ids).slice(0, 1)
      }
      const sections = sorted(sectionsByKey(rows, (row) => (keysOf(row).length > 0 ? keysOf(row) : ['__no-repo__'])))
      // Sections rank by their first rows, so the rows must be sorted before this. No empty
      // sections are asked for here, hence each has a first row. Equal ones go by key: for 'a' and
      // 'b' the difference is 0 - 1, which puts 'a' first.
      return sections.toSorted(
        (one, other) =>
          order(one.items[0]!, other.items[0]!) || Number(one.key > other.key) - Number(one.key < other.key),
      )
    }
  }
}

/** Where a row is shown, which follows what happens a moment later. */
function shownBucket(row: Row, { runningPresence = noPresence, heldUnread }: TaskGroupingOptions): TaskBucket {
  const { id, bucket } = row
  // These two buckets win over both a held row and a lingering one. Being held is asked next, so
  // an open row stays among the unread even while it lingers.
  if (bucket === 'needs-attention' || bucket === 'archived') return bucket
  if (heldUnread?.has(id)) return 'unread'
  return runningPresence.lingering.has(id) ? 'running' : bucket
}

/** The most pressing thing that any of its sessions does. */
function activityOf({ id, sessions }: Row, blocked?: ReadonlySet<string>): string {
  // Collects what all sessions do, then takes the first match in the order of `activityValues`. A
  // blocked terminal counts as waiting, and a task with no activity at all as stopped.
  const found = new Set<string>([...(blocked?.has(id) ? ['waiting'] : []), ...sessions.flatMap(sessionActivity)])
  return activityValues.find((value) => found.has(value)) ?? 'stopped'
}

interface GroupsShown {
  taskGroups: readonly TaskGroup[]
  /** Groups that are shown also without tasks. Any other group is shown only while it has some. */
  taskGroupSelection?: ReadonlySet<string>
}

/**
 * Rows by group id or `noGroupKey`. A key exists only once it has a row, so `has` tells whether a
 * group has tasks.
 */
interface AssignedRows {
  live: Map<string, Row[]>
  archived: Map<string, Row[]>
}

/** Archived tasks keep their own group, whatever is being moved. */
function assignToGroups(rows: readonly Row[], groups: readonly TaskGroup[], placements = noPlacements): AssignedRows {
  const known = new Set(groups.map(({ id }) => id))
  const assigned: AssignedRows = { live: new Map(), archived: new Map() }
  // An id that isn't among the groups passed in counts as no group, so that its tasks don't vanish
  // from the list.
  const keyOf = (groupId: string | null | undefined) => (groupId && known.has(groupId) ? groupId : noGroupKey)
  for (const row of rows) {
    const placement = placements.get(row.id)
    const isArchived = row.task.status === 'archived'
    // Compares with undefined because null is a move as well: a task of g1 placed with null
    // becomes ungrouped, while a placement with only a bucket leaves it in g1.
    const moved = !isArchived && placement?.groupId !== undefined ? placement.groupId : row.task.groupId
    const side = isArchived || placement?.bucket === 'archived' ? assigned.archived : assigned.live
    side.getOrInsertComputed(keyOf(moved), () => []).push(row)
  }
  return assigned
}

function shownGroups({ live, archived }: AssignedRows, { taskGroups, taskGroupSelection }: GroupsShown) {
  const hasRows = (key: string) => live.has(key) || archived.has(key)
  // A selection decides alone, even for archived groups. Without one, all groups that aren't
  // archived are wanted.
  const isWanted = ({ id, archived: isArchived }: TaskGroup) => taskGroupSelection?.has(id) ?? !isArchived
  const groups = taskGroups
    .filter((group) => isWanted(group) || hasRows(group.id))
    .map(({ id, name }) => ({ key: id, label: name }))
  const showsOthers = taskGroupSelection?.has(noGroupKey) === true || hasRows(noGroupKey)
  return [...groups, ...(showsOthers ? [{ key: noGroupKey, label: undefined }] : [])]
}

/** One section for each group, and behind it the archived tasks that it has. */
export function groupTaskRowsByTaskGroup(
  rows: readonly Row[],
  order: Order,
  options: GroupsShown & Pick<TaskGroupingOptions, 'placements'>,
): Section[] {
  const assigned = assignToGroups(rows, options.taskGroups, options.placements)
  // The section for live tasks is there even when empty, since the group's name stands on it; the
  // archive follows only if it has rows. For g1 its key is that of the cell g1 and 'archived'.
  return shownGroups(assigned, options).flatMap(({ key, label }): Section[] => {
    const archived = assigned.archived.get(key)?.toSorted(order)
    return [
      { key, ...(label && { label }), items: assigned.live.get(key)?.toSorted(order) ?? [] },
      ...(archived
        ? [{ key: cellKey(key, 'archived'), items: archived, within: { outerKey: key, bucketKey: 'archived' } }]
        : []),
    ]
  })
}

/** Groups one below the other, each with the same columns: a heading, and its cells. */
export function groupTaskCells(
  rows: readonly Row[],
  groupBy: TaskGroupBy,
  sortMode: TaskSortMode,
  order: Order,
  options: TaskGroupingOptions & GroupsShown & { everyCell?: boolean },
): Section[] {
  const { everyCell = false, placements = noPlacements } = options
  const assigned = assignToGroups(rows, options.taskGroups, placements)
  // Within a group, only sections with rows are made. Which empty cells appear is settled by the
  // columns below.
  const ofCells = { ...options, keepEmptyStages: false, keepDispositionStages: false }
  const group = (some: readonly Row[]) => groupTaskRows(some, groupBy, sortMode, order, ofCells)
  const outers = shownGroups(assigned, options).map(({ key, label }) => {
    const members = [...(assigned.live.get(key) ?? []), ...(assigned.archived.get(key) ?? [])]
    return { key, label, members, cells: new Map(group(members).map((section) => [section.key, section.items])) }
  })
  // Taken from the rows of all groups together, so that every group has its cells in the same
  // order. With `everyCell`, the empty stages that the options keep become columns too.
  const columns = groupTaskRows(rows, groupBy, sortMode, order, everyCell ? options : ofCells).map(({ key }) => key)
  // The heading has no items of its own and carries the group's rows in `outer`. A column without
  // rows in this group gives an empty cell with `everyCell`, and otherwise none.
  return outers.flatMap(({ key: outerKey, label, members, cells }) => [
    { key: outerKey, ...(label && { label }), items: [], outer: { members } },
    ...columns
      .filter((bucketKey) => everyCell || cells.has(bucketKey))
      .map((bucketKey) => ({
        key: cellKey(outerKey, bucketKey),
        items: cells.get(bucketKey) ?? [],
        within: { outerKey, bucketKey },
      })),
  ])
}
