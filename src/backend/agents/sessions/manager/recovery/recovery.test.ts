/*
 * Runs the recovery against a test manager with scripted agents, mostly by starting a session,
 * restarting the back end and letting the next one search. Some tests store an Orbiter that never
 * ran and mock the lifecycle's answers, others kill or freeze real processes. The checks look at
 * the live objects, the stored rows, the calls to the inbox and whether the processes still exist.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import { transcriptOf } from '#backend/agents/sessions/chat/testing/test-session.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { SessionInbox } from '../ports/session-inbox.ts'
import { killOrbiter } from '../stopping/direct-kill.ts'
import { noInbox } from '../testing/quiet-ports.ts'
import { openTestManager, scripted, type TestManager } from '../testing/test-manager.ts'
import type { IdentityFailure } from './identity-failures.ts'

const at = '2026-01-01T00:00:00.000Z'
/**
 * This pid lies above the highest one that Linux gives out, 4,194,304, so it can't hit a real
 * process.
 */
const nobody = { pid: 999_999_999, startIdentity: 'linux:00000000-0000-0000-0000-000000000000:1' }

/**
 * Stores a session and its Orbiter without starting either. The install id has to be that of the
 * context, because candidates are listed by it.
 */
function storeOrbiter(
  { db, context }: Pick<TestManager, 'db' | 'context'>,
  sessionId: string,
  incarnationId = 'first',
) {
  db.saveSessionMetadata({ id: sessionId, adapterId: scripted, createdAt: at, lastActiveAt: at, worktreePath: '/' })
  db.insertOrbiterSession({
    sessionId,
    incarnationId,
    endpoint: '/none',
    bearerToken: 'token',
    installId: context.orbiters!.installId,
    orbiter: nobody,
    agent: nobody,
    runtimeRefs: [],
    recovery: { version: 1, state: {} },
    now: at,
  })
}

// Of ten stored sessions `s9` is deleted and skipped, which leaves nine questions. Were the two
// calls not to share a run, there would be more.
test('four at a time look for the agents that were left; one that fails or is deleted holds up no other', async () => {
  const setup = openTestManager({ road: 'Orbiter' })
  const { manager, context } = setup
  for (let index = 0; index < 10; index++) storeOrbiter(setup, `s${index}`)
  context.operations.markDeleted('s9')
  let running = 0
  let most = 0
  const asked: string[] = []
  vi.spyOn(context.orbiters!, 'retireIfDead').mockImplementation(async (id) => {
    asked.push(id)
    most = Math.max(most, ++running)
    // Keeps each call open for a turn of the event loop, so that calls of other workers overlap
    // with it and `most` can rise to 4.
    await new Promise(setImmediate)
    running--
    if (id === 's3') throw new Error('no')
    return 'retired'
  })
  const runs = [manager.recoverOrbiterSessions(), manager.recoverOrbiterSessions()]
  expect(await Promise.all(runs)).toEqual([true, true])
  expect([most, asked.length]).toEqual([4, 9])
  manager.beginShutdown()
  expect(await manager.recoverOrbiterSessions()).toBe(false)
})

test.each(['child', 'Orbiter'] as const)(
  'news that wait for helpers are told when their back end ends (%s)',
  async (road) => {
    const { manager, context, settled, folder, restart } = openTestManager({ road })
    const { sessionId } = await manager.startSession({
      adapterId: scripted,
      worktreePath: folder,
      initialPrompt: 'say hello',
    })
    await settled(sessionId, 'unread')
    manager.markSessionRead(sessionId)
    // The session has just been read, so only the news held back here can make it unseen after the
    // restart.
    context.live.acp.get(sessionId)!.tracker.holdUnread()
    const next = await restart()
    expect(next.db.getSessionMetadata(sessionId)).toMatchObject({ lastState: 'unread', unseen: true })
  },
)

