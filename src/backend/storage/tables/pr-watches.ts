/*
 * Stores which sessions watch which pull requests, and how far the activity of a pull request has
 * been read. A watch hangs on the row that binds a link to a task, so reads join that row to learn
 * the task and the link, then take the link's record from the link table. Activity is kept per
 * link instead, and so is shared by the watches of that link. Lists of events and baselines are
 * stored as JSON text and parsed on the way out.
 */
import type { TableContext } from '../table-context.ts'
import { readPrWatchBaseline, type PrWatchBaseline } from '#common/tasks/link-facts.ts'
import type { LinkRecord, LinkTable } from './links.ts'
import { parseJson } from '#common/json/read.ts'

/** A session's subscription to changes of a pull request of its task. */
export interface PrWatch {
  sessionId: string
  /**
   * `id` is the key of the `task_links` row. The methods below take the same value as `taskLinkId`
   * or `bindingId`, which must not be confused with `linkId`.
   */
  binding: { id: string; taskId: string; linkId: string; link: LinkRecord }
  /** The kinds of change that the session asked for. */
  events: string[]
  /** The state that the session was last told; null when it can't be read. */
  baseline: PrWatchBaseline | null
  createdAt: string
}

/** How far the comments and reviews of a pull request have been read. */
export interface PrLinkActivity {
  cursor: string | null
  /** The provider's update time that the last complete read covered. */
  readFor: string | null
}

export interface PrWatchStore {
  listPrWatches(): PrWatch[]
  listSessionPrWatches(sessionId: string): PrWatch[]
  listLinkPrWatches(linkId: string): PrWatch[]
  upsertPrWatch(
    watch: { sessionId: string; taskLinkId: string; events: string[]; baseline: PrWatchBaseline },
    at: string,
  ): void
  /** Stores the state that the session was told. `reportedAt` is null when nothing was reported. */
  setPrWatchBaseline(sessionId: string, bindingId: string, baseline: PrWatchBaseline, reportedAt: string | null): void
  deletePrWatch(sessionId: string, bindingId: string): void
  deleteSessionPrWatches(sessionId: string): void
  getPrLinkActivity(linkId: string): PrLinkActivity | null
  setPrLinkActivity(linkId: string, activity: PrLinkActivity): void
}

/**
 * A row as the join returns it, with `events` and `baseline` still JSON text.
 */
interface WatchRow {
  sessionId: string
  bindingId: string
  taskId: string
  linkId: string
  events: string
  baseline: string
  createdAt: string
}

export function createPrWatchStore({ db }: TableContext, links: LinkTable): PrWatchStore {
  // The condition is SQL text put before the ordering, so the three reads share columns and order.
  // In SQLite, CROSS JOIN keeps the tables in the written order, with watches in the outer loop.
  // Watches created at the same time are told apart by rowid.
  const select = (condition: string) =>
    db.prepare<WatchRow>(`
      SELECT watch.session_id AS sessionId, task_links.id AS bindingId, task_links.task_id AS taskId,
        task_links.link_id AS linkId, watch.events, watch.baseline,
        watch.created_at AS createdAt
      FROM pr_watches AS watch CROSS JOIN task_links ON task_links.id = watch.task_link_id
      ${condition} ORDER BY watch.created_at, watch.rowid`)
  const selectAll = select('')
  const selectOfSession = select('WHERE watch.session_id = ?')
  // One link can be bound to several tasks, so this finds watches across tasks.
  const selectOfLink = select('WHERE task_links.link_id = ?')
  // On a conflict `created_at` and `reported_at` stay as they were. A session that subscribes
  // again gets its new events and baseline but keeps its place in the lists.
  const upsert = db.prepare(`
    INSERT INTO pr_watches (session_id, task_link_id, events, baseline, created_at) VALUES (?, ?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET events = excluded.events, baseline = excluded.baseline`)
  // A null report time leaves the earlier one standing, so a baseline can advance without counting
  // as a report.
  const setBaseline = db.prepare(`
    UPDATE pr_watches SET baseline = ?, reported_at = coalesce(?, reported_at) WHERE session_id = ? AND task_link_id = ?`)
  const remove = db.prepare('DELETE FROM pr_watches WHERE session_id = ? AND task_link_id = ?')
  const removeOfSession = db.prepare('DELETE FROM pr_watches WHERE session_id = ?')
  const selectActivity = db.prepare<PrLinkActivity>(
    'SELECT cursor, read_for AS readFor FROM pr_link_activity WHERE link_id = ?',
  )
  // Both columns are replaced, even by null, so a caller that changes one must pass the other's
  // current value too.
  const saveActivity = db.prepare(`
    INSERT INTO pr_link_activity (link_id, cursor, read_for) VALUES (?, ?, ?)
    ON CONFLICT DO UPDATE SET cursor = excluded.cursor, read_for = excluded.read_for`)

  // The link must exist in the link table, as the lookup is not checked for undefined. The two
  // JSON columns differ in strictness: `JSON.parse` throws on malformed events, while a baseline
  // that yields nothing becomes null.
  const toWatch = ({ sessionId, bindingId, taskId, linkId, events, baseline, createdAt }: WatchRow): PrWatch => ({
    sessionId,
    binding: { id: bindingId, taskId, linkId, link: links.toRecord(links.get(linkId)!) },
    events: JSON.parse(events),
    baseline: readPrWatchBaseline(parseJson(baseline)) ?? null,
    createdAt,
  })

  return {
    listPrWatches: () => selectAll.all().map(toWatch),
    listSessionPrWatches: (sessionId) => selectOfSession.all(sessionId).map(toWatch),
    listLinkPrWatches: (linkId) => selectOfLink.all(linkId).map(toWatch),
    upsertPrWatch: ({ sessionId, taskLinkId, events, baseline }, at) =>
      void upsert.run(sessionId, taskLinkId, JSON.stringify(events), JSON.stringify(baseline), at),
    setPrWatchBaseline: (sessionId, bindingId, baseline, reportedAt) =>
      void setBaseline.run(JSON.stringify(baseline), reportedAt, sessionId, bindingId),
    deletePrWatch: (sessionId, bindingId) => void remove.run(sessionId, bindingId),
    deleteSessionPrWatches: (sessionId) => void removeOfSession.run(sessionId),
    getPrLinkActivity: (linkId) => selectActivity.get(linkId) ?? null,
    setPrLinkActivity: (linkId, { cursor, readFor }) => void saveActivity.run(linkId, cursor, readFor),
  }
}
