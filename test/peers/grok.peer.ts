/*
 * Runs the shared chat story with this adapter, and names the text that marks its permission
 * dialog and the key that answers it.
 */
import { createGrokAdapter } from '#backend/agents/adapters/grok/grok.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { grok } from './agents/programs.ts'
import type { Peer } from './run.ts'

export default {
  what: chatStory,
  run: () =>
    runChatStory({
      ...grok,
      createAdapter: createGrokAdapter,
      permission: { dialog: /always-approve mode/, keys: '3' },
    }),
} satisfies Peer
