import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import type { createCatalog } from '#backend/repos/catalog/catalog.ts'
import type { TaskAttachments } from '../attachments/task-attachments.ts'
import type { LinkSnapshotService } from '../links/snapshots/link-snapshots.ts'
import type { SmartNaming } from '../naming/smart-name.ts'
import type { TaskParts } from '../service/task-parts.ts'
import type { TaskService } from '../service/task-service.ts'

/** The parts of the back end that a launch needs. Each module picks the members that it uses. */
export interface LaunchParts extends Omit<TaskParts, 'agent'> {
  agent: TaskParts['agent'] &
    Pick<AgentSessionManager, 'continueConversation' | 'listSessions' | 'sendPrompt' | 'startSession'>
  tasks: TaskService
  catalog: Pick<ReturnType<typeof createCatalog>, 'addFsResource' | 'addLocationByPath' | 'registerRepo'>
  taskAttachments: TaskAttachments
  provider: Pick<ProviderReads, 'listProviders' | 'readIssueForLaunch'>
  linkSnapshots: Pick<LinkSnapshotService, 'nextIssueReadGeneration'>
  naming: Pick<SmartNaming, 'scheduleSmartName'>
  getAdapterMap: GetAdapterMap
  /** The account with which the agent really runs when this one is named; null for the program's own login. */
  effectiveAccount: (adapterId: string, accountId: string | null) => string | null
  /** Whether a key is configured for the account, or the agent says that it is signed in. */
  isSignedIn: (adapterId: string, accountId: string | null) => Promise<boolean>
}
