import { createCopilotAdapter } from '#backend/agents/adapters/copilot/copilot.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { switchMcpServers } from './agents/mcp-steps.ts'
import { copilot } from './agents/programs.ts'
import type { Peer } from './run.ts'

export default {
  what: chatStory,
  run: () =>
    runChatStory({
      ...copilot,
      createAdapter: createCopilotAdapter,
      permission: 'hook',
      async goOn({ orvane, model, cwd }) {
        await switchMcpServers(orvane, model, 'copilot', cwd)
      },
    }),
} satisfies Peer
