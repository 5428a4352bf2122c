/*
 * Keeps, for up to 500 tasks, the id of the session last set for each, in one stored record.
 */
import { textMembersOf } from '#common/json/read.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

const maxTasks = 500

type SessionsByTask = Readonly<Record<string, string>>

const sessions = createStoredValue<SessionsByTask>('taskSessions', textMembersOf)

/** The session that was last shown for each task. */
export const rememberedTaskSession = {
  get: (taskId: string): string | undefined => sessions.read()[taskId],
  set(taskId: string, sessionId: string): void {
    if (sessions.read()[taskId] === sessionId) return
    // Taking the task out and adding it last makes the cut drop entries from the front.
    sessions.update(({ [taskId]: _before, ...others }) =>
      Object.fromEntries([...Object.entries(others), [taskId, sessionId]].slice(-maxTasks)),
    )
  },
}
