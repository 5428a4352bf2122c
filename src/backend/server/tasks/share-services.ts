import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { LaunchParts } from '#backend/tasks/launch/launch-parts.ts'
import { createDraftsClient } from '#backend/tasks/sharing/drafts-client.ts'
import type { ShareParts } from '#backend/tasks/sharing/share-parts.ts'
import {
  createTaskShareService,
  noTaskSharing,
  type TaskShareService,
} from '#backend/tasks/sharing/task-share-service.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import type { ServiceContext } from '../services.ts'

interface Neighbours extends Pick<ShareParts, 'listTaskResources'> {
  accounts: ReturnType<typeof createAccountServices>
  agent: AgentSessionManager
  launchParts: LaunchParts
  fetch: Parameters<typeof createDraftsClient>[0]['fetch']
}

export function createTaskSharing(
  { makerServices: { drafts: address }, logger }: ServiceContext,
  { accounts, agent, launchParts, listTaskResources, fetch }: Neighbours,
): TaskShareService {
  if (!address) return noTaskSharing

  async function readConversation(sessionId: string): Promise<string> {
    const { projectMessages } = await import('#backend/tools/text/project-messages.ts')
    const { updates } = await agent.readWholeTranscript(sessionId)
    return projectMessages(updates, 'outline')
      .filter(({ role }) => role === 'user' || role === 'agent')
      .map(({ role, text }) => `## ${role === 'user' ? 'User' : 'Agent'}\n\n${text.trim()}\n`)
      .join('\n')
  }

  const { listTaskSessions } = agent
  return createTaskShareService(
    { ...launchParts, logger: logger.child('task-sharing'), listTaskResources, listTaskSessions, readConversation },
    createDraftsClient({ address, fetch, readToken: () => accounts.holders.getAccessToken()?.reveal() }),
  )
}
