/*
 * Checks what holds across the workspace tools as a whole: who may see and cancel approvals,
 * whether the names, executors and texts agree with one another, and how calls behave while a
 * restart is pending. Each test opens an agent page, starts or plants sessions, and connects to
 * the tools in their name.
 */
import { globSync, readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { approvalKinds } from '#common/approvals/approval.ts'
import { workspaceToolNames } from '#backend/tools/server/tool-names.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openAgentPage } from '../handlers/agent/testing/test-agent-page.ts'
import { connectTools } from './testing/test-tools.ts'
import { createToolFamilies } from './tool-families.ts'

test('an agent sees what waits for approval, and withdraws only what it asked for itself', async () => {
  const { root, start } = await openAgentPage()
  const [asker, other] = [await start(), await start()]
  // Puts the request straight into the approvals service, so both approvals belong to asker while
  // the session to be renamed is the other one.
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
  // Continues after the first row. The limit of 1000 is cut to 100, and the header has no next
  // because this page is the last.
  const rest = await theirs.list('approval_list', { limit: 1000, cursor: header.next })
  expect([rest.header, [...rows, ...rest.rows].map(({ id }) => String(id)).sort()]).toEqual([
    { total: 2, limit: 100 },
    [`approval:${first}`, `approval:${second}`].sort(),
  ])

  // Seeing an approval gives no right to cancel it: to the other session it is answered as if it
  // did not exist.
  await expect(theirs.text('approval_cancel', { approvalId: first })).rejects.toThrow(`There is no approval:${first}.`)
  expect(await mine.record('approval_cancel', { approvalId: first })).toEqual({
    id: `approval:${first}`,
    status: 'cancelled',
  })
  // Accepts the id with its prefix as well as bare. Cancelling a second time is no error, but
  // reports unchanged.
  expect(await mine.record('approval_cancel', { approvalId: `approval:${first}` })).toMatchObject({ unchanged: true })

  for (const [args, sentence] of [
    [{}, 'approvalId must be of type string, but got type undefined. Pass approvalId as type string.'],
    [{ approvalId: 'a', taskID: 'b' }, 'taskID is not accepted'],
    [{ approvalId: `orvane://task/${first}` }, 'is a task id, but approvalId takes'],
  ] as const) {
    await expect(mine.text('approval_cancel', args)).rejects.toThrow(sentence)
  }
})

test('every tool that has a name is offered, every approval has its executor, and no text names a tool that is not there', async () => {
  const { root, start } = await openAgentPage()
  const now = new Date().toISOString()
  // A stored row is enough to connect, so this panel session is planted without starting an agent.
  root.db.saveSessionMetadata({
    id: 'chat',
    adapterId: 'a',
    label: 'Ask',
    createdAt: now,
    lastActiveAt: now,
    scope: 'panel',
  })
  const [onTask, inPanel] = [await connectTools(root, await start()), await connectTools(root, 'chat')]
  const offered = async ({ client }: typeof onTask) => (await client.listTools()).tools
  const gitTools = async (caller: typeof onTask) =>
    (await offered(caller)).filter(({ name }) => /^(sync|compose)_/.test(name))
  // With both settings off, not even a session on a task is offered the sync and compose tools.
  expect(await gitTools(onTask)).toEqual([])
  for (const key of ['agents.sync', 'agents.compose']) root.db.setSetting(key, 'true')
  expect(await gitTools(inPanel)).toEqual([])
  // Neither session sees everything: the panel lacks the sync and compose tools, so those are
  // added from the task's session. The lists don't overlap, hence the comparison also catches a
  // name offered twice.
  const tools = [...(await offered(inPanel)), ...(await gitTools(onTask))]
  expect(tools.map(({ name }) => name).sort()).toEqual(workspaceToolNames.toSorted())

  // Compares in both directions: an approval kind without an executor fails, and so does an
  // executor without a kind.
  const executors = createToolFamilies({ channel: 'test' }, root).flatMap((family) => family.executors)
  expect(executors.map(({ kind }) => kind).sort()).toEqual(approvalKinds.toSorted())

  // Refusals and hints name tools too, so the sources are read beside the descriptions.
  const sources = globSync('src/backend/tools/**/*.ts', {
    exclude: ['**/*.test.ts', '**/text/**', '**/transcript-reader/**'],
  })
  const texts = [JSON.stringify(tools), ...sources.map((file) => readFileSync(file, 'utf8'))]
  // The part before the first underscore, such as "task" in "task_get".
  const subjects = new Set(workspaceToolNames.map((name) => name.split('_')[0]))
  const named = new Set(texts.join().match(/\b[a-z]+(_[a-z]+)+\b/g))
  const unknown = [...named.difference(new Set([...workspaceToolNames, 'agent_ms']))]
  // Snake-case words are judged only if they begin like a tool. A text that named "task_remove"
  // would fail if there were no such tool, while a word with an unrelated beginning passes.
  expect(unknown.filter((word) => subjects.has(word.split('_')[0]))).toEqual([])
})

test('while a restart waits, the call of an agent is held, and runs when the restart is off', async () => {
  const { root, start, settled, transcript, agent } = await openAgentPage()
  const sessionId = await start()
  // The session has to be idle before the drain begins, or the counts expected below would not be
  // fixed.
  await settled(sessionId, 'idle', 'initialized')
  const { drain } = root.mcpRestartDrain
  expect(await drain.begin()).toEqual({ outcome: 'drained', activeToolCalls: 0, heldSessions: 1, refusedSessions: 0 })

  const prompt = promptOf({ do: 'call', tool: 'approval_list' }, { do: 'say', text: 'Got {answer}' })
  // Not awaited here, since the turn can't finish while its tool call is held; the promise is
  // awaited after the drain ends.
  const sent = root.agent.sendPrompt(sessionId, { text: prompt })
  // Makes sure the prompt has reached the agent while the drain is still on.
  await vi.waitFor(() => expect(agent.received('session/prompt')).toHaveLength(1))
  const direct = await connectTools(root, sessionId)
  // A client calling directly is told of the restart, whereas the agent's own call ends with the
  // real, empty list once the drain is over.
  await expect(direct.text('approval_list')).rejects.toThrow('Orvane is about to restart')
  await drain.end()
  await sent
  await settled(sessionId, 'unread')
  expect((await transcript(sessionId)).join()).toContain('Got {"total":0}')
})
