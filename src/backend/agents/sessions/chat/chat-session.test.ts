import { expect, test } from 'vitest'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openBackEnd, settled, transcriptOf, type Road } from './test-session.ts'

test.each<Road>(['child', 'Orbiter'])('a conversation with an agent in a %s', async (road) => {
  const { start, log } = openBackEnd({ road })
  const session = await start()
  expect(session.state).toBe('initialized')
  const prompt = promptOf({ do: 'say', text: 'Hello there.' }, { do: 'tool', call: { title: 'Look' }, permission: {} })
  session.sendPrompt(prompt)
  await settled(session, 'waiting')
  const { pendingRequests: [request] = [] } = session.toRecord()
  expect(request).toMatchObject({ kind: 'permission', title: 'Look' })
  expect(session.resolvePermission(request!.requestId, 'allow')).toBe(true)
  expect(session.resolvePermission(request!.requestId, 'allow')).toBe(false)
  await settled(session, 'unread')
  expect(transcriptOf(log())).toEqual([])
})
