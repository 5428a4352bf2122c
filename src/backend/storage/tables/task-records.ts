/*
 * Turns rows of `tasks` into complete task records. `createTaskRecords` sets up the table and a
 * reader for each kind of thing that belongs to tasks; a load runs those readers for the whole
 * selection first and then builds each record from the maps they return, by task id. On the way
 * the hold columns are folded into one `hold` value, and a relationship row becomes a relation as
 * seen from either of its ends. The one thing remembered between calls is which complaints about
 * wake conditions were already passed on.
 */
import type { TaskRelation } from '#common/tasks/task-summary.ts'
import type { TableContext } from '../table-context.ts'
import type { LinkTable } from './links.ts'
import { createPerTaskReader, type PerTask, type TaskSelection } from './per-task.ts'
import { createPlannedPlaceReader, type PlannedPlace } from './planned-places.ts'
import { createRecordTable, flag, nullable, oneOf, orElse, text, type RecordTable } from './record-table.ts'
import { createContextItemReader, type TaskContextItem } from './task-files.ts'
import { createFsBindingReader } from './task-fs-resources.ts'
import { readHoldWake, taskStatuses, type StoredWake, type TaskStatus } from './task-holds.ts'
import type { TaskHold } from '#common/tasks/wake.ts'
import { createTaskLinkReader, type TaskLinkBinding } from './task-links.ts'
import type { TaskNotice } from '#common/tasks/task-summary.ts'
import { createTaskNoticeReader } from './task-notices.ts'
import type { TaskWorktreeEntry } from '#common/tasks/task-summary.ts'
import { createWorktreeEntryReader } from './task-worktrees.ts'

/** A row of `tasks`. */
export interface StoredTask {
  id: string
  name: string
  prompt: string
  createdAt: string
  updatedAt: string
  status: TaskStatus
  /**
   * The hold columns count only while `status` is 'on-hold'; `toHold` doesn't look at them
   * otherwise.
   */
  holdSource: string | null
  holdSetAt: string | null
  holdKind: string | null
  /**
   * Unparsed text, which `readWake` interprets anew at each read.
   */
  holdWake: string | null
  holdSessionId: string | null
  projectId: string | null
  /** The key of its place in the person's own order. */
  manualOrder?: string
  groupId: string | null
  folderPath: string | null
  archiveSuggestionDismissedAt: string | null
  archivedAt: string | null
  hasLaunchSession: boolean
  starred: boolean
  hasHadSession: boolean
  contextContent: string | null
}

/** A task with everything that belongs to it. */
export interface TaskRecord extends Omit<
  StoredTask,
  'holdSource' | 'holdSetAt' | 'holdKind' | 'holdWake' | 'holdSessionId' | 'contextContent'
> {
  /** Null unless the task is on hold. */
  hold: TaskHold | null
  /**
   * These lists are always there, empty when the task has none, so readers needn't check for a
   * missing key.
   */
  worktreeEntries: TaskWorktreeEntry[]
  fsResourceIds: string[]
  links: TaskLinkBinding[]
  /** Relations, notices and planned places are left out when there are none. */
  relations?: TaskRelation[]
  notices?: TaskNotice[]
  plannedPlaces?: PlannedPlace[]
}

/**
 * Costs one more read than a plain `TaskRecord`, for the context items.
 */
export interface TaskRecordWithContext extends TaskRecord {
  /** A text that every agent of the task gets. */
  contextContent: string | null
  /** The task's notes and files, without deleted ones. */
  contextItems: TaskContextItem[]
}

/**
 * The names of a relation by stored kind, first for the task in `from_id`, then for the one in
 * `to_id`. With a 'subtask' row from P to C, P shows 'parent-of' C and C shows 'subtask-of' P. A
 * kind without an entry here, null included, gives no relation.
 */
const relationsOfKind = new Map<
  string | null,
  [fromFirstEnd: TaskRelation['relation'], fromOther: TaskRelation['relation']]
>([
  ['subtask', ['parent-of', 'subtask-of']],
  ['follow-up', ['followed-up-by', 'follow-up-of']],
  ['related', ['related-to', 'related-to']],
])

