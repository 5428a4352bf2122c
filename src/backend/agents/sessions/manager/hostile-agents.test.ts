/*
 * Runs the session manager against a scripted agent that misbehaves: malformed updates, floods of
 * output, missing answers, frozen or killed processes. Most tests open a session, send steps for
 * the agent to play, wait for a session state and then read the transcript, the database or the
 * agent's log. Several restart the back end on the way, to check that what was stored can still be
 * used afterwards.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { protectOwnFiles } from '#backend/foundation/files/own-files.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openTestManager, scripted, transcript, type TestManagerSetup } from './testing/test-manager.ts'

/**
 * The default road applies only when no argument is given: `openSession({})` leaves the road for
 * openTestManager to choose. `send` packs the agent's steps into the text of a prompt.
 */
async function openSession(setup: TestManagerSetup = { road: 'Orbiter' }) {
  const opened = openTestManager(setup)
  const { sessionId: id } = await opened.manager.startSession({ adapterId: scripted, worktreePath: opened.folder })
  const send = (...steps: Parameters<typeof promptOf>) => opened.manager.sendPrompt(id, { text: promptOf(...steps) })
  return { ...opened, id, send }
}

const done = { do: 'say', text: 'Done.' } as const
const isUnix = process.platform !== 'win32'

test('updates without a form, sent now or stored long ago, leave the session whole', async () => {
  const first = await openSession({})
  const { id } = first
  const updates = [
    { sessionUpdate: 'tool_call', toolCallId: 'a', title: 'Edit', content: [null, { type: 'diff' }] },
    { sessionUpdate: 'tool_call_update', toolCallId: 'a', content: 'text', locations: 7 },
    { sessionUpdate: 'agent_message_chunk', content: null },
    { sessionUpdate: 'user_message_chunk' },
    { sessionUpdate: 'available_commands_update' },
    { sessionUpdate: 'available_commands_update', availableCommands: [null, { name: 'fix', description: 'Fix it' }] },
  ]
  await first.send(...updates.map((update) => ({ do: 'update' as const, update })), done)
  await first.settled(id, 'unread')
  // User prompts are mapped to `false`, because the prompt sent above is itself built from the
  // malformed updates and could contain the very text that must not appear.
  expect(
    JSON.stringify(first.frames.slice(1).map(({ update }) => update.type !== 'user_prompt' && update)),
  ).not.toContain('[null')
  // The command list held a null beside `fix`; this shows that the valid entry outlived its broken
  // neighbour. The agent's line is second to last, as the end of the turn follows it.
  await first.manager.sendPrompt(id, { text: '/fix it' })
  await waitUntil(() => /^agent: .*\/fix it/.test(transcript(first, id).at(-2) ?? ''), { what: 'the command' })
  const rows = [...updates.map((update) => ({ type: 'session_update', update })), { type: 'permission_request' }]
  // Written straight to the database, past whatever the manager does with live updates, so that
  // the restarted back end has to read the raw forms.
  for (const row of rows) first.db.appendSessionUpdate(id, row as never, new Date().toISOString())

  const second = await first.restart()
  const history = await second.manager.getSessionHistory(id)
  expect(JSON.stringify(history.updates)).toContain('"text":"Done."')
  await second.manager.sendPrompt(id, { text: 'say Again.' })
  await second.settled(id, 'unread')
  expect(transcript(second, id).slice(-2)).toEqual(['agent: Again.', 'ended: end_turn'])
})

test.each([
  { initialize: { agentCapabilities: null, authMethods: null } },
  { session: { modes: {} } },
  { session: { modes: { availableModes: null, currentModeId: 3 } } },
  { session: { modes: { availableModes: [null], currentModeId: 'ask' } } },
  { session: { configOptions: {} } },
  { session: { configOptions: [null, {}, { type: 'select', id: 'model', options: [null] }] } },
])('an agent that starts with %o is usable, and hides no session from the list', async (script) => {
  const { manager, id, send, settled } = await openSession({ script })
  await send(done)
  await settled(id, 'unread')
  // Matching against an array of one also fixes the length, so a session that is missing or listed
  // twice fails here.
  expect(manager.listSessions()).toMatchObject([{ id, state: 'unread' }])
})

test('a forced stop ends a session whose agent waits for a permission', async () => {
  const opened = await openSession()
  const { manager, id, send, settled } = opened
  await send({ do: 'tool', call: { title: 'Delete' }, permission: {} })
  await settled(id, 'waiting')
  await manager.stopSession(id, { force: true })
  expect(manager.findSessionRecord(id)?.state).toBe('terminated')
  expect(transcript(opened, id)).toContain('permission: abandoned')
})

