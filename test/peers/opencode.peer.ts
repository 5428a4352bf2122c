import { createOpenCodeAdapter } from '#backend/agents/adapters/opencode/opencode.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { signInToMcpServer, switchMcpServers } from './agents/mcp-steps.ts'
import { openCode } from './agents/programs.ts'
import type { Peer } from './run.ts'

export default {
  what: chatStory,
  run: () =>
    runChatStory({
      ...openCode,
      createAdapter: createOpenCodeAdapter,
      permission: { dialog: /Allow once/, keys: '\r' },
      async goOn({ orvane, model, cwd }) {
        await switchMcpServers(orvane, model, 'opencode', cwd)
        await signInToMcpServer(orvane, 'opencode')
      },
    }),
} satisfies Peer
