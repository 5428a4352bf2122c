import { describe, expect, test, vi } from 'vitest'
import { noTerminalAgents } from '../testing/quiet-ports.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { holdBatch } from '#backend/agents/sessions/chat/queue/prompt-queue.ts'
import type { ManagerOptions } from '../create-manager.ts'
import { assertMayInterrupt } from '../delivery/interrupt-guard.ts'
import type { AgentTerminals } from '../ports/agent-terminals.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { openTestManager, scripted, transcript, type TestManagerSetup } from '../testing/test-manager.ts'
import { createIdleSleepSweep, startIdleSleepSweep, type IdleTimeouts } from './idle-sleep.ts'
import { createStoppingMemory } from './stopping-room.ts'

async function startSession(setup: TestManagerSetup = {}, initialPrompt = 'say hello') {
  const test = openTestManager(setup)
  const { manager, folder, settled } = test
  const { sessionId } = await manager.startSession({ adapterId: scripted, worktreePath: folder, initialPrompt })
  const pid = () => test.agent.log().findLast(({ kind }) => kind === 'start')!.pid
  const rest = () => settled(sessionId, 'unread', 'idle')
  return { ...test, sessionId, pid, rest }
}

describe.each(['child', 'Orbiter'] as const)('an agent in its %s', (road) => {
  test('is cancelled, ends, and is remembered as stopped; what waited is not begun any more', async () => {
    const { manager, context, db, agent, sessionId, pid, settled, folder } = await startSession({ road }, 'hang')
    await settled(sessionId, 'running')
    await manager.sendPrompt(sessionId, { text: 'say later' })
    const stops = [manager.stopSession(sessionId), context.stopping.stop(sessionId, { sleeping: true })]
    expect(manager.findSessionRecord(sessionId)).toMatchObject({ stopping: true })
    await Promise.all(stops)
    expect(await isProcessAlive(pid())).toBe(false)
    expect(agent.received('session/cancel')).toHaveLength(1)
    expect(agent.received('session/prompt')).toHaveLength(1)
    const row = db.getSessionMetadata(sessionId)!
    expect([row.lastState, row.stoppedAt !== undefined, row.sleptAt]).toEqual(['terminated', true, undefined])
    expect(manager.findSessionRecord(sessionId)).toMatchObject({ state: 'terminated', worktreePath: folder })
    expect(await context.stopping.stop(sessionId)).toBe(false)
  })

  test('sleeps with its queue, and wakes for the next prompt', async () => {
    const { context, db, manager, sessionId, pid, rest, settled } = await startSession({ road })
    await rest()
    await context.stopping.stop(sessionId, { sleeping: true })
    expect(await isProcessAlive(pid())).toBe(false)
    const row = db.getSessionMetadata(sessionId)!
    expect([row.lastState, row.sleptAt !== undefined, row.stoppedAt]).toEqual(['unread', true, undefined])
    await manager.sendPrompt(sessionId, { text: 'say awake' })
    await settled(sessionId, 'unread')
    expect(transcript({ db }, sessionId)).toContain('agent: awake')
  })
})

test('an agent that is deaf is given no more time once somebody is in a hurry', async () => {
  const options = { times: { cancelGraceMs: 60_000 } }
  const { agent, context, sessionId, settled, pid } = await startSession(
    { options },
    promptOf({ do: 'hang', deaf: true }),
  )
  await settled(sessionId, 'running')
  const graceful = context.stopping.stop(sessionId, { deliberate: true })
  const cancelled = waitUntil(() => agent.received('session/cancel').length > 0, { what: 'the cancel' })
  expect(await Promise.race([graceful, cancelled.then(() => 'waits')])).toBe('waits')
  expect(await context.stopping.stop(sessionId, { grace: false })).toBe(true)
  expect([await graceful, await isProcessAlive(pid())]).toEqual([true, false])
  expect(() => context.stopping.stop(sessionId, { sleeping: true, deliberate: true })).toThrow('never both')
})

