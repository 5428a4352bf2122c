/*
 * Follows a prompt that is held because its account is used up, from the stored hold to the moment
 * the agent receives it. The openers bring a chat into that state, and the tests then lower the
 * usage, release the hold by hand, restart the manager or stop the session. What counts is how
 * many prompts the agent has received and which holds remain in the database. After a restart,
 * usage has to be watched anew on the new manager.
 */
import { expect, test, vi } from 'vitest'
import { createLimitObservationStore } from '#backend/agents/launch/usage/limit-observation-store.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { noInbox } from '../testing/quiet-ports.ts'
import { scripted, type TestManager } from '../testing/scripted-manager.ts'
import { openTestManager } from '../testing/test-manager.ts'

function watchUsage({ manager, context: { launching, logger } }: TestManager) {
  return launching.quotaHolds.start({
    sessions: manager.createQuotaHoldPort(),
    history: createLimitObservationStore(() => undefined, logger),
    // This and the probe below give no reading, which leaves the adapter's `fetchUsage` as the
    // source of the usage figures.
    readSessionPlanUsage: async () => ({ reading: null, unreadable: false }),
    probePlanUsage: async () => null,
  })
}

/** A chat whose account is used up, with one prompt that waits. */
async function openHeldChat(road: 'child' | 'Orbiter', inbox = noInbox) {
  // An object, so that a test can change the figure later and the next fetch sees it: 100 is used
  // up, 0 is free again.
  const plan = { usedPct: 100 }
  const fetchUsage = async () => {
    // The reset lies an hour ahead of each fetch, so no test gets there by the clock. A hold ends
    // by a lower figure or by a release.
    const windows = [{ kind: '5h', usedPct: plan.usedPct, resetAt: Date.now() + 3_600_000 }]
    return { snapshot: { adapterId: scripted, fetchedAt: Date.now(), windows }, error: null }
  }
  const t = openTestManager({ road, adapter: { fetchUsage }, options: { inbox } })
  const { sessionId: id } = await t.manager.startSession({ adapterId: scripted, worktreePath: t.folder })
  // The usage must be known before the prompt is sent, or the prompt would go straight to the
  // agent.
  await watchUsage(t).refreshUsageNow({ adapterId: scripted, accountId: null })
  await t.manager.sendPrompt(id, { text: 'Wait for me' })
  // The hold has to be in the database before a test restarts the manager, since the next one has
  // nothing else to find it by.
  await waitUntil(() => t.db.getQuotaHeldSessions().length, { what: 'the stored hold' })
  const prompts = () => t.agent.received('session/prompt')
  expect(prompts()).toEqual([])
  return { ...t, id, plan, prompts }
}

test.each(['child', 'Orbiter'] as const)(
  'a held prompt goes once at the reset, across a restart (%s)',
  async (road) => {
    const t = await openHeldChat(road)
    const next = await t.restart('kill')
    // Lowered before the new watch starts, so that its readings already show a free account.
    t.plan.usedPct = 0
    watchUsage(next)
    await next.manager.recoverOrbiterSessions()
    await waitUntil(() => t.prompts().length, { what: 'the prompt' })
    await next.settled(t.id, 'unread', 'idle')
    // Counted after the turn has settled. The count spans both managers, so 1 means that the
    // restart neither lost the prompt nor sent it twice.
    expect([t.prompts().length, next.db.getQuotaHeldSessions()]).toEqual([1, []])
  },
)

/** A chat whose prompt must wait even after the reset, since others are at work. `goOn` makes room for it. */
async function openInLine() {
  const turns: (() => unknown)[] = []
  let hasRoom = false
  // `push` returns the new length, which is at least 1, so the comparison is false: without room
  // the callback is stored and the answer is no.
  const begin = (_id: string, _kind: string, onTurn: () => unknown) => hasRoom || turns.push(onTurn) === 0
  const waitsFor = () => (turns.length > 0 && !hasRoom ? 'Others are at work.' : undefined)
  const t = await openHeldChat('child', { ...noInbox, turns: { ...noInbox.turns, begin, waitsFor } })
  const next = await t.restart('kill')
  t.plan.usedPct = 0
  await watchUsage(next).refreshUsageNow({ adapterId: scripted, accountId: null })
  await waitUntil(() => turns.length, { what: 'the question for room' })
  async function goOn() {
    // Room is made before the callback runs, because a further question to `begin` would otherwise
    // put the session in line again.
    hasRoom = true
    await turns[0]!()
  }
  // `next` is spread last, so that the manager and database are those after the restart, while
  // `id` and `prompts` still come from the first opening.
  return { ...t, ...next, goOn, record: () => next.manager.findSessionRecord(t.id) }
}

