/*
 * Runs whole starts of a chat session against a scripted agent, and checks the state, the
 * transcript and the requests the agent received. The first group runs its cases on both roads, as
 * a child and in an Orbiter, which have to behave alike. The others cover a dropped Orbiter link,
 * the version check, notices from the error output, and what a failed start tells. The agent runs
 * at its own pace, so the tests wait for conditions through settled and waitUntil.
 */
import { describe, expect, test, vi } from 'vitest'
import { AdapterAuthRequiredError, LaunchConversationMissingError } from '#backend/agents/launch/launch-errors.ts'
import { createRememberedSignIns } from '#backend/agents/launch/testing/quiet-accounts.ts'
import { OrbiterPeerGoneError } from '#backend/terminals/orbiter-link/errors.ts'
import type { AgentScript } from '#test/kit/agent/script.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { waitUntil } from '#test/kit/processes.ts'
import type { ChatSessionCallbacks } from '../session-callbacks.ts'
import { openBackEnd, settled, transcriptOf, type Road } from '../testing/test-session.ts'

/** A session whose agent knows the conversation, of which nothing is stored. */
async function reopenForgotten({ start, database, agent }: ReturnType<typeof openBackEnd>) {
  const first = await start()
  first.sendPrompt('say remember this')
  await settled(first, 'unread')
  await first.terminate()
  // With the stored updates gone, the next start has a handle but no history, so the agent gets
  // session/load instead of session/resume.
  database.deleteSessionUpdates(first.id)
  const second = await start({ resumeHandle: first.getAcpSessionId() })
  expect(agent.received('session/load')).toHaveLength(1)
  return second
}

describe.each<Road>(['child', 'Orbiter'])('an agent in its %s', (road) => {
  test('goes on with a stored conversation, or with a copy of it', async () => {
    const { start, log, agent } = openBackEnd({ road })
    const first = await start()
    first.sendPrompt('say remember this')
    await settled(first, 'unread')
    const resumeHandle = first.getAcpSessionId()!
    await first.terminate()
    expect(first.state).toBe('terminated')
    // Taken after the session has ended, so that the comparison below sees only what the second
    // start would add.
    const stored = log()

    const second = await start({ resumeHandle })
    expect(second.getAcpSessionId()).toBe(resumeHandle)
    expect(second.state).toBe('idle')
    // Nothing that was stored is told again.
    expect(log()).toEqual(stored)
    expect(agent.received('session/resume')).toHaveLength(1)
    await second.terminate()

    // Nothing is restored here, yet the fork mode is decided before a load, and the copy gets an
    // id of its own.
    const copy = await start({ resumeHandle, resumeMode: 'fork', restored: { updates: [] } })
    expect(copy.getAcpSessionId()).not.toBe(resumeHandle)
  })

  test('tells the history of a conversation of which nothing is stored', async () => {
    const backEnd = openBackEnd({ road })
    const { log } = backEnd
    const second = await reopenForgotten(backEnd)
    await waitUntil(() => transcriptOf(log()).includes('agent: remember this'), { what: 'the history' })
    // The prompt and its answer, each told once.
    expect(transcriptOf(log())).toHaveLength(2)
    expect(second.state).toBe('idle')
  })

  test('lists its commands as it tells the history, and not again', async () => {
    const status = { name: 'status', description: 'How it stands' }
    const update = { sessionUpdate: 'available_commands_update', availableCommands: [status] }
    const second = await reopenForgotten(openBackEnd({ road, script: { opened: [{ do: 'update', update }] } }))
    expect(second.availableCommands).toMatchObject([status])
  })

  test('asks for a sign-in, and gets it without anybody else reading it', async () => {
    const { start, adapter, create, lines, database } = openBackEnd({ road, script: { needsSignIn: true } })
    const onAuthFailure = vi.fn<NonNullable<ChatSessionCallbacks['onAuthFailure']>>()
    await expect(start({ callbacks: { onAuthFailure } })).rejects.toThrow(AdapterAuthRequiredError)
    expect(onAuthFailure).toHaveBeenCalledExactlyOnceWith(adapter.id, null, expect.any(String), 0)

    // The failed start has marked its session as stopped, so signing in takes a new one.
    const session = create()
    const secret = 'typed-by-the-user'
    await session.initialize(adapter, { signIn: { methodId: 'scripted-sign-in', meta: { key: secret } } })
    expect(session.state).toBe('initialized')
    const ledger = database.listOrbiterLedgerEntries('session', 'incarnation')
    // The key is handed over in the sign-in's meta, and may turn up neither in the log lines nor
    // in the ledger entries.
    expect(JSON.stringify([lines, ledger])).not.toContain(secret)
  })

  test('that is stopped while it starts is gone', async () => {
    // The request for a conversation is never answered, so a start hangs there and can be stopped
    // at a chosen moment.
    const { create, adapter, agent } = openBackEnd({ road, script: { answers: { 'session/new': 'never' } } })
    // Ordered from late to early: waiting for the conversation, a running process, and right after
    // the call.
    const moments = {
      'the request for a conversation': () => agent.received('session/new').length > 0,
      'its program': () => agent.log().some(({ pid }) => isRunning(pid)),
      'its start': () => true,
    }
    for (const [what, isReached] of Object.entries(moments)) {
      const session = create()
      // Caught at once, so that the rejection has a handler while terminate is awaited. The
      // promise then resolves to the error.
      const starting = session.initialize(adapter).catch((err: unknown) => err)
      await waitUntil(isReached, { what })
      await session.terminate({ immediate: true })
      await expect(starting).resolves.toBeInstanceOf(Error)
      expect(session.state).toBe('terminated')
      // Also true for an empty log, which fits a stop that came before any process was started.
      await waitUntil(() => agent.log().every(({ pid }) => !isRunning(pid)), { what: 'the agent to end' })
    }
  })

  test('that refuses its history says so, and leaves nothing running', async () => {
    // The message reads like a missing sign-in, and the log line below says auth. The error the
    // caller gets is decided by this classifier, which recognizes the data.
    const adapter = { classifyResumeErrorData: (data: unknown) => data === 'copy' }
    const answer = { error: { code: -32603, message: 'not logged in', data: 'copy' } }
    const { start, agent, lines } = openBackEnd({ road, adapter, script: { answers: { 'session/resume': answer } } })
    // One restored update is enough for the history not to be pending, so session/resume goes out
    // and meets the scripted refusal.
    const failure = start({ resumeHandle: 'gone', restored: { updates: [{ update: endedTurn, at: '' }] } })
    await expect(failure).rejects.toThrow(LaunchConversationMissingError)
    await expect(failure).rejects.toThrow('Choose a saved copy again')
    expect(lines).toContainEqual(expect.objectContaining({ message: 'adapter-rpc-failed: resumeSession auth' }))
    // If no agent was logged, pid 0 stands in. On POSIX, signal 0 to pid 0 reaches the own process
    // group and succeeds, so the wait below would time out instead of passing by accident.
    const [{ pid } = { pid: 0 }] = agent.log()
    await waitUntil(() => !isRunning(pid), { what: 'the agent to end' })
  })
})