test.each([
  ['', { modeId: 'code' }],
  // As a command in the conversation can.
  ['ask', undefined],
])('what the user picked holds for the next agent, unless this one went back to "%s"', async (mode, kept) => {
  const modes = { currentModeId: 'ask', availableModes: ['ask', 'code'].map((id) => ({ id, name: id })) }
  const { context, db, manager, sessionId, rest } = await startSession({ script: { session: { modes } } })
  await rest()
  await manager.setSessionMode(sessionId, 'code')
  if (mode) {
    const update = { sessionUpdate: 'current_mode_update', currentModeId: mode }
    await manager.sendPrompt(sessionId, { text: promptOf({ do: 'update', update }) })
    await waitUntil(() => manager.findSessionRecord(sessionId)?.currentModeId === mode, { what: 'the mode' })
  }
  await context.stopping.stop(sessionId, { deliberate: true })
  expect(db.getSessionMetadata(sessionId)!.overrides).toEqual(kept)
})

describe('the idle sweep', () => {
  const everyMs = 60_000
  const { logger } = openLogger()

  test.each<{ timeouts: IdleTimeouts | undefined; slept: string[] }>([
    { timeouts: undefined, slept: [] },
    { timeouts: { task: null, panel: null }, slept: [] },
    { timeouts: { task: null, panel: 100 }, slept: ['panel'] },
    { timeouts: { task: 100, panel: 100 }, slept: ['broken', 'task', 'panel'] },
    { timeouts: { task: 901, panel: 901 }, slept: [] },
  ])('with $timeouts puts $slept to sleep', async ({ timeouts, slept }) => {
    const tried: string[] = []
    const idle = ['broken', 'task', 'panel', 'busy', 'new'].map((sessionId) => ({
      sessionId,
      kind: sessionId === 'panel' ? ('panel' as const) : ('task' as const),
      idleSince: sessionId === 'new' ? 950 : 100,
    }))
    const sweep = createIdleSleepSweep({
      everyMs,
      readTimeouts: () => timeouts,
      listIdle: () => idle,
      isKeptAwake: async (id) => id === 'busy',
      async sleep(id) {
        tried.push(id)
        if (id === 'broken') throw new Error('no')
      },
      logger,
    })
    await Promise.all([sweep.sweep(1000), sweep.sweep(1000)])
    sweep.dispose()
    expect(tried).toEqual(slept)
  })

  test('keeps no agent for a prompt that its last turn had not read; it goes with the next one', async () => {
    const { context, db, manager, sessionId, rest, settled } = await startSession({ road: 'Orbiter' })
    await rest()
    const unread = { promptId: 'unread', text: 'say unread', status: 'pending' } as const
    holdBatch(context.live.acp.get(sessionId)!, [{ ...unread }], { message: 'Stopped', untilNextPrompt: true })
    expect(await context.stopping.isKeptAwake(sessionId, Date.now())).toBe(false)
    await context.stopping.stop(sessionId, { sleeping: true })
    await manager.sendPrompt(sessionId, { text: 'say next' })
    await settled(sessionId, 'unread')
    expect(transcript({ db }, sessionId)).toContain('user: say unread\n\nsay next')
  })

  test('lets only agents sleep that can go on with their conversation; one that was stopped says what it forgot', async () => {
    const forgetful = { initialize: { agentCapabilities: { loadSession: false, sessionCapabilities: {} } } }
    for (const script of [{}, forgetful]) {
      const { context, db, manager, sessionId, rest, settled } = await startSession({ road: 'Orbiter', script })
      await rest()
      const sweep = startIdleSleepSweep({ ...context, memory: createStoppingMemory(context.states) })
      await sweep.sweep(Date.now() + 24 * 3_600_000)
      sweep.dispose()
      const forgets = script === forgetful
      expect(db.getSessionMetadata(sessionId)!.sleptAt === undefined).toBe(forgets)
      await context.stopping.stop(sessionId, { sleeping: true })
      await manager.sendPrompt(sessionId, { text: 'say awake' })
      await settled(sessionId, 'unread')
      expect(transcript({ db }, sessionId).includes('status: conversation_forgotten')).toBe(forgets)
    }
  })

  test('leaves agents alone that still run something', async () => {
    const { context, sessionId, rest, manager } = await startSession({ road: 'Orbiter' })
    await rest()
    expect(await context.stopping.isKeptAwake(sessionId, Date.now())).toBe(false)
    await manager.sendPrompt(sessionId, { text: promptOf({ do: 'leave-child' }, { do: 'say', text: 'It runs.' }) })
    await waitUntil(() => context.live.acp.get(sessionId)!.state === 'running', { what: 'the turn' }).catch(() => {})
    await rest()
    expect(await context.stopping.isKeptAwake(sessionId, Date.now())).toBe(true)
    expect(context.states.read(sessionId).sleepBlocks).toContain('is running under the agent')
  })
})

