/*
 * Restarts the server while an agent waits for a permission, then sends the same answer twice at
 * once. The replies tell which of the two counted, and the history of the session shows that the
 * turn went on to its end with a single decision in it. The request is read before the restart and
 * answered after it, so its id has to outlive the process.
 */
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClientAt } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('an answer in the first moment after a restart reaches the agent, once', async () => {
  using repository = await createRepository()
  using scripted = scriptedAgent({})
  await using server = await startServer()
  const { agent, app } = await pageClientAt(server.signInAddress)
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  await app.addTrustedFolder(repository.path)
  const { sessionId } = await agent.startSession({
    adapterId: 'custom:a',
    worktreePath: repository.path,
    initialPrompt: promptOf({ do: 'tool', call: { title: 'Look' }, permission: {} }, { do: 'say', text: 'Done' }),
  })
  const updates = async () => (await agent.getSessionHistory(sessionId)).updates.map(({ update }) => update)
  const asked = async () => (await updates()).find((update) => update.type === 'permission_request')
  await expect.poll(asked, { timeout: 60_000 }).toBeDefined()
  const { requestId, options } = (await asked())!
  const answer = () => agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId: options[0]!.optionId })

  // Nothing waits between the restart and the answers. A poll here would let the agent come back
  // first, and the moment in question would be missed.
  await server.restart()
  // From two windows.
  expect((await Promise.all([answer(), answer()])).toSorted()).toEqual(['already-decided', 'answered'])
  await expect.poll(async () => (await updates()).at(-1)?.type, { timeout: 60_000 }).toBe('turn_complete')
  // Two answers came in, but the second left no update of its own.
  expect((await updates()).filter(({ type }) => type === 'permission_resolved')).toHaveLength(1)
  // A repeat after the turn has ended is told the same as the slower window, whereas an unknown
  // request id is an error.
  expect(await answer()).toBe('already-decided')
  await expect(agent.answerRequest(sessionId, 'other', { kind: 'permission', optionId: 'a' })).rejects.toThrow(
    'A no longer waits for this answer.',
  )
})
