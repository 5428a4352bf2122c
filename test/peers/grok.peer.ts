import { createGrokAdapter } from '#backend/agents/adapters/grok/grok.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import type { Peer } from './run.ts'

export default {
  what: chatStory,
  run: () =>
    runChatStory({
      id: 'grok',
      createAdapter: createGrokAdapter,
      packageName: '@xai-official/grok',
      version: '1.0.41',
      command: 'grok',
      hidesFailures: true,
      permission: { dialog: /always-approve mode/, keys: '3' },
      setUp(baseUrl) {
        const model = `[model.local]\nmodel = "scripted"\nbase_url = "${baseUrl}"\napi_key = "made-up"\ncontext_window = 100000\n`
        const files = { '.grok/config.toml': `[models]\ndefault = "local"\n${model}` }
        return { env: { XAI_API_KEY: 'made-up', GROK_DISABLE_AUTOUPDATER: '1' }, files }
      },
    }),
} satisfies Peer
