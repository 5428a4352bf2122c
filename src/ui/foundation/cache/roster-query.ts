import { queryOptions, skipToken } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

type RosterClient = Pick<BackendClient, 'agent' | 'events'>

/** A session that changes while the list is on its way is newer than the list. */
async function readSessions({ events }: RosterClient, read: () => Promise<SessionRecord[]>): Promise<SessionRecord[]> {
  const changed = new Map<string, SessionRecord>()
  const stop = events.onStateChanged((session) => changed.set(session.id, session))
  try {
    const sessions = await read()
    return sessions.map((session) => changed.get(session.id) ?? session)
  } finally {
    stop()
  }
}

/** Every session that the back end knows. Pushed events keep it current, so one read serves the whole page. */
export const agentSessionsQuery = (client: RosterClient) =>
  queryOptions({
    queryKey: queryKeys.agentSessions(),
    queryFn: ({ signal }) => readSessions(client, () => withAbortSignal(client.agent, { signal }).listSessions()),
    staleTime: Infinity,
  })

/** The sessions of one task. Nothing is read without a task. */
export const taskSessionsQuery = (client: RosterClient, taskId: string | undefined) =>
  queryOptions({
    queryKey: queryKeys.taskSessions(taskId ?? ''),
    queryFn: taskId
      ? ({ signal }) => readSessions(client, () => withAbortSignal(client.agent, { signal }).listTaskSessions(taskId))
      : skipToken,
    staleTime: Infinity,
  })

export const archivedSessionsQuery = ({ agent }: Pick<BackendClient, 'agent'>, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.archivedSessions.forTask(taskId),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listArchivedForTask(taskId),
    staleTime: Infinity,
  })

/** All that were put away, but for the assistant's chats. */
export const allArchivedSessionsQuery = ({ agent }: Pick<BackendClient, 'agent'>) =>
  queryOptions({
    queryKey: queryKeys.archivedSessions.all(),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listArchived(''),
  })

/** The archived sessions that belong to no task. */
export const looseArchivedSessionsQuery = ({ agent }: Pick<BackendClient, 'agent'>) =>
  queryOptions({
    queryKey: queryKeys.archivedSessions.loose(),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listLooseArchived(),
  })

/** The chats of the docked assistant that were put away. */
export const archivedPanelChatsQuery = ({ agent }: Pick<BackendClient, 'agent'>) =>
  queryOptions({
    queryKey: queryKeys.archivedSessions.panel(),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listArchivedPanelChats(),
    staleTime: Infinity,
  })
