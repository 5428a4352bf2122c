/*
 * Connects the client to a real child process that acts out a script, so messages cross actual
 * pipes and the protocol's library. Each prompt carries the steps that the agent is to take, and
 * the tests compare what the handlers received with what the agent was told to send. Together they
 * cover updates, requests, other notifications, forks and the end of the link.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { JsonRecord } from '#common/json/read.ts'
import { startProgram } from '#test/kit/processes.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import type { AcpClientHandlers } from './client-handlers.ts'
import { connectAcpAgent } from './direct-connection.ts'

async function openSession(more: Partial<AcpClientHandlers> = {}) {
  const agent = scriptedAgent({ opened: [] })
  const program = await startProgram({ command: agent.command, args: agent.args })
  // The process ends first, and then what the scripted agent set up is disposed of.
  onTestFinished(async () => {
    await program[Symbol.asyncDispose]()
    agent[Symbol.dispose]()
  })
  const updates: JsonRecord[] = []
  const client = connectAcpAgent(
    {
      sessionUpdate: (params) => void updates.push(params.update as JsonRecord),
      requestPermission: async () => ({ outcome: { outcome: 'selected', optionId: 'allow' } }),
      ...more,
    },
    program,
  )
  await client.initialize({ protocolVersion: 1 })
  const { sessionId } = await client.newSession({ cwd: agent.folder, mcpServers: [] })
  const prompt = (...steps: Parameters<typeof promptOf>) =>
    client.prompt({ sessionId, prompt: [{ type: 'text', text: promptOf(...steps) }] })
  // Joins the text of all updates so far; those without text content add nothing.
  const said = () => updates.flatMap(({ content }) => (content as { text?: string } | undefined)?.text ?? []).join('')
  return { agent, program, client, sessionId, updates, prompt, said }
}

test('updates of every kind arrive as they were sent, in order and before the turn ends', async () => {
  const { prompt, updates } = await openSession()
  // The first update has a kind of its own and the second a status outside the protocol. Both must
  // come through whole, although the library drops or validates such updates under their usual
  // name.
  const own = { sessionUpdate: 'subagent_spawned', toolCallId: 't', own: [1], _meta: { by: 'agent' } }
  const known = { sessionUpdate: 'tool_call_update', toolCallId: 't', status: 'of our own', more: true }
  const answer = await prompt({ do: 'update', update: own }, { do: 'update', update: known })
  // Checked right after the answer without waiting, which proves that the updates came first.
  expect(updates).toEqual([own, known])
  expect(answer.stopReason).toBe('end_turn')
})

test('an agent may ask for anything, and is told what nobody serves', async () => {
  const extMethod = vi.fn<NonNullable<AcpClientHandlers['extMethod']>>(async (_method, params) => ({ got: params.a }))
  const { prompt, said } = await openSession({ extMethod })
  // `{answer}` stands for the reply to the step before it. The write has no handler of its own and
  // gets an empty object instead of going to `extMethod`.
  await prompt(
    { do: 'tool', call: { title: 'Look' }, permission: {} },
    { do: 'say', text: '{answer} ' },
    { do: 'request', method: '_own/method', params: { a: 1 } },
    { do: 'say', text: '{answer} ' },
    { do: 'request', method: 'fs/write_text_file', params: { path: '/x', content: '' } },
    { do: 'say', text: '{answer}' },
  )
  expect(said()).toBe('allow {"got":1} {}')

  // Without `extMethod` the request fails as "method not found", and the agent's turn fails with
  // the same code.
  const bare = await openSession()
  const asked = bare.prompt({ do: 'request', method: 'terminal/create', params: { command: 'ls' } })
  await expect(asked).rejects.toMatchObject({ code: -32601 })
})

test('notifications of no known kind reach the session by their name', async () => {
  const extNotification = vi.fn<NonNullable<AcpClientHandlers['extNotification']>>()
  const { prompt, sessionId } = await openSession({ extNotification })
  await prompt({ do: 'notify', method: '_own/news', params: { a: 1 } })
  // The agent adds the session's id to the params it was given.
  expect(extNotification).toHaveBeenCalledWith('_own/news', { a: 1, sessionId })
})

test('a fork names its session, and an agent that ends closes the link', async () => {
  const { client, sessionId, program, agent } = await openSession()
  const fork = await client.forkSession({ sessionId, cwd: agent.folder, mcpServers: [] })
  expect(fork.sessionId).not.toBe(sessionId)
  await program.kill()
  await client.closed
  expect(client.signal.aborted).toBe(true)
  // A request after the end is rejected at once instead of waiting for an answer that can't come.
  await expect(client.prompt({ sessionId, prompt: [] })).rejects.toThrow('ACP connection closed')
})
