/*
 * Answers a query over live and stopped sessions with one page of rows. Candidates are gathered by
 * status and task, narrowed by name words, facets and family, and only then, if search text is
 * given, matched against the transcripts. The result is sorted and cut into a page, and the hit
 * snippets are fetched for that page alone. Live records come from the agent manager, the rest
 * from stored metadata, and the isLive flag picks the right fields and row builder for each.
 */
import { z } from 'zod'
import { attentionKindOf } from '#common/attention/session-buckets.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { buildTaskQueryContext } from '#common/task-query/context.ts'
import { sessionActivity } from '#common/task-query/match.ts'
import { searchTerms, termsMatch } from '#common/task-query/search-terms.ts'
import type { TranscriptHit } from '#common/transcript-search/records.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { readQueryNames, taskFacetMatcher } from '#backend/tasks/search/facet-matcher.ts'
import { liveSessionRow, stoppedSessionRow } from '../ports/sessions/session-rows.ts'
import { listAnswer } from '../server/answers.ts'
import { cutPage, detailArgument, pagingArguments } from '../server/paging.ts'
import { parseQueryArgument } from '../server/query-argument.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool } from '../server/tool.ts'
import { resolveTaskId } from '../tasks/task-target.ts'
import { indexingHint } from '../text/indexing-hint.ts'
import { ToolError } from '../tool-error.ts'
import { mintSearchHitCursor } from '../transcript-reader/cursors.ts'
import type { SessionToolPorts } from './session-ports.ts'

/**
 * isLive discriminates the union: checking it tells TypeScript which of the two session shapes is
 * at hand.
 */
type Candidate = { session: SessionRecord; isLive: true } | { session: SessionMetadata; isLive: false }

/**
 * The cursor ties the hit's anchor to its session, so session_read can open the conversation at
 * that place.
 */
const toHit = (sessionId: string, { role, snippet, anchor }: TranscriptHit) => ({
  role: role === 'assistant' ? 'agent' : role,
  text: snippet.replaceAll('\u0001', '').replaceAll('\u0002', ''),
  cursor: mintSearchHitCursor({ sessionId, anchor }),
})