test('a failure that somebody has seen is no news to the next back end; one that came meanwhile is', async () => {
  const { manager, folder, settled, restart } = openTestManager({ road: 'Orbiter' })
  const start = async (initialPrompt: string) =>
    (await manager.startSession({ adapterId: scripted, worktreePath: folder, initialPrompt })).sessionId
  const fail = { do: 'fail', message: 'Overheated' } as const
  const seen = await start(promptOf(fail))
  await settled(seen, 'errored')
  manager.markSessionRead(seen)
  const path = join(folder, 'go on')
  // The agent stays busy until the file exists, which puts its failure after the end of the first
  // back end.
  const failsLater = await start(promptOf({ do: 'wait-for-file', path }, fail))
  await settled(failsLater, 'running')
  const next = await restart()
  writeFileSync(path, '')
  await next.manager.recoverOrbiterSessions()
  await next.settled(failsLater, 'errored')
  const isUnseen = (id: string) => next.manager.findSessionRecord(id)?.unseen
  expect([isUnseen(seen), isUnseen(failsLater)]).toEqual([undefined, true])
})

test('a found session has the name that was stored last, also when its back end was killed right after that', async () => {
  const { manager, folder, restart } = openTestManager({ road: 'Orbiter' })
  const { sessionId } = await manager.startSession({
    adapterId: scripted,
    worktreePath: folder,
    initialPrompt: 'hang',
  })
  const next = await restart('kill')
  // With the first prompt, the name is stored after what the next back end goes on from.
  next.db.updateSessionMetadata(sessionId, { label: 'Mend the cart' })
  await next.manager.recoverOrbiterSessions()
  expect(next.context.live.has(sessionId)).toBe(true)
  expect(next.manager.findSessionRecord(sessionId)).toMatchObject({ label: 'Mend the cart' })
})

test('the agent of a session that was archived right before the back end ended does not work on', async () => {
  const { manager, db, agent, folder, settled, restart } = openTestManager({ road: 'Orbiter' })
  const request = { adapterId: scripted, worktreePath: folder, initialPrompt: promptOf({ do: 'hang' }) }
  const { sessionId } = await manager.startSession(request)
  await settled(sessionId, 'running')
  // Written straight to the database, past the manager, so that the first back end does not end
  // the agent itself.
  db.setSessionArchived(sessionId, true)
  const next = await restart('kill')
  await next.manager.recoverOrbiterSessions()
  const { pid } = agent.log()[0]!
  // Polled, because the search starts the ending of archived Orbiters without waiting for it.
  await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'its end' })
  expect(next.context.live.has(sessionId)).toBe(false)
})

/**
 * Kills in the order given and waits for each end before the next. Callers name the Orbiter first,
 * so it has no chance to see its agent end and record that.
 */
async function switchOff(...pids: number[]) {
  for (const pid of pids) {
    process.kill(pid, 'SIGKILL')
    await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'its end' })
  }
}

test('a question whose agent was switched off with the machine waits for no answer, and the starter hears of it', async () => {
  const stateChanged = vi.fn<SessionInbox['stateChanged']>()
  const setup = openTestManager({ road: 'Orbiter', options: { inbox: { ...noInbox, stateChanged } } })
  const question = promptOf({ do: 'tool', call: { title: 'Look' }, permission: {} })
  const request = { adapterId: scripted, worktreePath: setup.folder, initialPrompt: question }
  const { sessionId: id } = await setup.manager.startSession(request)
  await setup.settled(id, 'waiting')
  const { orbiter } = setup.context.live.acp.get(id)!.orbiterBinding!.record
  const next = await setup.restart('kill')
  await switchOff(orbiter.pid, setup.agent.log()[0]!.pid)
  // Drops the calls made while the session was started, so that only those of the search are
  // counted.
  stateChanged.mockClear()
  await next.manager.recoverOrbiterSessions()
  // Exactly one call: the session was busy when it broke off, and the starter is told so once.
  expect(stateChanged.mock.calls).toEqual([[id, { state: 'terminated', landedQuietly: false }]])
  const read = async () => transcriptOf((await next.manager.getSessionHistory(id)).updates.map(({ update }) => update))
  const settled = ['permission_request', 'permission: abandoned', 'closed process: failed']
  expect((await read()).slice(-3)).toEqual(settled)
  const lastSign = Date.parse(next.db.getSessionUpdates(id).at(-1)!.at)
  onTestFinished(() => void vi.useRealTimers())
  // Only `Date` is faked, so real timers and processes go on. The clock stands an hour after the
  // last stored update when the session is resumed.
  vi.useFakeTimers({ toFake: ['Date'], now: lastSign + 3_600_000, shouldAdvanceTime: true })
  await next.manager.reconnectSession(id)
  expect((await read()).slice(-3)).toEqual(settled)
  const closed = next.db.getSessionUpdates(id).findLast(({ update }) => update.type === 'turn_closed')
  // The closing of the turn is dated one minute after the last sign of life, not the 3,600,000 ms
  // later at which it was resumed.
  expect(Date.parse(closed!.at) - lastSign).toBe(60_000)
})

