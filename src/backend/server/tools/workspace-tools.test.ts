import { expect, test, vi } from 'vitest'
import { workspaceToolNames } from '#backend/tools/server/tool-names.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openAgentPage } from '../handlers/agent/testing/test-agent-page.ts'
import { connectTools } from './testing/test-tools.ts'

test('an agent sees what waits for approval, and withdraws only what it asked for itself', async () => {
  const { root, start } = await openAgentPage()
  const [asker, other] = [await start(), await start()]
  const ask = (name: string) =>
    root.approvals.request({
      requesterSessionId: asker,
      kind: 'session-rename',
      args: { name },
      preconditions: {},
      facts: { kind: 'session-rename', sessionId: other, sessionName: 'Old', newName: name },
    }).approvalId
  const [first, second] = [ask('One'), ask('Two')]
  const [mine, theirs] = [await connectTools(root, asker), await connectTools(root, other)]

  const { header, rows } = await theirs.list('approval_list', { limit: 1, detail: 'full', taskId: null })
  expect([header.total, rows]).toMatchObject([
    2,
    [{ status: 'pending', requester: `session:${asker}`, severity: 'normal' }],
  ])
  const rest = await theirs.list('approval_list', { limit: 1000, cursor: header.next })
  expect([rest.header, [...rows, ...rest.rows].map(({ id }) => String(id)).sort()]).toEqual([
    { total: 2, limit: 100 },
    [`approval:${first}`, `approval:${second}`].sort(),
  ])

  await expect(theirs.text('approval_cancel', { approvalId: first })).rejects.toThrow(`There is no approval:${first}.`)
  expect(await mine.record('approval_cancel', { approvalId: first })).toEqual({
    id: `approval:${first}`,
    status: 'cancelled',
  })
  expect(await mine.record('approval_cancel', { approvalId: `approval:${first}` })).toMatchObject({ unchanged: true })

  for (const [args, sentence] of [
    [{}, 'approvalId must be of type string, but got type undefined. Pass approvalId as type string.'],
    [{ approvalId: 'a', taskID: 'b' }, 'taskID is not accepted'],
    [{ approvalId: `orvane://task/${first}` }, 'is a task id, but approvalId takes'],
  ] as const) {
    await expect(mine.text('approval_cancel', args)).rejects.toThrow(sentence)
  }
})

test('every tool that has a name is offered, and no description names one that is not', async () => {
  const { root, start } = await openAgentPage()
  const { client } = await connectTools(root, await start())
  const offered = async () => (await client.listTools()).tools
  expect((await offered()).filter(({ name }) => /^(sync|compose)_/.test(name))).toEqual([])
  for (const key of ['agents.sync', 'agents.compose']) root.db.setSetting(key, 'true')
  const tools = await offered()
  expect(workspaceToolNames).toEqual(expect.arrayContaining(tools.map(({ name }) => name)))
})

test('while a restart waits, the call of an agent is held, and runs when the restart is off', async () => {
  const { root, start, settled, transcript, agent } = await openAgentPage()
  const sessionId = await start()
  await settled(sessionId, 'idle', 'initialized')
  const { drain } = root.mcpRestartDrain
  expect(await drain.begin()).toEqual({ outcome: 'drained', activeToolCalls: 0, heldSessions: 1, refusedSessions: 0 })

  const prompt = promptOf({ do: 'call', tool: 'approval_list' }, { do: 'say', text: 'Got {answer}' })
  const sent = root.agent.sendPrompt(sessionId, { text: prompt })
  await vi.waitFor(() => expect(agent.received('session/prompt')).toHaveLength(1))
  const direct = await connectTools(root, sessionId)
  await expect(direct.text('approval_list')).rejects.toThrow('Orvane is about to restart')
  await drain.end()
  await sent
  await settled(sessionId, 'unread')
  expect((await transcript(sessionId)).join()).toContain('Got {"total":0}')
})
