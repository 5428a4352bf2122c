/*
 * Reads lists of sessions through the query cache and selects from them. The hooks for a single
 * session never start a read themselves; they see what another reader has put under the same key.
 * `useSessionRosterSelect` merges the list with a task's own sessions before it selects, and the
 * archived hooks reduce a query to its items and a few flags.
 */
import { useQueries, useQuery, type UseQueryResult } from '@tanstack/react-query'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import {
  agentSessionsQuery,
  archivedPanelChatsQuery,
  archivedSessionsQuery,
  taskSessionsQuery,
} from '#ui/foundation/cache/roster-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

type Sessions = readonly SessionRecord[]
/**
 * Kept at module level so that its identity is stable: React Query runs `select` again when it is
 * given a new function.
 */
const everySession = (sessions: Sessions) => sessions

/** The list of sessions. To read a single one, use `useAgentSessionById`, which doesn't load the list. */
export const useAgentSessions = <Selected = Sessions>(
  select: (sessions: Sessions) => Selected = everySession as never,
  { enabled = true }: { enabled?: boolean } = {},
): UseQueryResult<Selected> => useQuery({ ...agentSessionsQuery(useBackendClient()), select, enabled })

const listLoose = (sessions: Sessions) =>
  sessions.filter(({ archived, external, scope, taskId }) => !taskId && !archived && !external && scope !== 'panel')

/** Sessions that belong to no task. */
export const useLooseSessions = () => useAgentSessions(listLoose)

const findSession = (sessions: Sessions, sessionId: string) => sessions.find(({ id }) => id === sessionId)

/**
 * The data is undefined both while the list isn't cached and when no session has this id.
 */
export const useAgentSessionById = (sessionId: string) =>
  useAgentSessions((sessions) => findSession(sessions, sessionId), { enabled: false })

export const useTaskSessions = (taskId: string | undefined) => useQuery(taskSessionsQuery(useBackendClient(), taskId))

export const useTaskSessionById = (taskId: string | undefined, sessionId: string): SessionRecord | undefined =>
  useQuery({
    ...taskSessionsQuery(useBackendClient(), taskId),
    enabled: false,
    select: (sessions) => findSession(sessions, sessionId),
  }).data

export interface RosterState<Selected> {
  data: Selected | undefined
  isSuccess: boolean
  isPending: boolean
  isError: boolean
}

/**
 * Selects from the listed sessions and those of a task that the list leaves out. The component renders again only when
 * the selection changes.
 */
export function useSessionRosterSelect<Selected>(
  taskId: string | undefined,
  includeTask: boolean,
  select: (sessions: Sessions) => Selected,
): RosterState<Selected> {
  const client = useBackendClient()
  // `combine` relies on this order: the list first, then the task's sessions if they are wanted.
  const queries = [agentSessionsQuery(client), ...(includeTask ? [taskSessionsQuery(client, taskId)] : [])]
  return useQueries({
    queries,
    // `data` waits for the list alone, so it can be there while `isPending` is still true for the
    // task's sessions. `isSuccess` needs each query, and one failure sets `isError`.
    combine(results: UseQueryResult<SessionRecord[]>[]) {
      const [roster, ofTask] = results
      return {
        data: roster?.data && select(mergeRosters(roster.data, ofTask?.data)),
        isSuccess: results.every(({ isSuccess }) => isSuccess),
        isPending: results.some(({ isPending }) => isPending),
        isError: results.some(({ isError }) => isError),
      }
    },
  })
}

export const useSessionRoster = (taskId: string | undefined, includeTask: boolean): RosterState<Sessions> =>
  useSessionRosterSelect(taskId, includeTask, everySession)

/** Joins the two lists. Where both have a session, the roster counts: it alone is replaced as a whole. */
function mergeRosters(roster: Sessions, ofTask: Sessions = []): Sessions {
  const known = new Set(roster.map(({ id }) => id))
  const others = ofTask.filter(({ id }) => !known.has(id))
  // A roster of a and b with a task list of b and c gives a, b, c. When the task adds nothing, the
  // roster itself is returned, so its identity doesn't change.
  return others.length > 0 ? [...roster, ...others] : roster
}

/**
 * One shared array, so that a missing answer doesn't look like a new list at each render.
 */
const none: readonly ArchivedSession[] = []

export function useArchivedSessionsForTask(taskId: string, { enabled = true }: { enabled?: boolean } = {}) {
  const query = useQuery({ ...archivedSessionsQuery(useBackendClient(), taskId), enabled })
  return { sessions: query.data ?? none, settled: !query.isPending, fetching: query.isFetching }
}

export function useArchivedPanelChats(enabled: boolean) {
  const query = useQuery({ ...archivedPanelChatsQuery(useBackendClient()), enabled })
  // `settled` is stricter here than for a task: it needs a success and no running fetch, whereas
  // the task's is also true after a failure.
  return {
    chats: query.data ?? none,
    settled: query.isSuccess && !query.isFetching,
    failed: query.isError && !query.isFetching,
  }
}
