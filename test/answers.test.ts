import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClientAt } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test.each(['restart', 'kill'] as const)(
  'an answer in the first moment after a %s reaches the agent, once',
  async (end) => {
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
    const find = async (type: string) => (await updates()).find((update) => update.type === type)
    await expect.poll(() => find('permission_request'), { timeout: 60_000 }).toBeDefined()
    const request = (await find('permission_request')) as { requestId: string; options: { optionId: string }[] }
    const answer = () =>
      agent.answerRequest(sessionId, request.requestId, { kind: 'permission', optionId: request.options[0]!.optionId })

    if (end === 'kill') await server.kill()
    await server.restart()
    const outcomes = await Promise.all([answer(), answer()])
    console.log(outcomes)
    expect(outcomes.toSorted()).toEqual(['already-decided', 'answered'])
    await expect.poll(() => find('turn_complete'), { timeout: 60_000 }).toBeDefined()
    expect((await updates()).filter(({ type }) => type === 'permission_resolved')).toHaveLength(1)
    expect(await answer()).toBe('already-decided')
  },
)