export interface TaskRecords {
  /** The table of the tasks' own rows. */
  rows: RecordTable<StoredTask>
  /** Makes a complete record of each row, in the same order. What belongs to the tasks is read for all at once. */
  load(rows: StoredTask[]): TaskRecord[]
  loadWithContext(rows: StoredTask[]): TaskRecordWithContext[]
  /**
   * Reads the belongings of all tasks instead of asking by id, so it suits rows that cover the
   * whole table; for a few rows `load` asks just for theirs.
   */
  loadAll(rows: StoredTask[]): TaskRecord[]
  /**
   * Null for a row with another status, even if its hold columns are filled.
   */
  toHold(row: StoredTask): TaskHold | null
  /** The condition that ends the hold by itself. */
  readWake(row: StoredTask): StoredWake | null
}

export function createTaskRecords(context: TableContext, links: LinkTable): TaskRecords {
  const { warn, watchTaskRows } = context
  // A status that isn't one of `taskStatuses` falls back to 'active', so such a row still gives a
  // usable task.
  const rows = createRecordTable<StoredTask>(
    context,
    'tasks',
    {
      id: text,
      name: text,
      prompt: text,
      createdAt: text,
      updatedAt: text,
      status: orElse(oneOf(...taskStatuses), () => 'active'),
      holdSource: nullable(text),
      holdSetAt: nullable(text),
      holdKind: nullable(text),
      holdWake: nullable(text),
      holdSessionId: nullable(text),
      projectId: nullable(text),
      manualOrder: text,
      groupId: nullable(text),
      folderPath: nullable(text),
      archiveSuggestionDismissedAt: nullable(text),
      archivedAt: nullable(text),
      hasLaunchSession: flag,
      starred: flag,
      hasHadSession: flag,
      contextContent: nullable(text),
    },
    ['id'],
  )
  // Each reader is prepared once here and run again at each load. It takes a selection and gives a
  // map by task id.
  const readWorktreeEntries = createWorktreeEntryReader(context)
  const readLinks = createTaskLinkReader(context, links)
  const readFsBindings = createFsBindingReader(context)
  const readNotices = createTaskNoticeReader(context)
  const readPlannedPlaces = createPlannedPlaceReader(context)
  const readContextItems = createContextItemReader(context)
  const readRelations = createRelationReader(context)

  // The watched columns are those from which `toRelation` builds its result.
  watchTaskRows({
    table: 'task_relationships',
    watched: ['from_id', 'to_id', 'kind', 'reason', 'creator_id'],
    // A relation shows on both of its tasks, so a change of one row concerns both ends.
    taskIds: (row) => `SELECT ${row}.from_id UNION SELECT ${row}.to_id`,
  })

  // Holds are read again and again.
  const complaints = new Set<string>()
  // Parses at each call but passes on a given complaint once. The text itself is the key, so a
  // complaint that names another task still gets through.
  const readWake = (row: StoredTask) =>
    readHoldWake(row.holdWake, row.id, (complaint) => {
      // The check must come before the `add`, or the first complaint would be swallowed too.
      if (!complaints.has(complaint)) warn(complaint)
      complaints.add(complaint)
    })

  // Fills gaps so that a row with nothing but the status 'on-hold' still gives a full hold: source
  // 'user', the time of the last update and the kind 'on-hold'.
  function toHold(row: StoredTask): TaskHold | null {
    if (row.status !== 'on-hold') return null
    // Just the condition goes into the hold; whatever else is stored with it is reached through
    // `readWake`. Without a readable condition the `wake` key is left out.
    const wake = readWake(row)?.wake
    return {
      source: row.holdSource ?? 'user',
      setAt: row.holdSetAt ?? row.updatedAt,
      kind: row.holdKind === 'later' ? 'later' : 'on-hold',
      ...(wake && { wake }),
    }
  }

  /** Prepares to make records: each kind of thing that belongs to tasks is read once for all of them. */
  function createAssembly(tasks: TaskSelection): (row: StoredTask) => TaskRecord {
    // These maps are a snapshot. Use the returned function at once and don't keep it, as it won't
    // see later changes.
    const worktreeEntries = readWorktreeEntries(tasks)
    const links = readLinks(tasks)
    const fsBindings = readFsBindings(tasks)
    const relations = readRelations(tasks)
    const notices = readNotices(tasks)
    const plannedPlaces = readPlannedPlaces(tasks)
    // A row whose id wasn't in the selection would get empty lists here, not an error.
    return (row) => {
      const { id, manualOrder } = row
      // Built field by field, not by spreading the row, which would let the raw hold columns and
      // `contextContent` into the record. A new column must be added here by hand.
      return {
        id,
        name: row.name,
        prompt: row.prompt,
        createdAt: row.createdAt,
        updatedAt: row.updatedAt,
        status: row.status,
        hold: toHold(row),
        projectId: row.projectId,
        ...(manualOrder !== undefined && { manualOrder }),
        groupId: row.groupId,
        worktreeEntries: worktreeEntries.get(id) ?? [],
        fsResourceIds: (fsBindings.get(id) ?? []).map(({ resourceId }) => resourceId),
        folderPath: row.folderPath,
        archiveSuggestionDismissedAt: row.archiveSuggestionDismissedAt,
        archivedAt: row.archivedAt,
        hasLaunchSession: row.hasLaunchSession,
        starred: row.starred,
        hasHadSession: row.hasHadSession,
        links: links.get(id) ?? [],
        ...(relations.has(id) && { relations: relations.get(id) }),
        ...(notices.has(id) && { notices: notices.get(id) }),
        ...(plannedPlaces.has(id) && { plannedPlaces: plannedPlaces.get(id) }),
      }
    }
  }

  // Rows a, b, a ask for the ids a and b once, yet still give three records, because the records
  // are made from the rows.
  const idsOf = (tasks: StoredTask[]) => [...new Set(tasks.map(({ id }) => id))]
  // `createAssembly` runs once, as the argument of `map`; the function it returns runs for each
  // row. No rows means no reads.
  const load = (tasks: StoredTask[]) => (tasks.length === 0 ? [] : tasks.map(createAssembly(idsOf(tasks))))

  return {
    rows,
    load,
    loadWithContext(tasks) {
      const items = readContextItems(idsOf(tasks))
      // `load` keeps order and length, so `index` finds the row of each record.
      return load(tasks).map((record, index) => ({
        ...record,
        contextContent: tasks[index]!.contextContent,
        contextItems: items.get(record.id) ?? [],
      }))
    },
    loadAll: (tasks) => tasks.map(createAssembly('all')),
    toHold,
    readWake,
  }
}

