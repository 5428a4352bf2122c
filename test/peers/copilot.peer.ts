import { createCopilotAdapter } from '#backend/agents/adapters/copilot/copilot.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { switchMcpServers } from './agents/mcp-steps.ts'
import type { Peer } from './run.ts'

export default {
  what: chatStory,
  run: () =>
    runChatStory({
      id: 'copilot',
      createAdapter: createCopilotAdapter,
      packageName: '@github/copilot',
      version: '1.0.102',
      command: 'copilot',
      permission: 'hook',
      async goOn({ orvane, model, cwd }) {
        await switchMcpServers(orvane, model, 'copilot', cwd)
      },
      setUp: (baseUrl) => ({
        env: { COPILOT_PROVIDER_BASE_URL: baseUrl, COPILOT_MODEL: 'scripted', COPILOT_OFFLINE: 'true' },
      }),
    }),
} satisfies Peer
