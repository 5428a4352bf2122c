/*
 * Runs a manager with a scripted agent through restarts, lost links and killed processes, and
 * checks what must outlast them: the numbering of transcripts, the order of prompts, and the one
 * agent of a session. A test starts a session, calls `restart()` for a second manager that knows
 * the same stored sessions, and acts on that one. The log of the first manager's agent counts
 * starts across all the restarts, so it shows whether an agent was taken up again or started anew.
 */
import { expect, test } from 'vitest'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openTestManager, scripted, transcript, type TestManager } from './testing/test-manager.ts'

test.each(['child', 'Orbiter'] as const)(
  'a session whose agent is a %s goes on after restarts in the numbering of its transcript',
  async (road) => {
    const first = openTestManager({ road })
    const { sessionId, promptDelivered } = await first.manager.startSession({
      adapterId: scripted,
      worktreePath: first.folder,
      initialPrompt: 'say one',
    })
    expect(promptDelivered).toBe(true)
    await first.settled(sessionId, 'unread')

    // The second round restarts a manager that was itself a restart, so a numbering that holds for
    // one restart alone would fail here.
    let current: TestManager = first
    const epochs = []
    for (const word of ['two', 'three']) {
      current = await current.restart()
      const { db, frames, manager } = current
      await manager.recoverOrbiterSessions()
      const storedBefore = db.getSessionUpdates(sessionId).length
      await manager.sendPrompt(sessionId, { text: promptOf({ do: 'say', text: word }) })
      await waitUntil(() => transcript(current, sessionId).includes(`agent: ${word}`), { what: word })
      await current.settled(sessionId, 'unread')
      // With 5 updates stored before the prompt, the frames must be numbered 6, 7, 8 and so on: no
      // gap, no repeat, and no fresh count from 1.
      expect(frames.map(({ seq }) => seq)).toEqual(frames.map((_, index) => storedBefore + index + 1))
      // One epoch for all frames, equal to the id of the stored log; the check after the loop adds
      // that a restart doesn't change it.
      expect(new Set(frames.map(({ epoch }) => epoch))).toEqual(new Set([db.getSessionUpdateLogId(sessionId)]))
      epochs.push(frames[0]!.epoch)
    }
    expect(epochs[1]).toBe(epochs[0])
    // A child ends with its back end, so the first start and two restarts make 3. Behind an
    // Orbiter the same process goes on, which leaves 1.
    expect(first.agent.log().filter(({ kind }) => kind === 'start')).toHaveLength(road === 'child' ? 3 : 1)
  },
)

test('an agent that lost its link, or works on without a back end, is never started a second time', async () => {
  const first = openTestManager({ road: 'Orbiter' })
  const { manager, context, folder, agent } = first
  const { sessionId } = await manager.startSession({ adapterId: scripted, worktreePath: folder })
  const before = context.live.acp.get(sessionId)!
  before.orbiterBinding!.connection.close()
  // The old object may still call itself ready, so the wait also asks for a different one.
  await waitUntil(() => context.live.acp.get(sessionId)?.ready && context.live.acp.get(sessionId) !== before, {
    what: 'a new object',
  })

  const second = await first.restart('kill')
  // The person is faster than the search for agents.
  await second.manager.sendPrompt(sessionId, { text: 'say here' })
  await second.settled(sessionId, 'unread')
  expect(transcript(second, sessionId)).toContain('agent: here')
  // Still the start from the beginning: neither the closed link nor the killed back end led to
  // another.
  expect(agent.log().filter(({ kind }) => kind === 'start')).toHaveLength(1)
})

test('prompts that wake a session together are all sent, in their order', async () => {
  const first = openTestManager()
  const { sessionId } = await first.manager.startSession({ adapterId: scripted, worktreePath: first.folder })
  const second = await first.restart()
  // Sent without waiting for one another, while the session has no running agent.
  await Promise.all(['say one', 'say two', 'say three'].map((text) => second.manager.sendPrompt(sessionId, { text })))
  const said = () => transcript(second, sessionId).filter((line) => line.startsWith('user:'))
  await waitUntil(() => said().join().includes('three'), { what: 'the last prompt' })
  // Picks out the words alone, so the check holds however the prompts are spread over lines.
  expect(
    said()
      .join('\n')
      .match(/one|two|three/g),
  ).toEqual(['one', 'two', 'three'])
  // One start before the restart and one for the waking. If each prompt woke the session by
  // itself, there would be 4.
  expect(first.agent.log().filter(({ kind }) => kind === 'start')).toHaveLength(2)
})

test('nobody is asked any more for an agent that died together with its Orbiter, and what it was still to get is kept', async () => {
  const test = openTestManager({ road: 'Orbiter' })
  const { manager, db, folder, settled } = test
  const { sessionId } = await manager.startSession({ adapterId: scripted, worktreePath: folder })
  // The edit asks for permission and gets no answer, so the turn stays open and the next prompt
  // has to queue.
  await manager.sendPrompt(sessionId, { text: promptOf({ do: 'edit', path: 'a.txt', text: 'a', permission: {} }) })
  await settled(sessionId, 'waiting')
  await manager.sendPrompt(sessionId, { text: 'say next' })
  const { orbiter, agent } = db.getOrbiterSession(sessionId)!
  for (const { pid } of [orbiter, agent!]) process.kill(pid, 'SIGKILL')

  const readUpdates = async () => (await manager.getSessionHistory(sessionId)).updates.map(({ update }) => update)
  // The deaths are noticed some time after the kill, hence the polling.
  await expect
    .poll(readUpdates)
    .toContainEqual(expect.objectContaining({ type: 'permission_resolved', outcome: 'abandoned' }))
  expect(manager.findSessionRecord(sessionId)?.state).toBe('disconnected')
  await manager.reconnectSession(sessionId)
  // The prompt isn't sent again here; it must come from the queue that was kept.
  await waitUntil(() => transcript(test, sessionId).includes('agent: next'), { what: 'the queued prompt' })
})
