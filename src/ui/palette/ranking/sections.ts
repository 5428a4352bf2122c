/*
 * Builds the sections that the palette shows, as plain data. Before anything is typed,
 * `paletteDefaultSections` lists what waits for the person and the machines, and falls back to
 * recent tasks when nothing waits. Once there is a query, `paletteQuerySections` ranks tasks and
 * to-dos. A section exists only if it has rows, and `more` tells how many matches its limit has
 * cut off or the caller has counted besides.
 */
import type { NeedsYouReport, NeedsYouRow } from '#common/attention/needs-you.ts'
import { compareText } from '#common/text/compare-text.ts'
import { rankPaletteTasks, taskUseKey, type PaletteTaskItem, type UseCounts } from '#common/task-query/rank-tasks.ts'
import { rankPaletteTodos, type TodoEntry } from './rank-todos.ts'

export interface MachineRow {
  kind: 'machine'
  /** Null for this machine. */
  id: string | null
  title: string
  current: boolean
}

export interface PlainTaskRow {
  taskId: string
  title: string
  detail: string
  /**
   * The whole task is kept next to the texts, so whoever handles the row needn't look it up again.
   */
  item: PaletteTaskItem
}

/** Before anything is typed. */
export type FirstRow =
  | (PlainTaskRow & { kind: 'recent' })
  | { kind: 'waiting'; row: NeedsYouRow; item?: PaletteTaskItem }
  | MachineRow

export type FoundRow =
  | (PlainTaskRow & { kind: 'task'; indices: readonly number[]; sessionId?: string })
  | { kind: 'todo'; entry: TodoEntry; indices: readonly number[] }

export interface PaletteSection<Row extends FirstRow | FoundRow> {
  id: 'needs-you' | 'unread' | 'machines' | 'recent' | 'tasks' | 'todos'
  rows: Row[]
  /** Matches that aren't shown. */
  more: number
}

const shownRecent = 5
const shownTasks = 6
const shownTodos = 4

const plainRow = (item: PaletteTaskItem): PlainTaskRow => ({
  taskId: item.task.id,
  title: item.task.name,
  detail: item.repoText ?? '',
  item,
})

export function recentTasksSection(
  items: readonly PaletteTaskItem[],
  currentTaskId: string | undefined,
  uses: UseCounts,
): PaletteSection<FirstRow> | undefined {
  const usesOf = ({ task }: PaletteTaskItem) => uses.get(taskUseKey(task.id)) ?? 0
  // More uses go first, then the latest activity, then the id, which keeps the order fixed when
  // the other two are equal.
  const recent = items
    .filter(({ task }) => task.status !== 'archived' && task.id !== currentTaskId)
    .toSorted(
      (a, b) =>
        usesOf(b) - usesOf(a) || compareText(b.lastActivityAt, a.lastActivityAt) || compareText(a.task.id, b.task.id),
    )
  if (recent.length === 0) return undefined
  const rows = recent.slice(0, shownRecent).map((item) => ({ ...plainRow(item), kind: 'recent' as const }))
  return { id: 'recent', rows, more: recent.length - rows.length }
}

/** Before anything is typed. */
export function paletteDefaultSections(
  items: readonly PaletteTaskItem[],
  report: NeedsYouReport | undefined,
  machines: readonly MachineRow[],
  currentTaskId: string | undefined,
  uses: UseCounts,
): PaletteSection<FirstRow>[] {
  const waitingSection = (id: 'needs-you' | 'unread', count: number): PaletteSection<FirstRow>[] => {
    // Any reason other than `unread` belongs to `needs-you`, so no row of the report is lost or
    // shown twice.
    const rows = (report?.rows ?? [])
      .filter(({ reason }) => (reason === 'unread') === (id === 'unread'))
      .map((row) => {
        // A row can name a task that isn't among the items. It is shown all the same, without
        // `item`.
        const item = items.find(({ task }) => task.id === row.taskId)
        return { kind: 'waiting' as const, row, ...(item && { item }) }
      })
    // The report may count more than it has rows for: with a count of 2 and one row, `more` is 1.
    // It never goes below 0, even if the count is smaller than the number of rows.
    return rows.length > 0 ? [{ id, rows, more: Math.max(count - rows.length, 0) }] : []
  }
  const waiting = report
    ? [...waitingSection('needs-you', report.attention), ...waitingSection('unread', report.count - report.attention)]
    : []
  const machineSection: PaletteSection<FirstRow>[] =
    machines.length > 0 ? [{ id: 'machines', rows: [...machines], more: 0 }] : []
  // The machines come after what waits but before recent tasks.
  if (waiting.length > 0) return [...waiting, ...machineSection]
  const recent = recentTasksSection(items, currentTaskId, uses)
  return [...machineSection, ...(recent ? [recent] : [])]
}

interface QueryContext {
  /**
   * Ranked apart from the archived tasks and put before them, so a live task with a weak match
   * still precedes an archived one with a strong match.
   */
  live: readonly PaletteTaskItem[]
  /** Only the best matches. */
  archived: readonly PaletteTaskItem[]
  /** How many the archive has besides. */
  moreArchived: number
  uses: UseCounts
  /** The `linkUrlKey` of an issue or pull request whose address was pasted. */
  linkedKey?: string | undefined
  /**
   * The session of a pasted link. Only rows of tasks that own it pass it on.
   */
  linkedSessionId?: string | undefined
  todos: readonly TodoEntry[]
}

export function paletteQuerySections(
  query: string,
  { live, archived, moreArchived, uses, linkedKey, linkedSessionId, todos }: QueryContext,
): PaletteSection<FoundRow>[] {
  if (query.trim() === '') return []
  const all = [...live, ...archived]
  // Tasks that belong to the pasted address lead the list. They needn't match the text, so they
  // have no letters to highlight, and the filter below keeps them from appearing a second time.
  const linked = linkedKey ? all.filter(({ linkKeys }) => linkKeys.includes(linkedKey)) : []
  const matches = [
    ...linked.map((item) => ({ item, indices: [] as readonly number[] })),
    ...[...rankPaletteTasks(query, live, uses), ...rankPaletteTasks(query, archived, uses)].filter(
      ({ item }) => !linked.includes(item),
    ),
  ]
  const sections: PaletteSection<FoundRow>[] = []
  if (matches.length > 0) {
    const rows = matches.slice(0, shownTasks).map(({ item, indices }) => ({
      ...plainRow(item),
      kind: 'task' as const,
      indices,
      ...(linkedSessionId !== undefined && item.sessionIds.includes(linkedSessionId) && { sessionId: linkedSessionId }),
    }))
    // Adds what was cut off here to what the archive has besides: with 9 matches, 6 shown and 4
    // more archived, `more` is 3 + 4 = 7. Without a match there is no section, whatever
    // `moreArchived` says.
    sections.push({ id: 'tasks', rows, more: matches.length - rows.length + moreArchived })
  }
  // With a linked address to-dos aren't searched at all, and the linked tasks stand for it.
  const found = linkedKey ? [] : rankPaletteTodos(query, todos)
  if (found.length > 0) {
    const rows = found
      .slice(0, shownTodos)
      .map(({ item, indices }) => ({ kind: 'todo' as const, entry: item, indices }))
    sections.push({ id: 'todos', rows, more: found.length - rows.length })
  }
  return sections
}