test('a forced stop ends a session whose agent is found again and never gets ready', async () => {
  const opened = openTestManager({ road: 'Orbiter', script: { answers: { 'session/new': 'never' } } })
  const start = opened.manager.startSession({ adapterId: scripted, worktreePath: opened.folder })
  // The agent never answers `session/new`, so this start can't succeed. The handler keeps a later
  // rejection from counting as unhandled.
  start.catch(() => {})
  await waitUntil(() => opened.agent.received('session/new').length === 1, { what: 'the start' })
  const { id } = opened.manager.listSessions()[0]!
  const second = await opened.restart('kill')
  // Not awaited yet: the stop has to get through while the search is still busy with the silent
  // agent. Awaiting it after the stop shows that the search ends too.
  const search = second.manager.recoverOrbiterSessions()
  await waitUntil(() => second.context.live.acp.get(id)?.orbiterBinding !== undefined, { what: 'the agent' })
  await second.manager.stopSession(id, { force: true })
  await search
  expect(second.manager.findSessionRecord(id)).toMatchObject({ state: 'terminated' })
  expect(second.db.getSessionMetadata(id)).toMatchObject({ lastState: 'terminated' })
})

test.runIf(isUnix)('an agent can neither read nor write a pipe, a device or the database', async () => {
  const { agent, db, folder, id, send } = await openSession({})
  const pipe = join(folder, 'pipe')
  execFileSync('mkfifo', [pipe])
  onTestFinished(protectOwnFiles([join(folder, 'app.db')]))
  // Two methods times three paths make six requests.
  const asks = ['fs/read_text_file', 'fs/write_text_file'].flatMap((method) =>
    [pipe, '/dev/null', join(folder, 'app.db')].map((path) => ({
      do: 'request' as const,
      method,
      params: { path, content: '' },
    })),
  )
  for (const [index, ask] of asks.entries()) {
    await send(ask)
    // Each request waits for its own error line: at index 0 one line is enough, at index 5 there
    // must be six.
    await waitUntil(() => transcript({ db }, id).filter((line) => line.startsWith('error')).length > index, {
      what: 'the refusal',
    })
  }
  // The reason is checked too, so that a request failing for some other cause doesn't pass as a
  // refusal.
  const refusals = agent.log().filter(({ text }) => /"error".*(Not a regular file|own data files)/.test(text))
  expect(refusals).toHaveLength(asks.length)
})

test('a flood of lines that are no messages is stored in runs, and logged as a count', async () => {
  const opened = await openSession()
  const { db, id, lines, send, settled } = opened
  // These spies still call the real methods. Both ways of storing are counted together, so that
  // 5000 printed lines can't hide in either.
  const writes = [vi.spyOn(db, 'ingestOrbiterFrame'), vi.spyOn(db, 'ingestOrbiterNotificationFrames')]
  await send({ do: 'print', text: 'x\n'.repeat(5000) }, done)
  await settled(id, 'unread')
  expect(transcript(opened, id)).toContain('agent: Done.')
  expect(writes.flatMap(({ mock }): unknown[] => mock.calls).length).toBeLessThan(1000)
  const warnings = () => lines.filter(({ message }) => message.includes('discarded as unroutable'))
  await waitUntil(() => warnings().length > 1, { what: 'the count' })
  expect(warnings().length).toBeLessThan(100)
})

test('a thousand unknown requests at once are all refused, and other work gets in between any two', async () => {
  const { db, agent, lines, send, settled, id } = await openSession()
  const count = 1000
  const ask = (at: number) => `${JSON.stringify({ jsonrpc: '2.0', id: `ask ${at}`, method: '_no/such' })}\n`
  const turns = new Set<number>()
  let turn = 0
  // Counts the passes of the event loop by rescheduling itself. The inner `count` is this function
  // and hides the number of the same name.
  let next = setImmediate(function count() {
    turn += 1
    next = setImmediate(count)
  })
  onTestFinished(() => clearImmediate(next))
  // Bound before the spy replaces it; otherwise the mock would call itself without end.
  const ingest = db.ingestOrbiterFrame.bind(db)
  vi.spyOn(db, 'ingestOrbiterFrame').mockImplementation((frame) => {
    turns.add(turn)
    return ingest(frame)
  })

  await send({ do: 'print', text: Array.from({ length: count }, (_, at) => ask(at)).join('') }, done)
  await settled(id, 'unread')
  // Frames stored in the same pass add only one entry to the set. Ten requests per pass would give
  // about 100 entries and fail.
  expect(turns.size).toBeGreaterThanOrEqual(count)
  // -32601 is the JSON-RPC code for a method that doesn't exist.
  const refused = () => agent.log().flatMap(({ text }) => /"id":"(ask \d+)".*-32601/.exec(text)?.[1] ?? [])
  await waitUntil(() => refused().length >= count, { what: 'the answers' })
  // The set drops repeated ids, so a request answered twice can't make up for one left unanswered.
  expect(new Set(refused()).size).toBe(count)
  expect(lines.filter(({ message }) => message.includes('the link to the Orbiter was lost'))).toEqual([])
})

