import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { createHttpClient } from '#backend/providers/clients/core/http-client.ts'
import type { LaunchParts } from '#backend/tasks/launch/launch-parts.ts'
import { createDraftsClient, transferTimeoutMs } from '#backend/tasks/sharing/drafts-client.ts'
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
}

export function createTaskSharing(
  { makerServices: { drafts: address }, logger, onRelease }: ServiceContext,
  { accounts, agent, launchParts, listTaskResources }: Neighbours,
): TaskShareService {
  if (!address) return noTaskSharing
  const httpClient = createHttpClient({ env: process.env, timeoutMs: transferTimeoutMs })
  onRelease(() => httpClient[Symbol.asyncDispose]())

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
    createDraftsClient({
      address,
      fetch: httpClient.fetch,
      readToken: () => accounts.holders.getAccessToken()?.reveal(),
    }),
  )
}
