import { createOpenCodeAdapter } from '#backend/agents/adapters/opencode/opencode.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { signInToMcpServer, switchMcpServers } from './agents/mcp-steps.ts'
import type { Peer } from './run.ts'

export default {
  what: chatStory,
  run: () =>
    runChatStory({
      id: 'opencode',
      createAdapter: createOpenCodeAdapter,
      packageName: 'opencode-ai',
      version: '1.19.5',
      command: 'opencode',
      permission: { dialog: /Allow once/, keys: '\r' },
      async goOn({ orvane, model, cwd }) {
        await switchMcpServers(orvane, model, 'opencode', cwd)
        await signInToMcpServer(orvane, 'opencode')
      },
      setUp(baseURL) {
        const models = { scripted: { tool_call: true, limit: { context: 100_000, output: 4000 } } }
        const local = { npm: '@ai-sdk/openai-compatible', options: { baseURL, apiKey: 'made-up' }, models }
        const config = { model: 'local/scripted', permission: { edit: 'ask' }, provider: { local } }
        const offline = {
          OPENCODE_DISABLE_MODELS_FETCH: '1',
          OPENCODE_DISABLE_AUTOUPDATE: '1',
        }
        return { env: { ...offline, OPENCODE_CONFIG_CONTENT: JSON.stringify(config) } }
      },
    }),
} satisfies Peer
