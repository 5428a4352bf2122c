/*
 * Keeps archived tasks in memory in the forms that searching and filtering need. `read` starts a
 * run or joins the one in progress, which fills the gaps in `known` batch by batch and builds
 * sorted parts from it. Events drop the entries of changed tasks, and a dropped entry is what
 * makes a run read that task again. Each `read` also restarts a timer that empties everything when
 * it runs out.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { ChunkIterator } from '#common/collections/iterators.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { toFilterRow, type TaskFilterRow } from '#common/task-query/match.ts'
import { paletteTaskItem, type PaletteTaskItem } from '#common/task-query/rank-tasks.ts'
import { effectiveStage } from '#common/tasks/completion/effective-stage.ts'
import { compareText } from '#common/text/compare-text.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { toTaskSummary } from '#backend/tasks/service/task-summary.ts'

/** How long the archive stays in memory. Somebody who looks into it often does so again soon. */
const keptMs = 60_000
/** How many tasks are read at once, so that others are served in between. */
const readAtOnce = 100
/**
 * The size of one part: 2300 tasks give parts of 1000, 1000 and 300.
 */
const searchedAtOnce = 1000

interface ArchivedTask {
  createdAt: string
  found: PaletteTaskItem
  row: TaskFilterRow
}

/** A part of the archive, the oldest tasks first. The lists stay the same objects while nothing changes. */
export interface ArchivePart {
  tasks: readonly PaletteTaskItem[]
  rows: readonly TaskFilterRow[]
}

export interface ArchiveIndex {
  read(): Promise<readonly ArchivePart[]>
  dispose(): void
}

/** The texts in which archived tasks are searched. They are in memory only while somebody searches. */
export function createArchiveIndex({ db, events }: { db: AppDatabase; events: BackendEventEmitter }): ArchiveIndex {
  const known = new Map<string, ArchivedTask>()
  let parts: readonly ArchivePart[] | undefined
  let reading: Promise<readonly ArchivePart[]> | undefined
  let forgetting: NodeJS.Timeout | undefined

  const forget = (tasks: readonly { id: string }[]) => tasks.forEach(({ id }) => known.delete(id))
  // Entries are built with repository names, so a change of repositories empties the whole map,
  // while task events drop single entries.
  const stop = listen(events, {
    'task-rows-changed': forget,
    'tasks-changed': forget,
    'catalog-changed': ({ repos }) => repos && known.clear(),
  })

  function readTasks(ids: string[], repoNames: ReadonlyMap<string, string>): void {
    const sessions = Map.groupBy(db.listSessionAgents(ids), ({ taskId }) => taskId)
    const stages = new Map(db.getTaskStages(ids).map((record) => [record.taskId, effectiveStage(record)]))
    for (const task of db.getTaskSummaries(ids).map(toTaskSummary)) {
      const { id, createdAt } = task
      const own = (sessions.get(id) ?? []).map((session) => ({ ...session, state: 'terminated' as const }))
      known.set(id, {
        createdAt,
        found: paletteTaskItem(task, { sessionIds: own.map((session) => session.id), activeAt: 0 }, repoNames),
        row: toFilterRow(task, { sessions: own, stage: stages.get(id) ?? 'exploration' }),
      })
    }
  }

  async function readAll(): Promise<readonly ArchivePart[]> {
    let ids = db.getArchivedTaskIds()
    const listMissing = () => ids.filter((id) => !known.has(id))
    let missing = listMissing()
    if (parts && missing.length === 0 && known.size === ids.length) return parts
    while (missing.length > 0) {
      const repoNames = repoDisplayNames(db.getRepos())
      for (const some of new ChunkIterator(missing, readAtOnce)) {
        readTasks(some, repoNames)
        // Other work runs here, so events may drop entries and the database may be closed before
        // the loop goes on.
        await nextTurn()
        if (db.isClosed()) return []
      }
      // Some may have changed meanwhile.
      ids = db.getArchivedTaskIds()
      // Entries dropped during this round are missing again and get another one. The fresh ids
      // leave out tasks deleted meanwhile, for which the loop would otherwise never end.
      missing = listMissing()
    }
    const archived = new Set(ids)
    for (const id of known.keys()) if (!archived.has(id)) known.delete(id)
    // Ids decide between equal creation times, so the order doesn't depend on when entries were
    // read.
    const tasks = [...known.values()].sort(
      (one, other) => compareText(one.createdAt, other.createdAt) || compareText(one.row.id, other.row.id),
    )
    parts = [...new ChunkIterator(tasks, searchedAtOnce)].map((some) => ({
      tasks: some.map(({ found }) => found),
      rows: some.map(({ row }) => row),
    }))
    return parts
  }

  function clear() {
    clearTimeout(forgetting)
    known.clear()
    parts = undefined
  }

  return {
    read() {
      clearTimeout(forgetting)
      // Unreferenced, the timer doesn't keep the process alive.
      forgetting = setTimeout(clear, keptMs).unref()
      // Overlapping calls share one run. It is cleared after a failure too, so the next call
      // starts afresh.
      return (reading ??= readAll().finally(() => (reading = undefined)))
    },
    dispose() {
      stop()
      clear()
    },
  }
}