test.each([
  { road: 'child', result: null },
  { road: 'Orbiter', result: null },
  { road: 'Orbiter', result: {} },
] as const)('the answer $result to a prompt ends the turn ($road)', async ({ road, result }) => {
  // None of these results carries a stop reason, yet the turn has to end as `end_turn`.
  const opened = await openSession({ road, script: { answers: { 'session/prompt': { result } } } })
  await opened.send(done)
  await opened.settled(opened.id, 'unread')
  expect(transcript(opened, opened.id).at(-1)).toBe('ended: end_turn')
})

test.runIf(isUnix).each(['forced', 'hurried'])('a %s stop kills a frozen Orbiter with its agent', async (how) => {
  const { manager, db, id } = await openSession({ road: 'Orbiter', script: { start: [{ do: 'survive' }] } })
  const { orbiter, agent } = db.getOrbiterSession(id)!
  // A process stopped by SIGSTOP can't handle messages or run signal handlers, so the stop can't
  // count on its help.
  process.kill(orbiter.pid, 'SIGSTOP')
  // In the hurried case an ordinary stop is already under way when the forced one arrives. In the
  // forced case the first entry is just `false`, which Promise.all passes through.
  await Promise.all([how === 'hurried' && manager.stopSession(id), manager.stopSession(id, { force: true })])
  expect([await isProcessAlive(orbiter.pid), await isProcessAlive(agent!.pid)]).toEqual([false, false])
  expect(manager.findSessionRecord(id)?.state).toBe('terminated')
})

test('quitting with "end sessions" ends an agent whose Orbiter is only just starting', async () => {
  const { manager, context, db, folder } = openTestManager({ road: 'Orbiter' })
  const orbiters = context.orbiters!
  const open = orbiters.open.bind(orbiters)
  const quit = Promise.withResolvers<void>()
  vi.spyOn(orbiters, 'open').mockImplementation((request) => {
    // The microtask runs after the synchronous part of `open`, so the shutdown begins while the
    // Orbiter is starting. Resolving with a promise makes `quit.promise` wait until that shutdown
    // is done.
    queueMicrotask(() => quit.resolve(manager.endOrbitersForShutdown()))
    return open(request)
  })
  const started = manager.startSession({ adapterId: scripted, worktreePath: folder, initialPrompt: 'say Later.' })
  await quit.promise
  const { sessionId: id } = await started
  expect(await isProcessAlive(db.getOrbiterSession(id)!.orbiter.pid)).toBe(false)
  // The first prompt was not lost with the agent: it is still in the stored queue.
  expect(db.getSessionPendingPrompts(id)).toMatchObject([{ text: 'say Later.' }])
})

test('an agent that died while no back end ran shows the time of its death, once', async () => {
  const first = await openSession()
  const { id } = first
  await first.send(done)
  await first.settled(id, 'unread')
  const { pid } = first.db.getOrbiterSession(id)!.agent!
  let back = await first.restart()
  process.kill(pid, 'SIGKILL')
  // Gone from the process table only once its Orbiter has taken note of the exit.
  await waitUntil(() => !isPidTaken(pid), { what: 'the end of the agent' })
  const anHourLater = Date.now() + 3_600_000
  // Only `Date` is faked, so real timers go on driving the waits. A death stamped with the time of
  // recovery would now lie an hour ahead and be noticed.
  vi.useFakeTimers({ toFake: ['Date'], now: anHourLater, shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  // The second round recovers a session whose death is already recorded; it must neither add
  // another error line nor move the times.
  for (let restarts = 0; restarts < 2; restarts++) {
    await back.manager.recoverOrbiterSessions()
    await back.settled(id, 'errored')
    // Takes the later of the two times, so both must lie before the faked hour. A missing state
    // change counts as 0 and leaves the decision to lastActiveAt.
    const { lastActiveAt, lastStateChangeAt = 0 } = back.manager.findSessionRecord(id)!
    expect(Math.max(Date.parse(lastActiveAt), lastStateChangeAt)).toBeLessThan(anHourLater)
    expect(transcript(back, id).filter((line) => line.startsWith('error'))).toHaveLength(1)
    back = await back.restart()
  }
})

test('an agent that runs as a child is on record for as long as it runs', async () => {
  const { manager, db, id } = await openSession({})
  const { pid } = manager.findSessionRecord(id)!.process!
  const recorded = { pid, sessionId: id, orvanePid: process.pid, startIdentity: expect.any(String) as string }
  // Polled, because the record may be written only after the start has resolved; the same holds
  // for its removal after the stop.
  await vi.waitFor(() => expect(db.getAllRunningProcesses()).toMatchObject([recorded]))
  await manager.stopSession(id)
  await vi.waitFor(() => expect(db.getAllRunningProcesses()).toEqual([]))
})
