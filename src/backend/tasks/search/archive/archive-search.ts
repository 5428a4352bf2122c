/*
 * Answers two questions about the archive: which tasks a page of the filtered list shows, and
 * which tasks fit a typed query best. Both walk the same index chunk by chunk and give the event
 * loop a turn after each chunk. They collect ids or palette items on the way, and read summaries
 * and stages from the database at the end, for the returned tasks alone. For a page, the order is
 * fixed first, the search then thins it out, and the slice is cut last.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type {
  ArchivedTasks,
  ArchiveOrder,
  ArchivePage,
  ArchiveRankRequest,
  ArchiveRequest,
  RankedArchive,
} from '#common/task-query/archive-search.ts'
import { readIdQuery } from '#common/task-query/id-query.ts'
import { compileFilter, taskFacets } from '#common/task-query/match.ts'
import { rankPaletteTasks, type PaletteTaskItem } from '#common/task-query/rank-tasks.ts'
import { dashboardSearchMatcher } from '#common/task-query/search-matcher.ts'
import { mergeHits, noHits, searchRequestOf, type SearchHits } from '#common/task-query/search-request.ts'
import type { SessionMatches, SessionMatchesRequest } from '#common/transcript-search/records.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { toTaskSummary } from '#backend/tasks/service/task-summary.ts'
import { readQueryNames } from '../facet-matcher.ts'
import { matchTaskText } from '../text-match.ts'
import { createArchiveIndex } from './archive-index.ts'

const pageSize = 100
const mostRanked = 50

interface ArchiveSearchOptions {
  db: AppDatabase
  events: BackendEventEmitter
  search: { matchSessions: (request: SessionMatchesRequest) => Promise<SessionMatches> }
}

/** Searches the archive, so that pages load only the part that they show. */
export function createArchiveSearch({ db, events, search: { matchSessions } }: ArchiveSearchOptions) {
  // Shared by both methods below and kept until `dispose`.
  const index = createArchiveIndex({ db, events })

  function readTasks(ids: string[]): ArchivedTasks {
    // The map restores the order of `ids`, whatever order the rows come back in. An id without a
    // summary is dropped from `tasks`.
    const tasks = new Map(db.getTaskSummaries(ids).map((task) => [task.id, toTaskSummary(task)]))
    return { tasks: ids.flatMap((id) => tasks.get(id) ?? []), stages: db.getTaskStages(ids) }
  }

  function listIds(order: ArchiveOrder): string[] {
    // Names are sorted here and not by the database. The sort is stable, so tasks with equal names
    // stay in the order in which the 'created' list gave them.
    const tasks = db.listArchivedTaskNames(order === 'updated' ? 'updated' : 'created')
    if (order === 'name') tasks.sort((one, other) => one.name.localeCompare(other.name))
    return tasks.map(({ id }) => id)
  }

  /** The tasks whose notes, files, links and conversations contain the words. */
  async function findInTexts({ q, searchIn }: ArchiveRequest['search'], ids: readonly string[]): Promise<SearchHits> {
    const request = searchRequestOf(q, searchIn)
    if (!request) return noHits
    const { text, taskText, chats } = request
    // Both searches run at the same time. Each gets a single query, which is why its results are
    // read from `answers[0]` below.
    const [inTexts, inChats] = await Promise.all([
      taskText && matchTaskText({ queries: [{ query: text, sources: taskText.sources }] }, db, ids),
      chats ? matchSessions({ queries: [text] }) : undefined,
    ])
    const ofTexts = inTexts?.answers[0]?.map(({ taskId, sources }) => [taskId, sources] as const)
    // Sessions that belong to no task are left out. Two sessions of one task give the same key
    // twice, and the map below keeps one entry for it.
    const ofChats = inChats?.answers[0]?.sessions.flatMap(({ taskId }) =>
      taskId === null ? [] : [[taskId, ['chats']] as const],
    )
    return mergeHits(new Map(ofTexts) as SearchHits, new Map(ofChats))
  }

  async function find(search: ArchiveRequest['search'], ids: readonly string[]) {
    const { q = '', searchIn, filters = [], anyOf = [] } = search
    // The texts are searched before the index is walked, so that `hasWords` can decide about a
    // task without waiting.
    const hits = await findInTexts(search, ids)
    const wanted = readIdQuery(q)
    // A query that is the id of a session should lead to the task of that session, so the task is
    // looked up once, ahead of the loop.
    const sessionTaskId = wanted?.kind === 'session' ? db.getSessionMetadata(wanted.id)?.taskId : undefined
    const hasWords = dashboardSearchMatcher(q, {
      ...(searchIn && { searchIn }),
      asyncSearchHits: hits,
      sessionTaskId: sessionTaskId ?? undefined,
    })
    const passes = compileFilter({ filters, anyOf })
    const names = readQueryNames(db)
    const context = { ...names, liveTerminalTaskIds: new Set<string>(), blockedTerminalTaskIds: new Set<string>() }
    const found = new Set<string>()
    let withWords = 0
    for (const { tasks, rows } of await index.read()) {
      // `rows` and `tasks` of a chunk run in parallel: the row at a position describes the task at
      // the same position.
      for (const [at, row] of rows.entries()) {
        const { task, repoText = '', sessionIds } = tasks[at]!
        // Words are tested before filters, so that `withWords` also counts the tasks that the
        // filters then reject.
        if (!hasWords({ id: task.id, title: task.name, repoText, sessions: sessionIds.map((id) => ({ id })) })) continue
        withWords++
        if (passes(taskFacets(row, context))) found.add(task.id)
      }
      await nextTurn()
    }
    // How many tasks have the words but fail the filters: with 12 matches of which 5 pass, it is
    // 7. A blank query has no words to match, so nothing is reported as hidden.
    return { found, hits, hidden: q.trim() === '' ? 0 : withWords - found.size }
  }

  return {
    async findArchivedTasks({ search, order, after }: ArchiveRequest): Promise<ArchivePage> {
      const { q = '', filters = [], anyOf = [] } = search
      const all = listIds(order)
      const isSearch = q.trim() !== '' || filters.length + anyOf.length > 0
      const { found, hits, hidden } = isSearch ? await find(search, all) : { found: null, hits: noHits, hidden: 0 }
      // Filtering the ordered list, and not reading out `found`, keeps the order. It also drops a
      // task that entered the index after the list was taken.
      const ids = found ? all.filter((id) => found.has(id)) : all
      // A task that is gone since leads back to the first page, whose tasks the reader has already.
      const from = after === undefined ? 0 : ids.indexOf(after) + 1
      // With 250 ids and `after` at position 99, `from` is 100 and the slice holds positions 100
      // to 199. `isLast` compares 200 with 250 and is false.
      const shown = ids.slice(from, from + pageSize)
      return {
        ...readTasks(shown),
        total: ids.length,
        hidden,
        places: Object.fromEntries(shown.flatMap((id) => (hits.has(id) ? [[id, [...hits.get(id)!]]] : []))),
        isLast: from + pageSize >= ids.length,
      }
    },

    async rankArchivedTasks({ query, linkedKey, uses }: ArchiveRankRequest): Promise<RankedArchive> {
      const counts = new Map(Object.entries(uses))
      const isLinked = ({ linkKeys }: PaletteTaskItem) => linkedKey !== undefined && linkKeys.includes(linkedKey)
      const best: PaletteTaskItem[] = []
      for (const { tasks } of await index.read()) {
        // The items are compared by identity, so this relies on the ranking handing back the same
        // objects that it was given.
        const matches = new Set(rankPaletteTasks(query, tasks, counts).map(({ item }) => item))
        // In their old order, which decides among equals.
        best.push(...tasks.filter((task) => matches.has(task) || isLinked(task)))
        await nextTurn()
      }
      // Ranks from separate chunks can't be compared with each other, so the survivors of the
      // chunks are ranked once more together.
      const ranked = rankPaletteTasks(query, best, counts).map(({ item }) => item)
      // Linked tasks lead, even when the query doesn't match them. They are taken out of `ranked`
      // so that none appears twice.
      const found = [...best.filter(isLinked), ...ranked.filter((task) => !isLinked(task))]
      // With 64 found, 50 are shown and `more` is 14.
      const shown = found.slice(0, mostRanked)
      return {
        ...readTasks(shown.map(({ task }) => task.id)),
        sessionIds: Object.fromEntries(shown.map(({ task, sessionIds }) => [task.id, [...sessionIds]])),
        more: found.length - shown.length,
      }
    },

    dispose: () => index.dispose(),
  }
}