test.each([
  { when: 'there is room for its agent', isWanted: false },
  { when: 'the person writes on', isWanted: true },
])('after the reset a held prompt waits, and says so, until $when', async ({ isWanted }) => {
  const { id, db, manager, prompts, record, goOn } = await openInLine()
  expect(record()).toMatchObject({ state: 'disconnected', launchObstacles: [{ reason: 'Others are at work.' }] })
  // The hold stays stored while the session is in line, and goes once the prompt has been sent.
  expect(db.getQuotaHeldSessions()).toHaveLength(1)
  await (isWanted ? manager.sendPrompt(id, { text: 'Now' }) : goOn())
  await waitUntil(() => prompts().length, { what: 'the prompt' })
  expect(db.getQuotaHeldSessions()).toEqual([])
})

test('a session that is stopped while it waits for room stays stopped', async () => {
  const { id, manager, record, goOn } = await openInLine()
  await manager.stopSession(id)
  // The stored callback outlives the stop. Calling it late must not start the agent again.
  await goOn()
  expect(record()).toMatchObject({ state: 'terminated' })
})

test('the person can send a held prompt although its account is used up', async () => {
  const t = await openHeldChat('child')
  // The figure is still 100 here, so the release itself sends the prompt and not a change in
  // usage.
  await t.context.launching.quotaHolds.releaseSession(t.id, 'manual')
  expect(await waitUntil(() => t.prompts().length, { what: 'the prompt' })).toBe(1)
})

test('a held prompt still goes when its agent could not be started at first', async () => {
  const t = await openHeldChat('child')
  const next = await t.restart('kill')
  watchUsage(next)
  const { chat, launching } = next.context
  // Replaced for one launch: the first release fails to start the agent and leaves the prompt
  // unsent, the second uses the real command and sends it.
  vi.spyOn(chat.launchCommands, 'buildLaunchCommand').mockReturnValueOnce({
    command: `${t.folder}/none`,
    args: [],
    env: {},
  } as never)
  await launching.quotaHolds.releaseSession(t.id, 'manual')
  expect([next.manager.findSessionRecord(t.id)?.state, t.prompts()]).toEqual(['errored', []])
  await launching.quotaHolds.releaseSession(t.id, 'manual')
  expect(await waitUntil(() => t.prompts().length, { what: 'the prompt' })).toBe(1)
})

test('a usage reset starts no agent that a person has stopped, nor one of an archived task', async () => {
  const { manager, db, folder } = openTestManager()
  const { id: taskId } = db.createTask({ name: 'Doors', prompt: 'Mend them' })
  const { sessionId: id } = await manager.startSession({ adapterId: scripted, worktreePath: folder, taskId })
  await manager.stopSession(id)
  // Written straight into the database, so the session has a held prompt without any usage having
  // been read.
  db.replaceSessionPendingPrompts(id, [{ promptId: 'p', position: 0, text: 'Go', quotaHold: { releaseAt: 1 } }])
  const port = manager.createQuotaHoldPort()
  expect(port.isResumableDormant(id)).toBe(false)
  // Changing the last state alone turns the answer to true, so the stop was what prevented it.
  // Archiving the task then turns it back.
  db.updateSessionMetadata(id, { lastState: 'idle' })
  expect(port.isResumableDormant(id)).toBe(true)
  db.archiveTask(taskId)
  expect(port.isResumableDormant(id)).toBe(false)
})

test('a prompt that waits in a folder which is no longer trusted keeps no other agent of its account waiting', async () => {
  const t = await openHeldChat('child')
  const next = await t.restart('kill')
  const { manager, db } = next
  using elsewhere = temporaryFolder()
  db.addFsResource({ kind: 'folder', path: t.folder, name: 'Doors' })
  t.plan.usedPct = 0
  await watchUsage(next).refreshUsageNow({ adapterId: scripted, accountId: null })
  const { sessionId } = await manager.startSession({ adapterId: scripted, worktreePath: elsewhere.path })
  await manager.sendPrompt(sessionId, { text: 'Another' })
  await waitUntil(() => t.prompts().length, { what: 'the prompt' })
  // The first prompt is still pending, so the one that the agent received must be "Another".
  expect(db.getSessionPendingPrompts(t.id)).toMatchObject([{ text: 'Wait for me' }])
})
