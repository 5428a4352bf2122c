/*
 * Drives the external sessions by posting hook events to a test server and then looks at the list
 * and the stored rows. `open` builds the ground with one task, and its helpers all speak of the
 * conversation `c` unless told otherwise. Time is not waited for: the sweep is handed a moment one
 * day ahead, which is beyond the limits it applies to quiet sessions.
 */
import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { openHookGround } from '../testing/test-hook-server.ts'

const day = 24 * 60 * 60_000
const at = '2026-01-01T00:00:00.000Z'

async function open(members = {}) {
  const ground = openHookGround(members)
  const { external, post, server } = await ground.start()
  const report = (event: string, more = {}) =>
    post({ providerId: 'agent', event, sessionId: 'c', cwd: '/work/app', ...more })
  // Nothing is reported as owned, so a session missing from the list is missing for another
  // reason.
  const list = () => external.listSessions({ isOwned: () => false })
  // Stores a row whose resume handle is the reported conversation, which is what lets a hook for
  // `c` be matched to it.
  const addOwned = (id: string, more = {}) =>
    ground.db.saveSessionMetadata({
      id,
      adapterId: 'agent',
      resumeHandle: 'c',
      taskId: 'task',
      createdAt: at,
      lastActiveAt: at,
      ...more,
    })
  ground.addTasks('task')
  return { ...ground, external, server, report, list, addOwned }
}

test('a conversation outside is one session that follows its hooks, survives a restart and ends resumable', async () => {
  const { report, list, start, db } = await open()
  const states = []
  for (const event of ['SessionStart', 'UserPromptSubmit', 'PermissionRequest', 'PostToolUse', 'Stop']) {
    await report(event)
    // Spreads the whole list, so a second session for the same conversation would add extra states
    // and fail the comparison below.
    states.push(...list().map(({ state }) => state))
  }
  expect(states).toEqual(['idle', 'running', 'waiting', 'running', 'unread'])
  const { id } = list()[0]!
  expect(list()).toMatchObject([{ external: true, externalSessionId: 'c', label: 'Agent · app', unseen: true }])

  // The second start shares the database but begins with an empty memory, so what `restore` finds
  // can come only from stored rows.
  const { external: next } = await start()
  next.restore()
  expect(next.getExternalSession('agent', 'c')).toMatchObject({ id, unseen: true })
  // No pid was ever reported, so the session is judged by its silence: 24 hours is more than the
  // 12 allowed.
  next.sweepExternalSessions(Date.now() + day)
  expect(next.getExternalSession('agent', 'c')).toBeUndefined()
  expect(db.getSessionMetadata(id)).toMatchObject({ resumeHandle: 'c', hasMessages: true })
  expect(db.getSessionMetadata(id)?.platformSessionId).toBeUndefined()
})

test('a session in which nothing was said goes with its process; one with a living process stays however idle', async () => {
  const { report, list, external, db } = await open()
  // `spawnSync` returns after the child has exited, so this pid belongs to a finished process,
  // while `process.pid` below is the running test itself.
  await report('SessionStart', { pid: spawnSync(process.execPath, ['-e', '']).pid })
  await report('SessionStart', { sessionId: 'alive', pid: process.pid })
  external.sweepExternalSessions(Date.now() + day)
  expect(list()).toMatchObject([{ externalSessionId: 'alive' }])
  // The dead session is not just unlisted: its row is deleted, as there is nothing in it to
  // resume.
  expect(db.getAllSessionMetadata()).toHaveLength(1)
})

test("a task's session that is resumed outside keeps its id, and is never deleted for having been quiet there", async () => {
  const { report, list, addOwned, external, db } = await open()
  addOwned('own')
  await report('SessionStart')
  expect(list()).toMatchObject([{ id: 'own', taskId: 'task' }])
  external.sweepExternalSessions(Date.now() + day)
  expect(db.getSessionMetadata('own')).toMatchObject({ resumeHandle: 'c', taskId: 'task' })
})

test('a conversation that is resumed outside and taken over before anything new is said in it goes on', async () => {
  const { report, list, external, db } = await open()
  // The state stays `idle` after this event; the `resume` source alone makes the conversation
  // count as having messages.
  await report('SessionStart', { source: 'resume' })
  const { id } = list()[0]!
  external.releaseToAgent(id)
  expect(db.getSessionMetadata(id)).toMatchObject({ resumeHandle: 'c', hasMessages: true })
})

test('sessions of two stores that hold the same id are both left alone', async () => {
  // With a conversation store, equal ids in scopes `a` and `b` may be different conversations, so
  // neither row is taken and a new id is made.
  const { report, list, addOwned } = await open({ conversationStore: () => '/store' })
  addOwned('one', { conversationScope: 'a' })
  addOwned('two', { conversationScope: 'b' })
  await report('SessionStart')
  expect(['one', 'two']).not.toContain(list()[0]!.id)
})

test('neither the last hooks of a stopped agent, nor those of a deleted session, list a session', async () => {
  const { report, list, external } = await open()
  const undo = external.suppress([{ adapterId: 'agent', conversationId: 'c' }])
  await report('Stop')
  expect(list()).toEqual([])
  undo()
  await report('Stop')
  // The claimed session stays known but hidden, so the next hook meets it instead of creating a
  // new one.
  external.claimSession(list()[0]!.id)
  await report('UserPromptSubmit')
  expect(list()).toEqual([])
})

test('twins are folded into the session that takes their conversation', async () => {
  const { report, list, server, addOwned, db } = await open()
  await report('UserPromptSubmit')
  addOwned('owner', { resumeHandle: 'earlier' })
  const fold = () => server.foldContinuedConversation('agent', 'c', { orvaneSessionId: 'owner', taskId: 'task' })
  // The first fold meets a session in memory and returns its status; the second finds just a
  // stored row, returns undefined, and still removes it.
  expect(fold()).toEqual({ waiting: false, openPrompts: [] })
  addOwned('stored twin', { resumeHandle: '', platformSessionId: 'c' })
  expect(fold()).toBeUndefined()
  expect(list()).toEqual([])
  expect(db.getAllSessionMetadata().map(({ id }) => id)).toEqual(['owner'])
})