function openLogger() {
  const ignore = () => {}
  const logger = { debug: ignore, info: ignore, warn: ignore, error: ignore, child: () => logger }
  return { logger: logger as never }
}

describe('an agent program in a terminal', () => {
  function openTerminalSession(facts: Partial<TerminalAgentSession> = {}, closing?: () => Promise<void>) {
    const typed: [string, number][] = []
    const agentTerminals: AgentTerminals = {
      listTerminals: () => [],
      sendInput: (_id, input) => typed.push([input, performance.now()]),
      closeTerminalAndWait: vi.fn<AgentTerminals['closeTerminalAndWait']>(async () => ({ status: 'exited' })),
      waitForTerminalExit: async () => {},
      readTerminalProcesses: async () => undefined,
    }
    const closeOwnedTerminals = vi.fn<() => Promise<void>>(closing ?? (async () => {}))
    const options: Partial<ManagerOptions> = {
      agentTerminals,
      terminals: { ...noTerminalAgents, closeOwnedTerminals, stagedPromptAhead: () => 'blocking' },
      times: { quitKeyPauseMs: 50 },
    }
    const adapter = { terminalQuitInput: ['/quit', '\r'] }
    const { context, db, folder } = openTestManager({ adapter, options })
    const at = new Date().toISOString()
    const place = { adapterId: scripted, worktreePath: folder, worktreeId: '', repoId: '', accountId: null }
    const record = { id: 't', ...place, createdAt: at, lastActiveAt: at, strategy: 'terminal' as const }
    db.saveSessionMetadata(record)
    const session = {
      ...place,
      id: 't',
      terminalId: 'terminal',
      state: 'running',
      ownedTerminalIds: new Set(['terminal']),
      activityConfirmed: true,
      toRecord: () => ({ ...record, state: 'running', label: '' }),
      suppressInputObserver: () => () => typed.push(['observed again', 0]),
      ...facts,
    } as unknown as TerminalAgentSession
    context.live.terminal.set('t', session)
    return { context, db, session, typed, closeOwnedTerminals }
  }
  const keys = (typed: [string, number][]) => typed.map(([input]) => input)

  test('is interrupted and asked to quit in its own way', async () => {
    const { context, db, session, typed, closeOwnedTerminals } = openTerminalSession()
    expect(await context.stopping.stop('t', { deliberate: true })).toBe(true)
    expect(keys(typed)).toEqual(['\u001b', '/quit', '\r', 'observed again'])
    expect(typed[2]![1] - typed[1]![1]).toBeGreaterThanOrEqual(49)
    expect(closeOwnedTerminals).toHaveBeenCalledWith(session, { force: false })
    expect([db.getSessionMetadata('t')?.lastState, context.live.has('t')]).toEqual(['terminated', false])
  })

  test('gets no keys while it only shows a worker in the background', async () => {
    const { context, typed } = openTerminalSession({ isBackgroundAttached: true })
    await context.stopping.stop('t')
    expect(typed).toEqual([])
  })

  test('that can not be ended stays the session’s', async () => {
    const { context, session } = openTerminalSession({}, () => Promise.reject(new Error('It runs.')))
    await expect(context.stopping.stop('t', { sleeping: true })).rejects.toThrow('It runs.')
    expect([session.expectedExit, session.stoppingToSleep, context.live.has('t')]).toEqual([undefined, false, true])
  })

  test.each([
    { facts: {}, mode: 'cancel', expected: true },
    { facts: {}, mode: 'interrupt-and-send', expected: false },
    { facts: { isBlocked: true }, mode: 'cancel', expected: 'interrupt_blocked' },
    { facts: { activityConfirmed: false }, mode: 'cancel', expected: true },
    { facts: { activityConfirmed: false }, mode: 'interrupt-and-send', expected: 'activity_unconfirmed' },
    { facts: { activityConfirmed: false, state: 'idle' as const }, mode: 'cancel', expected: 'activity_unconfirmed' },
  ] as const)('with $facts: $mode is answered $expected', ({ facts, mode, expected }) => {
    const { context, session } = openTerminalSession(facts)
    let answer: unknown
    try {
      answer = assertMayInterrupt(context, session, mode)
    } catch (err) {
      answer = (err as { code: string }).code
    }
    expect(answer).toBe(expected)
  })
})
