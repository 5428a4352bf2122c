import type { SessionRecord } from '#common/session/record.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { LaunchParts } from '../launch/launch-parts.ts'

type OfTasks = 'background' | 'db' | 'events' | 'git' | 'logger' | 'taskAttachments' | 'taskContext' | 'tasks' | 'track'

/** The parts of the back end that sharing needs. */
export interface ShareParts extends Pick<LaunchParts, OfTasks> {
  listTaskResources: (taskId: string) => TaskResourceRecord[]
  listTaskSessions: (taskId: string) => SessionRecord[]
  /** Answers what the person and the agent said in a conversation, without tool calls. */
  readConversation: (sessionId: string) => Promise<string>
}
