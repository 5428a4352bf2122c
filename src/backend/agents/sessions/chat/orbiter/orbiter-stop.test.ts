/*
 * Checks the two ways a stop of an Orbiter can end: callers who ask together share one stop, and a
 * stop that fails brings out what the agent did in the meantime.
 */
import { expect, test } from 'vitest'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openBackEnd, settled, transcriptOf } from '../test-session.ts'

test('an Orbiter is stopped once, and keeps the queue only when all want that', async () => {
  const { start, database } = openBackEnd({ road: 'Orbiter' })
  const session = await start()
  session.sendPrompt(promptOf({ do: 'hang' }))
  await settled(session, 'running')
  session.sendPrompt('say later')
  const stops = [session.stopOrbiter({ retainQueue: true }), session.stopOrbiter()]
  // The same promise, not just an equal result: the second call joins the running stop and
  // withdraws the wish to keep the queue.
  expect(stops[0]).toBe(stops[1])
  await stops[0]
  expect(session.state).toBe('terminated')
  expect(database.getSessionPendingPrompts('session')).toEqual([])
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
  // The agent is gone already, but its exit waits for the outcome of the stop. Only the rejection
  // turns the state to errored.
  expect(session.state).toBe('running')
  stop.reject(new Error('no answer'))
  await expect(stopping).rejects.toThrow('no answer')
  expect(session.state).toBe('errored')
  expect(transcriptOf(log()).at(-1)).toContain('error: Agent process exited (code 7)')
  await session.detachOrbiter()
})