test('the starter of a session that waited for agents of its own when the machine was switched off hears that it rests', async () => {
  const stateChanged = vi.fn<SessionInbox['stateChanged']>()
  const setup = openTestManager({ road: 'Orbiter', options: { inbox: { ...noInbox, stateChanged } } })
  const { sessionId: id } = await setup.manager.startSession({ adapterId: scripted, worktreePath: setup.folder })
  const session = setup.context.live.acp.get(id)!
  const worker = { taskId: 't', role: 'detached', agent: true, ambient: false, description: 'Look around' } as const
  // With a detached worker in the census the finished turn leaves the session idle, not unread,
  // since it still waits for that worker.
  session.tracker.replaceCensus([worker], Date.now())
  await setup.manager.sendPrompt(id, { text: 'say done' })
  await setup.settled(id, 'idle')
  const { orbiter } = session.orbiterBinding!.record
  const next = await setup.restart()
  await switchOff(orbiter.pid, setup.agent.log()[0]!.pid)
  stateChanged.mockClear()
  await next.manager.recoverOrbiterSessions()
  // The worker is gone with the machine, so the wait is over. The call comes from the branch for a
  // stored state of `unread`, not from the one for broken-off work.
  expect(stateChanged.mock.calls).toEqual([[id, { state: 'unread', landedQuietly: false }]])
})

test('an Orbiter that can not be identified is looked at once more, and then left to the user', async () => {
  // An hour until the recheck keeps the timer from starting a run of its own during the test.
  const setup = openTestManager({ road: 'Orbiter', options: { times: { identityRecheckMs: 3_600_000 } } })
  const { manager, context, db } = setup
  storeOrbiter(setup, 's')
  const unknown = new OrbiterHostError('orbiter-identity-unknown', 'Who is it?', { unproven: 'incarnation' })
  // Both the check for an end and the reattaching have to fail, because an undecided check alone
  // still leads to an attempt to reattach.
  const retire = vi.spyOn(context.orbiters!, 'retireIfDead').mockRejectedValue(unknown)
  const open = vi.spyOn(context.orbiters!, 'open').mockRejectedValue(unknown)
  const look = async () => {
    await manager.recoverOrbiterSessions()
    // A session with a live object is passed over, so the entry has to go before the next look can
    // reach the Orbiter.
    context.live.acp.delete('s')
    return (context.states.read('s').identityFailures as IdentityFailure | undefined)?.phase
  }
  expect([await look(), await look()]).toEqual(['recheck', 'rest'])
  expect(manager.findSessionRecord('s')).toMatchObject({ lastError: { code: 'orbiter_identity_unknown' } })
  retire.mockClear()
  // At rest, the session is skipped before its Orbiter is asked anything.
  await look()
  expect(retire).not.toHaveBeenCalled()

  db.deleteOrbiterSession('s', 'first')
  // A second incarnation is unknown to the noted failure, so the count starts over with `recheck`.
  storeOrbiter(setup, 's', 'second')
  expect(await look()).toBe('recheck')

  // The user knows better.
  retire.mockResolvedValue('retired')
  open.mockRestore()
  // `resumeAnyway` refuses when the process can be read, so the liveness has to be unknown here.
  vi.spyOn(context.orbiters!, 'orbiterLiveness').mockResolvedValue('unknown')
  await manager.resumeAnyway('s')
  expect(retire).toHaveBeenCalledWith('s', { processEndConfirmedByUser: true })
  expect(manager.findSessionRecord('s')).toMatchObject({ state: 'initialized' })
})

