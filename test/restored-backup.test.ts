/*
 * Checks that a conversation still goes on after the server's data has been put back to an earlier
 * state. The agent hears one prompt before the backup and one after it, so at the third it knows
 * more than the restored server does.
 */
import { cpSync, rmSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import { signInAt } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('a conversation goes on in a restored backup, though its agent has lived on since', async () => {
  using agent = scriptedAgent()
  await using server = await startServer()
  const request = await signInAt(server.signInAddress)
  const agents = [{ id: 'a', name: 'Scripted', command: agent.command, args: agent.args, env: {}, kind: 'acp' }]
  await request('/api/settings', { key: customAgentsKey, value: JSON.stringify(agents) })
  await request('/api/trusted-folders-add', { path: agent.folder })
  const start = { adapterId: 'custom:a', worktreePath: agent.folder }
  const { sessionId } = await request<StartSessionResult>('/agent/sessions', start)
  const ask = async (prompt: string) => {
    // Counted before sending, so that exactly one more prompt must arrive. The list must also
    // still hold a single session, so a restored conversation can't pass by starting another.
    const before = agent.received('session/prompt').length
    await request('/agent/send-prompt', { sessionId, prompt })
    await vi.waitFor(async () => {
      expect(agent.received('session/prompt')).toHaveLength(before + 1)
      expect(await request<SessionRecord[]>('/agent/sessions')).toMatchObject([{ state: 'unread' }])
    })
  }
  await ask('say Before.')

  const backup = `${server.dataDir}-backup`
  // The server is stopped first, so that nothing writes to the folder while it is copied.
  await server.kill()
  cpSync(server.dataDir, backup, { recursive: true })
  await server.restart()
  await ask('say Since.')
  await server.kill()
  // Copying over the folder would leave newer files in place, so it is emptied first.
  rmSync(server.dataDir, { recursive: true })
  cpSync(backup, server.dataDir, { recursive: true })
  await server.restart()
  await ask('say Restored.')
})
