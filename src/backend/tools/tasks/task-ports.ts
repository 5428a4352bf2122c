/*
 * Declares what the task tools need from the rest of the backend, as one object that
 * createTaskTools hands to each factory. The factories destructure the ports they use. Where a
 * port is a Pick of a larger class, only the named methods are required, so a plain object with
 * those methods will do, and a tool that needs another method has to add it here first.
 */
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TranscriptSearch } from '#backend/storage/search/transcript-search.ts'
import type { ReviewItems } from '#backend/tasks/review-items/review-items.ts'
import type { FamilyPort } from '../family/family.ts'
import type { TaskCreationPort } from '../ports/creation/task-creation-port.ts'
import type { PlacesPort } from '../ports/places/places-port.ts'
import type { TaskStagePort } from '../ports/stages/task-stage-port.ts'
import type { TaskGroupsPort } from './group-choice.ts'

export interface TaskToolPorts {
  db: AppDatabase
  agent: Pick<AgentSessionManager, 'listSessions' | 'listTaskSessions'>
  approvals: Pick<ApprovalQueue, 'request'>
  creation: TaskCreationPort
  family: FamilyPort
  places: Pick<PlacesPort, 'resolveLocation'>
  search: Pick<TranscriptSearch, 'matchSessions' | 'opened'>
  stages: TaskStagePort
  taskGroups: TaskGroupsPort
  reviewItems: Pick<ReviewItems, 'list'>
  terminal: { listTerminals(): ListedTerminal[] }
  /**
   * Returns its records directly, not as a promise; task_get calls it inside a synchronous
   * transaction callback.
   */
  listTaskResources: (taskId: string) => TaskResourceRecord[]
  listAgentIds: () => string[]
}
