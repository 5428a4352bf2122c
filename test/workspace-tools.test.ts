/*
 * Runs one scripted agent as both a parent and its delegate, and checks what passes between them
 * through the server's tools. The parent creates a subtask and starts a session on it; the
 * delegate reports, halts at a permission while the server restarts, then reports again.
 * Afterwards the test calls the tool servers itself with the tokens that the sessions were given.
 * Every step relies on ids and states from the one before.
 */
import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { connectMcpClient } from './kit/mcp-client.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClientAt } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

const patience = { timeout: 120_000, interval: 250 }

test('a delegate reports across a kill -9, once, and wakes its starter; each token acts as its own session', async () => {
  const report = { to: 'parent', message: 'The cart is mended', status: 'done', sendId: 'report-1' }
  // The request for permission stops the script between two identical reports, which gives the
  // test a moment to restart the server. "Goodbye" lacks `wake: false`, so it is the message that
  // wakes the parent.
  const delegated = promptOf(
    { do: 'call', tool: 'session_send', args: { ...report, wake: false } },
    { do: 'tool', call: { title: 'Hold on' }, permission: {} },
    { do: 'call', tool: 'session_send', args: { ...report, wake: false } },
    { do: 'say', text: 'Again: {answer}', chunk: 1000 },
    { do: 'call', tool: 'session_send', args: { to: 'parent', message: 'Goodbye' } },
  )
  using scripted = scriptedAgent({
    woken: [
      { do: 'call', tool: 'inbox_read', args: { kinds: ['report', 'message'] } },
      { do: 'say', text: 'Heard: {answer}', chunk: 1000 },
    ],
  })
  using repository = await createRepository()
  await using server = await startServer()
  const { app, agent } = await pageClientAt(server.signInAddress)
  const { command, args } = scripted
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', command, args, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  // Text comes in chunks between other updates. The others are dropped and the chunks joined
  // without a separator, so a phrase split over two of them is still found.
  const said = async (sessionId: string) =>
    (await agent.getSessionHistory(sessionId)).updates
      .flatMap(({ update: entry }) =>
        entry.type === 'session_update' &&
        entry.update.sessionUpdate === 'agent_message_chunk' &&
        entry.update.content.type === 'text'
          ? entry.update.content.text
          : [],
      )
      .join('')

  const creating = { prompt: 'Mend the cart', places: [{ repo: repoId }], relation: 'subtask-of' }
  const { task, sessionId: parentId } = await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Shop',
    prompt: promptOf({ do: 'call', tool: 'task_create', args: creating }, { do: 'say', text: '{answer}' }),
    repos: [{ repoId, repoPath, strategy: 'new-branch' }],
  })
  await expect.poll(() => said(parentId!), patience).toContain('"relation":"subtask-of"')
  // There are two tasks by now, the launched one and its subtask, so the one with another id is
  // the subtask.
  const { id: taskId } = (await app.listTasks()).find(({ id }) => id !== task.id)!
  await agent.sendPrompt(
    parentId!,
    promptOf({ do: 'call', tool: 'session_start', args: { taskId, prompt: delegated, role: 'delegate' } }),
  )
  const findChild = async () => (await agent.listSessions()).find((session) => session.taskId === taskId)
  // `waiting` means that the delegate has reached the permission, so its first report is already
  // sent.
  await expect.poll(findChild, patience).toMatchObject({ state: 'waiting' })
  const { id: childId, process } = (await findChild())!

  await server.restart()
  // The same `process` as before shows that the agent outlived the restart, and `[{}]` asks for
  // exactly one open request, whatever it holds.
  await expect.poll(findChild, patience).toMatchObject({ state: 'waiting', process, pendingRequests: [{}] })
  const { requestId, options } = (await findChild())!.pendingRequests![0]!
  await agent.answerRequest(childId, requestId, { kind: 'permission', optionId: options![0]!.optionId })
  await expect.poll(() => said(childId), patience).toMatch(/Again: .*"status":"done".*"repeated":true/)
  await expect.poll(() => said(parentId!), patience).toContain('Goodbye')
  // Counted after "Goodbye" has arrived, since a repeated report would have come before it. Both
  // sends carry the same `sendId`, so the parent may read of the cart once.
  expect((await said(parentId!)).match(/The cart is mended/g)).toHaveLength(1)

  // What each agent was given as its server, used from outside: the token alone says who calls.
  const [ofParent, ofChild] = scripted
    .received('session/new')
    .flatMap(({ params }) => (params.mcpServers as McpServer[]).slice(0, 1))
  async function taskSeenBy(entry: McpServer): Promise<string> {
    const client = await connectMcpClient(entry)
    const { content } = await client.callTool({ name: 'task_get' }).finally(() => client.close())
    return (JSON.parse((content as [{ text: string }])[0].text) as { id: string }).id
  }
  expect([await taskSeenBy(ofParent!), await taskSeenBy(ofChild!)]).toEqual([`task:${task.id}`, `task:${taskId}`])
  // Finds the token in either form of entry: behind "Bearer " in a header, or as the value of the
  // variable `MCP_TOKEN`. It ends at the next quote.
  const tokenOf = (entry: McpServer | undefined) =>
    /(?<=Bearer |"MCP_TOKEN","value":")[^"]+/.exec(JSON.stringify(entry))![0]
  const withToken = (token: string) =>
    JSON.parse(JSON.stringify(ofParent).replace(tokenOf(ofParent), token)) as McpServer
  // The rest of the entry stays the parent's. Neither token may show the parent's task, and a
  // refused call counts as well as another answer.
  for (const token of [tokenOf(ofChild), 'made-up']) {
    expect(await taskSeenBy(withToken(token)).catch(() => 'refused')).not.toBe(`task:${task.id}`)
  }
}, 400_000)
