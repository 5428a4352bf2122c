import { createPiAdapter } from '#backend/agents/adapters/pi/pi.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { signInToMcpServer } from './agents/mcp-steps.ts'
import { pi } from './agents/programs.ts'
import type { Peer } from './run.ts'

export default {
  what: chatStory,
  run: () =>
    runChatStory({
      ...pi,
      createAdapter: createPiAdapter,
      permission: 'none',
      async goOn({ orvane }) {
        await signInToMcpServer(orvane, 'pi')
      },
    }),
} satisfies Peer
