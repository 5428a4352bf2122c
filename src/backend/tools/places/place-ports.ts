import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { FamilyPort } from '../family/family.ts'
import type { TaskCreationPort } from '../ports/creation/task-creation-port.ts'
import type { PlacesPort } from '../ports/places/places-port.ts'

export interface PlaceToolPorts {
  db: AppDatabase
  agent: Pick<AgentSessionManager, 'getLiveSessionsForWorktree'>
  approvals: Pick<ApprovalQueue, 'request'>
  creation: Pick<TaskCreationPort, 'resolvePlace' | 'resolvePlannedPlace' | 'tasksHoldingWorktree'>
  family: Pick<FamilyPort, 'resolve'>
  places: PlacesPort
}

/** Whether an argument is anything but the id of a worktree, be it typed or a bare row of hexadecimal digits. */
export const looksLikeNameOrPath = (text: string): boolean => !/^(worktree:|[\da-f-]{12,}$)/i.test(text)