export function createSessionListTool({ db, agent, rowContextFor, search }: SessionToolPorts) {
  /**
   * The sessions with this status. One that is not on the person's board counts as archived, and so do the sessions of
   * an archived task.
   */
  function listCandidates(status: 'active' | 'archived' | 'all', taskId: string | undefined): Candidate[] {
    // A record flagged as archived is dropped here, and so is missing from the listed set below.
    // It can then return from the database as a stopped candidate.
    const records = (taskId ? agent.listTaskSessions(taskId) : agent.listSessions()).filter(({ archived }) => !archived)
    const live = records.map((session): Candidate => ({ session, isLive: true }))
    if (status === 'active') return live
    // Keeps a session from appearing twice. With live records A and B and stored metadata for A, B
    // and C, stopped holds just C; "all" gives A, B, C and "archived" gives C.
    const listed = new Set(records.map(({ id }) => id))
    const stopped = (taskId ? db.getSessionsForTask(taskId) : db.getAllSessionMetadata())
      .filter(({ id }) => !listed.has(id))
      .map((session): Candidate => ({ session, isLive: false }))
    return status === 'all' ? [...live, ...stopped] : stopped
  }

  async function searchTranscripts(text: string, sessionIds: string[]) {
    await search.opened()
    const { answers, progress } = await search.matchSessions({ queries: [text], sessionIds })
    // One query goes in, so the first answer is the one that belongs to it.
    const { status, sessions } = answers[0]!
    if (status === 'too-short') throw badArgument('search is too short. Pass a word of at least three characters.')
    if (status !== 'ok') throw new ToolError('Conversations cannot be searched now. Read a session with session_read.')
    const readingHint =
      sessions.length > 0 ? "To read around a hit, pass its cursor and the row's id to session_read." : undefined
    // A hint about indexing progress wins over the one about reading around a hit, because there
    // is room for a single hint and incomplete results matter more.
    return {
      hitCounts: new Map(sessions.map(({ sessionId, hitCount }) => [sessionId, hitCount])),
      hint: indexingHint(progress) ?? readingHint,
    }
  }

  return defineTool({
    name: 'session_list',
    description: 'Finds agent sessions, the most recently active first, also by what was said in them.',
    readOnly: true,
    inputSchema: {
      query: z
        .string()
        .optional()
        .describe(
          'Words of the name, and filters: is:needs-you activity:waiting|errored|running|unread|idle|stopped agent:ID task:NAME repo:NAME branch:NAME group:NAME no:task. A minus negates; OR and parentheses work.',
        ),
      search: z.string().optional().describe('Words or a "phrase" to find in the finished turns of the conversations.'),
      taskId: z.string().optional().describe('Only sessions of this task (task:…).'),
      family: z.boolean().optional().describe('true: only sessions of your family. false: only others.'),
      status: z.enum(['active', 'archived', 'all']).optional().describe('Default: active, and all with search.'),
      detail: detailArgument,
      ...pagingArguments(),
    },
    async handler({ query = '', search: given = '', detail, ...args }, { callerSessionId }) {
      const text = given.trim()
      const taskId = args.taskId === undefined ? undefined : resolveTaskId(db, callerSessionId, args.taskId)
      const context = rowContextFor(callerSessionId)
      const names = { adapterIds: [...context.adapters.keys()], ...readQueryNames(db) }
      const filter = parseQueryArgument('session_list', query, buildTaskQueryContext('sessions', names))
      const facets = taskFacetMatcher(db, filter)
      const terms = searchTerms(filter.q)

      // Decides on name, facets and family, but not on transcript text. Stopped sessions have no
      // current activity, so they get the fixed activity "stopped" and don't count as needing the
      // user; neither does the calling session itself.
      function isWanted({ session, isLive }: Candidate): boolean {
        // Three cases: undefined skips the test, true keeps family members, false keeps the
        // others.
        if (args.family !== undefined && context.family.sessionIds.has(session.id) !== args.family) return false
        const name = isLive ? session.label : (session.customLabel ?? session.label)
        const activity = isLive ? sessionActivity(session) : ['stopped' as const]
        const needsYou = isLive && session.id !== callerSessionId && attentionKindOf(session) !== undefined
        const row = { adapterId: session.adapterId, activity, needsYou }
        return termsMatch(terms, [foldLetters(name)]) && facets.matches(row, session.taskId ?? null)
      }

      // With search text the default widens to "all", since what was said may be in an archived
      // conversation. An explicit status still wins.
      const wanted = listCandidates(args.status ?? (text ? 'all' : 'active'), taskId).filter(isWanted)
      const idsOf = (some: Candidate[]) => some.map(({ session }) => session.id)
      const found = text ? await searchTranscripts(text, idsOf(wanted)) : undefined
      // Without a search, found is undefined and the fallback keeps the row. With one, has()
      // returns true or false, and ?? leaves that false alone, so sessions without hits drop out.
      const matching = wanted.filter(({ session }) => found?.hitCounts.has(session.id) ?? true)
      // Newest first, with the id breaking ties. A fixed order among equal times matters because
      // paging cuts this list anew on each call.
      matching.sort(
        ({ session: a }, { session: b }) => b.lastActiveAt.localeCompare(a.lastActiveAt) || a.id.localeCompare(b.id),
      )
      const { header, rows } = cutPage('session_list', matching, args)
      const hits = found ? await search.sessionHits({ query: text, sessionIds: idsOf(rows) }) : []

      return listAnswer(
        { ...header, hint: found?.hint },
        rows.map(({ session, isLive }) => ({
          ...(isLive ? liveSessionRow(session, context, detail) : stoppedSessionRow(session, context, detail)),
          hitCount: found?.hitCounts.get(session.id),
          hits: hits.find(({ sessionId }) => sessionId === session.id)?.hits.map((hit) => toHit(session.id, hit)),
        })),
      )
    },
  })
}
