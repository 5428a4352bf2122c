/*
 * Answers searches over all sessions and within one by parsing the typed query, asking the worker
 * for matches and joining these with the session data in the app database. Each question first
 * waits until the index has opened or failed to. Because the search may close while the worker is
 * busy, this is checked again after the query. Counts and snippets are separate queries, so a page
 * of results fetches snippets just for the sessions on it.
 */
import { parseInSessionQuery, parseTranscriptQuery } from '#common/transcript-search/query.ts'
import type {
  SearchRefusal,
  SessionMatchCount,
  TranscriptHit,
  TranscriptSearchRequest,
  TranscriptSearchStatus,
} from '#common/transcript-search/records.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SearchedSession } from '#backend/storage/tables/session-metadata.ts'
import type { MatchedDoc, MatchedSnippet } from './index/matches.ts'
import type { TranscriptSearch } from './transcript-search.ts'
import { refuseQueries } from './unavailable-search.ts'
import type { SearchWorker } from './worker/worker-client.ts'

export interface SearchQuestionsOptions {
  worker: Pick<SearchWorker, 'query'>
  database: Pick<AppDatabase, 'getSearchSessionMeta'>
  /** Resolves once the index is open, or cannot be. */
  whenReady: () => Promise<void>
  status: () => TranscriptSearchStatus
  isClosed: () => boolean
  isTombstoned: (sessionId: string) => boolean
  logger: ScopedLogger
}

type SearchQuestions = Pick<TranscriptSearch, 'matchSessions' | 'sessionHits' | 'sessionMatches' | 'search'>

interface FoundSession {
  session: SearchedSession
  hitCount: number
}

/**
 * Limits the snippets only; the hit count of a session is not cut to it.
 */
const hitsPerSession = 3
const maxAnchors = 500
const sessionsPerPage = 20

/** Turns what a user types into full-text queries, and what these find into sessions and places. */
export function createSearchQuestions(options: SearchQuestionsOptions): SearchQuestions {
  const { worker, database, whenReady, status, isClosed, isTombstoned, logger } = options

  function findRefusal(): SearchRefusal | null {
    const { available, activated } = status()
    if (!available) return 'unavailable'
    return activated ? null : 'inactive'
  }

  // Ids without a stored session are missing from the map, which is how callers drop sessions that
  // the index still knows but the database doesn't.
  const readSessions = (ids: Iterable<string>) => {
    const distinct = [...new Set(ids)]
    const sessions = distinct.length > 0 ? database.getSearchSessionMeta(distinct) : []
    return new Map(sessions.map((session) => [session.id, session]))
  }

  /** The matches for each query, with the most recently active sessions first; null when the search is closed. */
  async function findSessions(queries: string[], sessionIds: string[] | null) {
    const parsed = queries.map(parseTranscriptQuery)
    const searchable = parsed.filter(({ terms }) => terms.length > 0).map(({ terms }) => ({ fts: toFts(terms) }))
    // An empty list of sessions asks for none, while null asks for all.
    const isAsked = searchable.length > 0 && sessionIds?.length !== 0
    const results = isAsked ? await worker.query('session-matches', { queries: searchable, sessionIds }) : []
    if (isClosed()) return null
    const sessions = readSessions(results.flatMap((matches) => matches.map(([sessionId]) => sessionId)))
    // Only queries with terms were sent, so there can be fewer results than queries, and they are
    // taken in order. For `ok` and `build ok` the worker gets one query, and its first result
    // belongs to the second answer.
    const remaining = results.values()
    return parsed.map(({ terms, ignored }) => {
      const matches = terms.length > 0 ? (remaining.next().value ?? []) : []
      const found = matches.flatMap(([sessionId, hitCount]): FoundSession[] => {
        const session = sessions.get(sessionId)
        return session ? [{ session, hitCount }] : []
      })
      return {
        status: terms.length > 0 ? ('ok' as const) : ('too-short' as const),
        found: found.sort((a, b) => compareByActivity(a.session, b.session)),
        ignored,
      }
    })
  }

  async function findHits(fts: string, sessionIds: string[]): Promise<Map<string, TranscriptHit[]>> {
    const rows = await worker.query('session-hits', { fts, sessionIds, perSession: hitsPerSession })
    return new Map(
      Map.groupBy(rows, ({ sessionId }) => sessionId)
        .entries()
        .map(([sessionId, hits]) => [sessionId, hits.map(toHit)]),
    )
  }

  return {
    async matchSessions({ queries, sessionIds = null }) {
      await whenReady()
      const refusal = findRefusal()
      const results = refusal ? null : await findSessions(queries, sessionIds)
      // Without a refusal, null means that the search was closed during the query.
      if (!results) return { answers: refuseQueries(queries, refusal ?? 'unavailable'), progress: status() }
      return {
        answers: results.map(({ found, ...answer }) => ({ ...answer, sessions: found.map(toMatchCount) })),
        progress: status(),
      }
    },

    async sessionHits({ query, sessionIds }) {
      await whenReady()
      const { terms } = parseTranscriptQuery(query)
      const distinct = [...new Set(sessionIds)]
      if (findRefusal() || terms.length === 0 || distinct.length === 0) return []
      const hits = await findHits(toFts(terms), distinct)
      if (isClosed()) return []
      const sessions = readSessions(hits.keys())
      // The answer follows the order asked for, and tombstones are looked up after the query to
      // catch a deletion made meanwhile.
      return distinct.flatMap((sessionId) => {
        const found = hits.get(sessionId)
        return found && sessions.has(sessionId) && !isTombstoned(sessionId) ? [{ sessionId, hits: found }] : []
      })
    },

    async sessionMatches(sessionId, query) {
      const nothing = { anchors: [], truncated: false }
      const term = parseInSessionQuery(query)
      const isGone = () => isClosed() || isTombstoned(sessionId)
      try {
        await whenReady()
        if (!term || isGone() || !readSessions([sessionId]).has(sessionId)) return nothing
        // One more than is given out is asked for: 501 rows mean that there are more, while
        // exactly 500 mean that the list is complete.
        const rows = await worker.query('anchors', { fts: toFts([term]), sessionId, limit: maxAnchors + 1 })
        if (isGone()) return nothing
        return { anchors: rows.slice(0, maxAnchors).map(toAnchor), truncated: rows.length > maxAnchors }
      } catch (err) {
        if (!isClosed()) logger.warn('transcript search in session failed', { sessionId, err })
        return nothing
      }
    },

    async search({ query, filters = {}, cursor }) {
      await whenReady()
      const refusal = findRefusal()
      // A refusal and a closed search both leave `result` undefined; a query without terms gives a
      // result whose status is `too-short`.
      const [result] = (refusal ? null : await findSessions([query], null)) ?? []
      const empty = { sessions: [], nextCursor: null }
      if (result?.status !== 'ok')
        return { status: result?.status ?? refusal ?? 'unavailable', ...empty, progress: status() }

      // The matches are found anew for each page, then filtered and cut. Since the filters come
      // before the cut, 45 sessions that pass give pages of 20, 20 and 5, and the last has no
      // cursor because nothing is left over.
      const listed = result.found.filter(
        ({ session }) => passes(session, filters) && (!cursor || isAfter(session, cursor)),
      )
      const page = listed.slice(0, sessionsPerPage)
      const hits = await findHits(
        toFts(parseTranscriptQuery(query).terms),
        page.map(({ session }) => session.id),
      )
      if (isClosed()) return { status: 'unavailable', ...empty, progress: status() }
      return {
        status: 'ok',
        sessions: page.map((found) => ({
          ...toMatchCount(found),
          adapterId: found.session.adapterId,
          hits: hits.get(found.session.id) ?? [],
        })),
        nextCursor: listed.length > page.length ? toCursor(page.at(-1)!.session) : null,
        progress: status(),
      }
    },
  }
}

