import { createPiAdapter } from '#backend/agents/adapters/pi/pi.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { signInToMcpServer } from './agents/mcp-steps.ts'
import type { Peer } from './run.ts'

export default {
  what: chatStory,
  run: () =>
    runChatStory({
      id: 'pi',
      createAdapter: createPiAdapter,
      packageName: '@earendil-works/pi-coding-agent',
      version: '1.10.0',
      command: 'pi',
      permission: 'none',
      async goOn({ orvane }) {
        await signInToMcpServer(orvane, 'pi')
      },
      setUp(baseUrl) {
        const local = { baseUrl, api: 'openai-completions', apiKey: 'made-up', models: [{ id: 'scripted' }] }
        const files = {
          '.pi/agent/models.json': JSON.stringify({ providers: { local } }),
          '.pi/agent/settings.json': JSON.stringify({ defaultProvider: 'local', defaultModel: 'scripted' }),
        }
        return { env: { PI_OFFLINE: '1', npm_config_offline: 'true' }, files }
      },
    }),
} satisfies Peer
