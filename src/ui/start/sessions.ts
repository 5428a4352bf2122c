import { useQuery } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'

/** The sessions that are not put away, by when the person last wrote to them: that moves no row while agents work. */
export const useSessions = () => useAgentSessions(listOpenSessions)

const listOpenSessions = (sessions: readonly SessionRecord[]): SessionRecord[] =>
  sessions.filter(({ archived }) => !archived).toSorted((one, other) => wroteAt(other).localeCompare(wroteAt(one)))

export const wroteAt = ({ createdAt, lastSentAt }: SessionRecord) => lastSentAt ?? createdAt

export const useTasks = () => {
  const { app } = useBackendClient()
  return useQuery({ queryKey: queryKeys.tasks(), queryFn: () => app.listTasks() })
}

const maxRecentFolders = 8

/** Where the person has worked lately. A task's own folder is no place for other work. */
export function useRecentFolders(): string[] {
  const { data: sessions } = useSessions()
  const { data: tasks, isPending } = useTasks()
  if (!sessions || isPending) return []
  const taskFolders = new Set(tasks?.map(({ folderPath }) => folderPath))
  const folders = new Set(sessions.map(({ worktreePath }) => worktreePath)).difference(taskFolders)
  return [...folders].slice(0, maxRecentFolders)
}
