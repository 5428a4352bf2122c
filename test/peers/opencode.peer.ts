/*
 * Runs the shared chat story with this adapter, then switches MCP servers, signs in to one, and
 * checks that a permission asked for during a helper's work reaches the session and can be
 * answered there.
 */
import { createOpenCodeAdapter } from '#backend/agents/adapters/opencode/opencode.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { signInToMcpServer, switchMcpServers } from './agents/mcp-steps.ts'
import { helperWord } from './agents/model.ts'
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

        const { agent } = orvane.client
        const request = { adapterId: 'opencode', worktreePath: cwd, initialPrompt: helperWord }
        const { sessionId } = await agent.startSession(request)
        // The turn stands still until this request is answered, so the answer has to come before
        // the wait for `turn_complete`.
        const { requestId } = await orvane.waitForUpdate(sessionId, 'permission_request')
        await agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId: 'once' })
        await orvane.waitForUpdate(sessionId, 'turn_complete')
        await agent.stopSession(sessionId, { force: true })
        console.log('  asks for what its helper wants to do')
      },
    }),
} satisfies Peer