/**
 * Declared below its use, which works because the test bodies run after the module has been
 * evaluated.
 */
const endedTurn = { type: 'turn_complete', stopReason: 'end_turn' } as const

function isRunning(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only checks that the process can be signalled. Node throws
    // when there is no such process.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

test('an Orbiter that drops the connection while its agent starts is dialled again', async () => {
  // The wait holds the start open long enough to drop the link in the middle of it.
  const script = { start: [{ do: 'wait', ms: 300 }] } as const
  const { create, adapter, agent, lines } = openBackEnd({ road: 'Orbiter', script: { start: [...script.start] } })
  const session = create()
  const starting = session.initialize(adapter)
  await waitUntil(() => session.transport.ledger?.live, { what: 'the link' })
  session.orbiterBinding!.connection.close(new OrbiterPeerGoneError('broken'))
  await starting
  expect(session.state).toBe('initialized')
  // Dialled twice, but asked once: the request that was already sent is taken up again instead of
  // being repeated.
  expect(agent.received('initialize')).toHaveLength(1)
  expect(lines.map(({ message }) => message)).toContain('orbiter dropped the connection during startup; redialing')
})

test('a program is asked for its version while its sign-in is checked', async () => {
  // The sign-in check ends only once the version is asked for. If the start finished the check
  // before asking, neither would end and the test would time out.
  const asked = Promise.withResolvers<void>()
  const { start } = openBackEnd({ adapter: { prepareLaunch: () => ({ env: {} }) } })
  const signIns = { ...createRememberedSignIns(), assertSignedIn: () => asked.promise }
  async function programVersion() {
    asked.resolve()
    return '1.10.0'
  }
  expect(await start({ services: { signIns, programVersion } })).toHaveProperty('cliVersion', '1.10.0')
})

test('notices of the error output are shown once, and not without end', async () => {
  const adapter = { parseStderrNotice: (line: string) => line }
  // Each of the 40 rounds adds a new notice and repeats notice 0, which makes 80 lines with 40
  // different texts.
  const notices = Array.from({ length: 40 }, (_, index) => `notice ${index}\nnotice 0\n`).join('')
  const { start, log } = openBackEnd({ adapter })
  const session = await start()
  session.sendPrompt(promptOf({ do: 'complain', text: notices }, { do: 'wait', ms: 50 }))
  await settled(session, 'unread')
  const shown = transcriptOf(log()).filter((line) => line.startsWith('status: notice'))
  // Fewer than the 40 different texts, so there is a limit. The set of the same size shows that
  // none of them came twice.
  expect(shown).toHaveLength(32)
  expect(new Set(shown).size).toBe(32)
})

/**
 * The words the test looks for are in the details, not in the general message, so they have to be
 * dug out of the data.
 */
const refusal = { code: -32603, message: 'Internal error', data: { details: 'no such option' } }
test.each<{ name: string; script: AgentScript }>([
  {
    name: 'wrote about itself',
    script: {
      start: [
        { do: 'complain', text: 'no such option\n' },
        { do: 'die', code: 2 },
      ],
    },
  },
  { name: 'gave as the reason', script: { answers: { 'session/new': { error: refusal } } } },
])('a failed start tells what the agent $name', async ({ script }) => {
  await expect(openBackEnd({ script }).start()).rejects.toThrow('no such option')
})

// As text, 1.9.0 sorts after 1.10.0, so this pair fails unless versions are compared number by
// number. The second pattern is a negative lookahead and passes when the message doesn't say too
// old.
test.each([
  { version: '1.9.0', message: 'may be too old: chats are made for 1.10.0 or newer. Update it with' },
  { version: '1.10.0', message: /^(?!.*too old)/ },
])(
  'a start that fails behind a bridge blames the version $version only when it is old',
  async ({ version, message }) => {
    const { start } = openBackEnd({ adapter: { bridgeMadeFor: '1.10.0', updateArgs: ['update'] } })
    const launchCommands = {
      // Node with an option it doesn't know exits at once, which makes the start fail.
      buildLaunchCommand: () => ({ command: process.execPath, args: ['--no-such-option'], env: {} }),
      buildAgentEnv: () => ({}),
    }
    await expect(start({ services: { launchCommands, programVersion: async () => version } })).rejects.toThrow(message)
  },
)