// The delays let the stop fall into different stages of the search, from before the first answer
// to after the reattaching. The end must be the same for each.
test.each([0, 5, 20, 60, 150])('a stop %i ms into the search ends the agent that is being found', async (ms) => {
  const first = openTestManager({ road: 'Orbiter' })
  const { sessionId } = await first.manager.startSession({
    adapterId: scripted,
    worktreePath: first.folder,
    initialPrompt: 'hang',
  })
  const { manager, context, db } = await first.restart('kill')
  // Not awaited, so that the stop runs into it.
  const search = manager.recoverOrbiterSessions()
  await sleep(ms)
  await manager.stopSession(sessionId)
  await search
  const { pid } = first.agent.log().find(({ kind }) => kind === 'start')!
  expect([await isProcessAlive(pid), context.live.has(sessionId)]).toEqual([false, false])
  expect(db.getSessionMetadata(sessionId)).toMatchObject({ lastState: 'terminated' })
  expect(manager.findSessionRecord(sessionId)).toMatchObject({ state: 'terminated' })
})

test('agents end with the back end when the user wants that, those of sessions without an object too', async () => {
  const first = openTestManager({ road: 'Orbiter' })
  const start = async ({ manager }: TestManager) =>
    (await manager.startSession({ adapterId: scripted, worktreePath: first.folder, initialPrompt: 'hang' })).sessionId
  const left = await start(first)
  await first.manager.sendPrompt(left, { text: 'say later' })
  // No search is run after this restart, so `left` has an agent but no live object, while `own`
  // below has both.
  const second = await first.restart()
  const { manager, db, context } = second
  const own = await start(second)
  await manager.endOrbitersForShutdown()
  const pids = first.agent.log().flatMap(({ kind, pid }) => (kind === 'start' ? [pid] : []))
  // Two starts in the log, one for each session, and neither process is left.
  expect([pids.length, await Promise.all(pids.map(isProcessAlive))]).toEqual([2, [false, false]])
  expect([context.live.has(own), db.getSessionMetadata(own)?.lastState]).toEqual([false, 'terminated'])
  // The queued prompt outlives the agent and waits for whoever resumes the session.
  expect(db.getSessionPendingPrompts(left).map(({ text }) => text)).toEqual(['say later'])
  await expect(start(second)).rejects.toThrow('Backend is shutting down')
})

test('an Orbiter that no longer answers is killed with its agent, and never one that is out of sight', async () => {
  const { manager, context, db, folder } = openTestManager({ road: 'Orbiter', script: { start: [{ do: 'survive' }] } })
  const { sessionId } = await manager.startSession({ adapterId: scripted, worktreePath: folder })
  const record = db.getOrbiterSession(sessionId)!
  const pids = [record.orbiter.pid, record.agent!.pid]
  // Seen as foreign, the recorded pids may mean other processes here, so neither may be signalled.
  const isForeign = vi.spyOn(context.orbiters!, 'isForeignIncarnation').mockReturnValue(true)
  await killOrbiter(context, record)
  expect(await Promise.all(pids.map(isProcessAlive))).toEqual([true, true])
  isForeign.mockRestore()
  // A stopped process still exists but can't answer, which leaves killing as the only way to end
  // it.
  process.kill(record.orbiter.pid, 'SIGSTOP')
  await killOrbiter(context, record)
  await expect.poll(() => Promise.all(pids.map(isProcessAlive))).toEqual([false, false])
})
