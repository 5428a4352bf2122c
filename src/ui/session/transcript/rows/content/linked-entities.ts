/*
 * Finds the session or note that a link's id names, along with its task. Both hooks chain lookups
 * in which a later one needs the task id found by an earlier one, so a result can fill in over
 * several renders and its fields are undefined until then.
 */
import { useQuery } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAgentSessions, useArchivedSessionsForTask } from '#ui/session/data/roster.ts'
import { noteTaskQuery, useTaskNote } from '#ui/work/tasks/notes.ts'
import { useSessionTask } from '#ui/work/tasks/session-task.ts'

interface LinkedSession {
  session: (Pick<SessionRecord, 'label'> & { adapterName?: string }) | undefined
  archived: boolean
  taskId: string | undefined
}

/** The session that a link names. When the page's list lacks it, the archived sessions of its task are read. */
export function useLinkedSession(sessionId: string): LinkedSession {
  // The null marks a list that has loaded without this session. Undefined data means no answer
  // yet, and must not start the search for the task below.
  const listed = useAgentSessions((sessions) => sessions.find(({ id }) => id === sessionId) ?? null)
  const isElsewhere = listed.data === null
  const { taskId } = useSessionTask(isElsewhere ? sessionId : undefined)
  // A hook can't be skipped, so it is called without a task too, but stays disabled.
  const { sessions } = useArchivedSessionsForTask(taskId ?? '', { enabled: taskId !== undefined })
  if (listed.data) return { session: listed.data, archived: false, taskId: listed.data.taskId ?? undefined }
  const session = sessions.find((archived) => archived.sessionId === sessionId)
  return { session, archived: session !== undefined, taskId }
}

/** The note that a link names, with its task. */
export function useLinkedNote(noteId: string) {
  const { data: place } = useQuery(noteTaskQuery(useBackendClient(), noteId))
  const taskId = place?.status === 'known' ? place.taskId : undefined
  const { data: item } = useTaskNote(taskId, noteId)
  // An item of another type counts as no note, though its task is still returned.
  return { note: item?.type === 'markdown' ? item : undefined, taskId }
}
