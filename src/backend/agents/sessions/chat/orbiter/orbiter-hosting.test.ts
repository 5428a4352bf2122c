/*
 * Runs sessions against a scripted agent in an Orbiter and checks what the session state, the
 * transcript and the stored queue show after a stop, a failed stop or an exit. Where a stop has to
 * stay open, the binding's `stop` gives way to a promise that the test rejects by hand, so the
 * agent can go on working meanwhile. The two tables call one function each, with a bare session
 * and made-up answers.
 */
import { expect, test, vi } from 'vitest'
import type { OrbiterAgentBinding } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { WorkspaceMcp } from '../session-services.ts'
import { openBackEnd, settled, transcriptOf } from '../testing/test-session.ts'
import { pointReattachedMcpUpstream } from './mcp-forwarder.ts'
import { orbiterStartupSession } from './orbiter-hosting.ts'

test('an Orbiter is stopped once, and keeps the queue only when all want that', async () => {
  const { start, database } = openBackEnd({ road: 'Orbiter' })
  const session = await start()
  session.sendPrompt(promptOf({ do: 'hang' }))
  await settled(session, 'running')
  session.sendPrompt('say later')
  // Both calls come before the first stop can finish, so the second joins it. Its `retainQueue`
  // defaults to false and overrules the first caller's true, which is why the waiting prompt is
  // gone at the end.
  const stops = [session.stopOrbiter({ retainQueue: true }), session.stopOrbiter()]
  expect(stops[0]).toBe(stops[1])
  await stops[0]
  expect(session.state).toBe('terminated')
  expect(database.getSessionPendingPrompts('session')).toEqual([])
})

test('what waited for the end of a turn is sent although a stop was tried meanwhile', async () => {
  const { start, agent } = openBackEnd({ road: 'Orbiter' })
  const session = await start()
  const stop = Promise.withResolvers<void>()
  vi.spyOn(session.orbiterBinding!, 'stop').mockReturnValueOnce(stop.promise)
  session.sendPrompt(promptOf({ do: 'wait', ms: 50 }))
  await settled(session, 'running')
  session.sendPrompt('say later')
  const stopping = session.stopOrbiter({ retainQueue: true })
  // By now the 50 ms turn is over and the queue has had its chance to send, yet the agent has
  // still seen one prompt: an open stop holds the second back.
  await session.promptChain
  expect(agent.received('session/prompt')).toHaveLength(1)
  stop.reject(new Error('no answer'))
  await expect(stopping).rejects.toThrow('no answer')
  await waitUntil(() => agent.received('session/prompt').length === 2, { what: 'the next prompt' })
})

test('what an agent does while its stop fails is told afterwards', async () => {
  const { start, log } = openBackEnd({ road: 'Orbiter' })
  const session = await start()
  const stop = Promise.withResolvers<void>()
  session.orbiterBinding!.stop = () => stop.promise
  session.sendPrompt(promptOf({ do: 'wait', ms: 50 }, { do: 'die', code: 7 }))
  await settled(session, 'running')
  const stopping = session.stopOrbiter()
  await waitUntil(() => session.orbiterAgentExited, { what: 'the exit' })
  // The exit is only held while the stop is undecided, so the state must not change before the
  // rejection.
  expect(session.state).toBe('running')
  stop.reject(new Error('no answer'))
  await expect(stopping).rejects.toThrow('no answer')
  expect(session.state).toBe('errored')
  expect(transcriptOf(log()).at(-1)).toContain('error: Agent process exited (code 7)')
  // `stop` stays replaced on this binding, so the test lets go of the Orbiter by detaching.
  await session.detachOrbiter()
})

test.each([
  ['stays parked while the drain lasts', [true, true], [null], true],
  ['is pointed at the port when the drain ends meanwhile', [true, false], [null, 80], false],
  ['is pointed at the port without a drain', [false], [80], false],
])('the forwarder of an agent that is found again %s', async (_name, parked, upstreams, staysParked) => {
  const session = openBackEnd({ road: 'Orbiter' }).create()
  // Each call uses up one answer, so the lists also fix how often the drain is asked about: [true,
  // false] means parked at first and free after the forwarder was set to null, which gives null
  // and then 80.
  const workspaceMcp = { isParkedForDrain: () => parked.shift()! } as unknown as WorkspaceMcp
  Object.assign(session.services, { workspaceMcp })
  const seen: (number | null)[] = []
  const binding = { setMcpUpstream: async (port: number | null) => void seen.push(port) } as OrbiterAgentBinding
  await expect(pointReattachedMcpUpstream(session, binding, 80)).resolves.toBe(staysParked)
  expect(seen).toEqual(upstreams)
})

test('an agent that said more than can be kept is stopped with these words', async () => {
  const { start, log } = openBackEnd({ road: 'Orbiter' })
  const session = await start()
  session.orbiterPauseReason = 'record-too-large'
  session.sendPrompt(promptOf({ do: 'die', code: 1 }))
  await settled(session, 'errored')
  expect(transcriptOf(log()).at(-1)).toContain('wrote a message larger than Orvane can keep, so Orvane stopped it.')
})

// A fork whose id is the number 5 is malformed and names nothing, while a load that answers {}
// falls back to the id in the request.
test.each([
  ['session/fork', { sessionId: 5 }, undefined],
  ['session/fork', { sessionId: 'copy' }, 'copy'],
  ['session/load', {}, 'asked'],
  ['session/new', { sessionId: 'new' }, 'new'],
])('the answer to %s names its conversation: %j', (method, answer, sessionId) => {
  const session = openBackEnd().create()
  const opened = orbiterStartupSession(session, { method, params: { sessionId: 'asked' } }, answer)
  expect(opened?.sessionId).toBe(sessionId)
})
