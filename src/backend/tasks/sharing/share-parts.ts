import type { SessionRecord } from '#common/session/record.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { LaunchParts } from '../launch/launch-parts.ts'

type OfTasks = 'background' | 'db' | 'events' | 'git' | 'logger' | 'taskAttachments' | 'taskContext' | 'tasks' | 'track'

/** What sharing may ask for. */
export interface ShareParts extends Pick<LaunchParts, OfTasks> {
  listTaskResources: (taskId: string) => TaskResourceRecord[]
  listTaskSessions: (taskId: string) => SessionRecord[]
  /** What the person and the agent said, without tool calls. */
  readConversation: (sessionId: string) => Promise<string>
}