/** Makes a full-text query of typed words. Each is quoted, so that nothing in it acts as an operator. */
const toFts = (terms: string[]) => terms.map((term) => `"${term.replaceAll('"', '""')}"`).join(' AND ')

const toMatchCount = ({ session, hitCount }: FoundSession): SessionMatchCount => ({
  sessionId: session.id,
  taskId: session.taskId,
  hitCount,
})

const toHit = (match: MatchedSnippet): TranscriptHit => ({
  role: match.role,
  snippet: match.snippet,
  at: match.at,
  anchor: toAnchor(match),
})

/**
 * A null row id marks a document from a transcript file, where the ordinal is an offset in the
 * file; in a chat log it is the sequence number.
 */
function toAnchor({ sourceId, rowId, logId, ordinal }: MatchedDoc): TranscriptHit['anchor'] {
  if (rowId === null) return { kind: 'file', fileId: sourceId, offset: ordinal }
  return { kind: 'acp', logId, rowId, seq: ordinal }
}

const passes = (session: SearchedSession, filters: NonNullable<TranscriptSearchRequest['filters']>) =>
  (['adapterId', 'repoId', 'taskId'] as const).every((member) => {
    // Only undefined leaves a member open; null is compared like other values.
    const wanted = filters[member]
    return wanted === undefined || wanted === session[member]
  })

// Pages continue after the place of their last session, which new activity elsewhere does not move.

type SessionPlace = Pick<SearchedSession, 'id' | 'lastActiveAt'>

/**
 * Newest first. A date that can't be parsed counts as 0 and so sorts behind current ones, and
 * equal dates are ordered by id. Without that tie-break, sessions active at the same time could be
 * skipped or repeated between pages.
 */
function compareByActivity(a: SessionPlace, b: SessionPlace): number {
  const difference = (Date.parse(b.lastActiveAt) || 0) - (Date.parse(a.lastActiveAt) || 0)
  if (difference !== 0) return difference
  return a.id < b.id ? -1 : a.id > b.id ? 1 : 0
}

const toCursor = ({ id, lastActiveAt }: SessionPlace) => `${lastActiveAt} ${id}`

/**
 * Splits at the first space, so an id may contain spaces but the date may not:
 * `2026-01-01T00:00:00Z session 7` is cut at position 20. The cursor's own session compares as 0
 * and is left out.
 */
function isAfter(session: SessionPlace, cursor: string): boolean {
  const space = cursor.indexOf(' ')
  return compareByActivity(session, { lastActiveAt: cursor.slice(0, space), id: cursor.slice(space + 1) }) > 0
}
