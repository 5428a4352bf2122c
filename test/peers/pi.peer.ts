/*
 * Runs the shared chat story with this adapter, declared to have no permission dialog, then has it
 * outlast a killed program and sign in to an MCP server.
 */
import { createPiAdapter } from '#backend/agents/adapters/pi/pi.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { outlastKilledProgram } from './agents/killed-program.ts'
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
      async goOn({ orvane, model, cwd }) {
        await outlastKilledProgram(orvane, model, 'pi', cwd)
        await signInToMcpServer(orvane, 'pi')
      },
    }),
} satisfies Peer
