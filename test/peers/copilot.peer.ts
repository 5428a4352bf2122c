/*
 * Runs the shared chat story with this adapter, then goes on with steps of its own in the same
 * Orvane. First it switches MCP servers and tells the words of a helper from those of the main
 * agent. Then it follows two terminal sessions: one begins with everything allowed and has that
 * taken back, the other is put into plan mode and must still be in it after a stop and a
 * reconnect.
 */
import assert from 'node:assert/strict'
import { readToolCallMeta } from '#common/agents/tool-call-meta.ts'
import { createCopilotAdapter } from '#backend/agents/adapters/copilot/copilot.ts'
import { modeIdOf } from '#backend/agents/adapters/copilot/home.ts'
import { chatStory, runChatStory } from './agents/chat-story.ts'
import { switchMcpServers } from './agents/mcp-steps.ts'
import { closingSentence, helperWord, writeWord } from './agents/model.ts'
import { copilot } from './agents/programs.ts'
import { follow, startInTask } from './agents/terminal-steps.ts'
import type { Peer } from './run.ts'

const shiftTab = '\u001b[Z'

export default {
  what: chatStory,
  run: () =>
    runChatStory({
      ...copilot,
      createAdapter: createCopilotAdapter,
      onlyCreates: true,
      permission: { dialog: /Do you want to/, keys: '\r' },
      async goOn({ orvane, model, cwd }) {
        await switchMcpServers(orvane, model, 'copilot', cwd)
        const request = { adapterId: 'copilot', worktreePath: cwd, initialPrompt: helperWord }
        const { sessionId } = await orvane.client.agent.startSession(request)
        await orvane.waitForUpdate(sessionId, 'turn_complete')
        const words = (await orvane.updatesOf(sessionId)).flatMap((entry) =>
          entry.type === 'session_update' && entry.update.sessionUpdate === 'agent_message_chunk' ? [entry.update] : [],
        )
        // Only the type of the parent's id is kept, since its value is not known beforehand. A
        // string marks words of the helper, `undefined` those of the main agent.
        const answers = words.map(({ content, _meta }) => [content, typeof readToolCallMeta(_meta)?.parentToolCallId])
        const content = { type: 'text', text: closingSentence }
        // This also fixes number and order: two chunks, the helper's first.
        assert.deepEqual(answers, [
          [content, 'string'],
          [content, 'undefined'],
        ])
        console.log('  keeps the words of its helper apart')

        const overrides = { configOverrides: { allow_all: 'on' } }
        const free = { orvane, adapterId: 'copilot', worktreePath: cwd, overrides }
        const { sessionId: freeId } = await startInTask(free, 'terminal', `${writeWord} unasked`)
        await follow(free, freeId).until('the end of a turn without questions', ({ state }) => {
          assert.notEqual(state, 'waiting')
          return state === 'unread'
        })
        await orvane.client.agent.stopSession(freeId, {})
        console.log('  asks nothing in a terminal once all is allowed')

        const modeId = modeIdOf('agent')
        const freeTerminal = follow(free, freeId)
        // The session is stopped here. Both settings are made before `reconnectSession`, so the
        // screen shows what the program was resumed with.
        await orvane.client.agent.setSessionMode(freeId, modeId)
        await orvane.client.agent.setSessionConfigOption(freeId, 'allow_all', 'off')
        await orvane.client.agent.reconnectSession(freeId)
        await freeTerminal.until('approval by hand', async () => /Manual Approval/.test(await freeTerminal.screen()))
        await orvane.client.agent.stopSession(freeId, {})
        console.log('  asks again once that is taken back')

        const asking = { orvane, adapterId: 'copilot', worktreePath: cwd, overrides: { modeId } }
        const { sessionId: restrictedId } = await startInTask(asking, 'terminal', 'Early question')
        const { until, screen } = follow(asking, restrictedId)
        const { terminalId } = await until('the end of a turn', ({ state }) => state === 'unread')
        // The key goes to the program itself, so the mode changes there first and the session has
        // to learn of it.
        await orvane.client.terminal.sendInput(terminalId!, shiftTab)
        await until('its plan mode', ({ currentModeId }) => currentModeId === modeIdOf('plan'))
        await orvane.client.agent.stopSession(restrictedId, {})
        await orvane.client.agent.reconnectSession(restrictedId)
        // Waits for either mode and only then asserts the right one, so a session resumed in the
        // wrong mode fails with its screen in the message and not by a timeout.
        await until('the resumed program', async () => /(?:Plan|Interactive) · /.test(await screen()))
        assert.match(await screen(), /Plan · /)
        console.log('  stays restricted when it is resumed in a terminal')
      },
    }),
} satisfies Peer
