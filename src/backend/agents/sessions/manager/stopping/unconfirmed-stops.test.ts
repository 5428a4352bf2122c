/*
 * Checks with real processes what becomes of a session whose Orbiter is gone while its agent may
 * still run. The first four tests begin with `leaveAgentBehind`, which completes one turn, kills
 * the Orbiter and hands on the agent's pid. They then expect refusals for as long as that agent
 * lives, and a usable or ended session once it is gone. The last test writes its rows by hand
 * instead, because it needs a pid that now belongs to another program.
 */
import { expect, test } from 'vitest'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import { isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { openTestManager, scripted, transcript, type TestManager } from '../testing/test-manager.ts'

const starts = ({ agent }: { agent: ReturnType<typeof openTestManager>['agent'] }) =>
  agent.log().filter(({ kind }) => kind === 'start')

/** A session whose Orbiter was killed, while its agent goes on. */
async function leaveAgentBehind({ isDeaf = true } = {}) {
  // Only the deaf agent gets the step that keeps it alive past its Orbiter; with an empty script
  // it ends by itself.
  const script = { start: isDeaf ? [{ do: 'survive' as const }] : [] }
  // An agent that isn't deaf follows its Orbiter, on a busy machine after a while.
  const options = isDeaf ? {} : { times: { agentFollowMs: 60_000 } }
  const setup = openTestManager({ road: 'Orbiter', script, options })
  const { manager, db, folder, settled } = setup
  const { sessionId } = await manager.startSession({
    adapterId: scripted,
    worktreePath: folder,
    initialPrompt: 'say one',
  })
  // The first turn has to be over before the kill, so that there is a conversation to go on with
  // and a ledger row that names the agent.
  await settled(sessionId, 'unread')
  const { orbiter, agent } = db.getOrbiterSession(sessionId)!
  // SIGKILL cannot be caught, so the Orbiter gets no chance to end its agent or to report
  // anything.
  process.kill(orbiter.pid, 'SIGKILL')
  return { ...setup, sessionId, agentPid: agent!.pid }
}

const lastErrorOf = ({ manager }: Pick<TestManager, 'manager'>, id: string) => manager.findSessionRecord(id)?.lastError

test('a conversation gets no second agent while the first one lives without its Orbiter', async () => {
  const first = await leaveAgentBehind()
  const { manager, sessionId, agentPid, settled, db } = first
  // The manager notices the loss on its own time, so the calls below wait until the error is
  // stored.
  await waitUntil(() => lastErrorOf(first, sessionId)?.code === 'previous_process_running', { what: 'the error' })
  const message = `Another Scripted agent is still running this conversation. Close it, then try again. Process ID: ${agentPid}.`
  const refusal = { code: 'previous_process_running', message }
  await expect(manager.reconnectSession(sessionId)).rejects.toMatchObject(refusal)
  await expect(manager.sendPrompt(sessionId, { text: 'say two' })).rejects.toMatchObject(refusal)
  // This way out is refused for a different reason: it is meant for a process that cannot be read,
  // and this one is known to run.
  await expect(manager.resumeAnyway(sessionId)).rejects.toThrow('Only a session whose earlier process cannot be read')
  await expect(manager.stopSession(sessionId)).rejects.toMatchObject(refusal)
  // None of the refused calls ended the agent or started another; the single start is that of the
  // first turn.
  expect([await isProcessAlive(agentPid), starts(first).length]).toEqual([true, 1])

  process.kill(agentPid, 'SIGKILL')
  // `process.kill` returns before the process is gone, and a prompt sent too early would still be
  // refused.
  await waitUntil(async () => !(await isProcessAlive(agentPid)), { what: 'the end of the agent' })
  await manager.sendPrompt(sessionId, { text: 'say two' })
  await settled(sessionId, 'unread')
  expect(transcript({ db }, sessionId)).toContain('agent: two')
  expect(starts(first)).toHaveLength(2)
})

test('a stop that comes right after the end of the Orbiter is no more believed than a later one', async () => {
  const first = await leaveAgentBehind()
  const { manager, sessionId, agentPid } = first
  // Unlike the first test, this one doesn't wait for the stored error, so the stop may come before
  // the manager has noticed the loss.
  await expect(manager.stopSession(sessionId)).rejects.toMatchObject({ code: 'previous_process_running' })
  expect(manager.findSessionRecord(sessionId)).toMatchObject({
    state: 'errored',
    lastError: { code: 'previous_process_running' },
  })
  expect(await isProcessAlive(agentPid)).toBe(true)
})

test('an agent that ends with its Orbiter leaves nobody in doubt', async () => {
  const { manager, db, sessionId, settled } = await leaveAgentBehind({ isDeaf: false })
  await waitUntil(() => isStopped(db.getOrbiterSession(sessionId)!), { what: 'the proof of the end' })
  // The session is merely disconnected, not errored, so the next prompt goes through without any
  // stop to confirm.
  expect(manager.findSessionRecord(sessionId)).toMatchObject({ state: 'disconnected', process: null })
  await manager.sendPrompt(sessionId, { text: 'say two' })
  await settled(sessionId, 'unread')
})

test('the next back end finds such an agent too, and frees the session once it has ended', async () => {
  const first = await leaveAgentBehind()
  const { sessionId, agentPid } = first
  const second = await first.restart('kill')
  const { manager, context, db } = second
  await manager.recoverOrbiterSessions()
  expect(manager.findSessionRecord(sessionId)).toMatchObject({
    state: 'errored',
    lastError: { code: 'previous_process_running' },
  })
  // While the agent lives, a sweep gives up on the session before it writes anything.
  await context.stopping.sweepUnconfirmedStops()
  expect(db.getSessionMetadata(sessionId)!.lastTerminalError).toBeDefined()

  // Listening begins after the first sweep, so exactly one event, from the sweep that frees the
  // session, is expected.
  const told: unknown[] = []
  context.events.on('session-history-changed', (event) => told.push(event))
  process.kill(agentPid, 'SIGKILL')
  await waitUntil(async () => !(await isProcessAlive(agentPid)), { what: 'the end of the agent' })
  await context.stopping.sweepUnconfirmedStops()
  expect(manager.findSessionRecord(sessionId)).toMatchObject({ state: 'terminated' })
  expect(db.getSessionMetadata(sessionId)).toMatchObject({ lastState: 'terminated' })
  expect(told).toEqual([{ sessionId }])
})

test('whoever got the pid of an ended agent is never signalled', async () => {
  await using stranger = await startProgram({ command: process.execPath, args: ['-e', 'setInterval(() => {}, 1000)'] })
  const { manager, context, db, folder } = openTestManager({ road: 'Orbiter' })
  const at = '2026-01-01T00:00:00.000Z'
  // The pid is that of the running stranger but the start identity is not, so only a comparison of
  // both tells them apart.
  const reused = { pid: stranger.pid, startIdentity: 'linux:00000000-0000-0000-0000-000000000000:1' }
  // Each key serves as the session's id too. `quit` takes no id and acts on the whole manager, so
  // it comes last.
  const end = {
    stopped: (id: string) => manager.stopSession(id, { force: true }),
    terminated: (id: string) => manager.terminate(id),
    deleted: (id: string) => manager.deleteSession(id),
    quit: () => manager.endOrbitersForShutdown(),
  }
  for (const [id, endSession] of Object.entries(end)) {
    db.saveSessionMetadata({
      id,
      adapterId: scripted,
      createdAt: at,
      lastActiveAt: at,
      worktreePath: folder,
      lastTerminalError: { code: 'previous_process_running', message: 'It runs.' },
      unconfirmedProcess: reused,
    })
    db.insertOrbiterSession({
      sessionId: id,
      incarnationId: id,
      endpoint: `${folder}/none`,
      bearerToken: 'token',
      installId: context.orbiters!.installId,
      orbiter: reused,
      agent: reused,
      runtimeRefs: [],
      recovery: { version: 1, state: {} },
      now: at,
    })
    await endSession(id)
    // The id is compared as well, so that a failure names the way of ending that hit the stranger.
    expect([id, await isProcessAlive(stranger.pid)]).toEqual([id, true])
  }
  expect(db.getSessionMetadata('stopped')).toMatchObject({ lastState: 'terminated' })
  expect(db.getSessionMetadata('deleted')).toBeUndefined()
})