/**
 * A relationship row as seen from one end. Each stored row gives two of these, with `taskId` and
 * `otherId` swapped.
 */
interface RelationRow {
  taskId: string
  isFirstEnd: number
  otherId: string
  kind: string | null
  reason: string | null
  creatorId: string | null
}

/**
 * The condition stands outside the union, so it selects by the task that looks at the link,
 * whichever column holds its id.
 */
function createRelationReader({ db }: TableContext): (tasks: TaskSelection) => PerTask<TaskRelation> {
  // Each link once from either end.
  const readRows = createPerTaskReader<RelationRow>(
    db,
    'taskId',
    (condition) => `
      SELECT taskId, isFirstEnd, otherId, kind, reason, creatorId FROM (
        SELECT from_id AS taskId, 1 AS isFirstEnd, to_id AS otherId, kind, reason, creator_id AS creatorId, added_at, id
        FROM task_relationships
        UNION ALL SELECT to_id, 0, from_id, kind, reason, creator_id, added_at, id FROM task_relationships
      ) ${condition} ORDER BY taskId, added_at, id`,
  )

  // Tasks that are left without a relation are dropped from the map, since `createAssembly` asks
  // with `has` and would otherwise set an empty list.
  return (tasks) =>
    new Map(
      [...readRows(tasks)]
        .map(([taskId, links]) => [taskId, links.flatMap((link) => toRelation(link) ?? [])] as const)
        .filter(([, relations]) => relations.length > 0),
    )
}

/** The relation to show on a task; none for a link that only records which task created the other. */
function toRelation({ isFirstEnd, otherId, kind, reason, creatorId }: RelationRow): TaskRelation | undefined {
  // For a 'follow-up' row from A to B, A has `isFirstEnd` 1 and gets 'followed-up-by'; B has 0 and
  // gets 'follow-up-of'.
  const relation = relationsOfKind.get(kind)?.[isFirstEnd ? 0 : 1]
  return relation && { relation, taskId: otherId, reason, creatorId }
}
