/*
 * Checks, on a complete back end, how sessions that other agents start or prompt queue for a
 * limited number of places. Each helper works until a file with its name appears in the scratch
 * folder, so the test decides when a place comes free. State and obstacles are polled from the
 * session records, and the steps build on each other: fill the places, queue three more, then free
 * places one at a time.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { maxUnattendedAgents } from '#backend/agents/unattended/unattended-queue.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openTaskPage, scriptedAdapterId as adapterId, until } from '../handlers/tasks/testing/task-page.ts'

async function openHelpers() {
  const { root, prepare, folder } = await openTaskPage()
  const { place, taskId } = await prepare('Doors')
  const origin = { kind: 'session', sessionId: crypto.randomUUID(), via: 'session_start' } as const
  const workUntil = (name: string) => promptOf({ do: 'wait-for-file', path: join(folder, name) })
  /** Notes a session that another agent has started. */
  function start(name: string): string {
    const sessionId = crypto.randomUUID()
    const request = { sessionId, adapterId, taskId, worktreePath: place.worktreePath, initialPrompt: workUntil(name) }
    // Not awaited: the id goes back at once, and the test follows the session through its record.
    void root.agent.startSession({ ...request, initialPromptOrigin: origin })
    return sessionId
  }
  const record = (id: string) => root.agent.findSessionRecord(id)
  return {
    root,
    start,
    origin,
    workUntil,
    finish: (name: string) => writeFileSync(join(folder, name), ''),
    stateOf: (id: string) => record(id)?.state,
    obstaclesOf: (id: string) => record(id)?.launchObstacles?.map(({ fact }) => fact),
  }
}

test('agents that others start or prompt share the places of all that work by themselves; a person waits for none', async () => {
  const { root, start, finish, stateOf, obstaclesOf, origin, workUntil } = await openHelpers()
  const first = Array.from({ length: maxUnattendedAgents }, (_, at) => start(`helper ${at}`))
  await until(() => first.every((id) => stateOf(id) === 'running'))
  const [next, wanted, last] = ['next', 'wanted', 'last'].map(start) as [string, string, string]
  await until(() => [next, wanted, last].every((id) => obstaclesOf(id)?.includes('turn')))

  // This prompt carries no origin, so it counts as a person's and runs although every place is
  // taken.
  await root.agent.sendPrompt(wanted, { text: 'say hello' })
  await until(() => stateOf(wanted) === 'running')
  expect([next, last].map(stateOf)).toEqual(['spawning', 'spawning'])
  finish('helper 0')
  // The freed place goes to the session that queued first, so 'last' keeps its 'turn' obstacle.
  await until(() => stateOf(next) === 'running')
  expect([obstaclesOf(next), obstaclesOf(last)]).toEqual([undefined, ['turn']])

  // One that rests gets a prompt of another agent in its turn, too.
  await until(() => stateOf(first[0]!) === 'unread')
  await root.agent.sendPrompt(first[0]!, { text: workUntil('more'), origin, afterTurn: true })
  await until(() => obstaclesOf(first[0]!)?.includes('turn'))
  expect(stateOf(first[0]!)).not.toBe('running')
  // 'last' queued before this prompt did. Without stopping it, the next free place would be its
  // own.
  await root.agent.stopSession(last)
  finish('helper 1')
  await until(() => stateOf(first[0]!) === 'running')
  expect(obstaclesOf(last)).toBeUndefined()
})
