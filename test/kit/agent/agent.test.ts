/*
 * Tests the scripted agent from the outside, by starting it as a process and talking to it through
 * the client of the protocol library. The helper connect joins the two and records what the agent
 * sends of its own accord in one list, seen, which most of the tests compare. A session is opened
 * with begin and a turn is run with prompt; the turn's steps come from plain words, from promptOf
 * or from the options of scriptedAgent. Several tests start a second process from the same
 * scripted agent to see what outlasts the first.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Readable, Writable } from 'node:stream'
import {
  client,
  ndJsonStream,
  type AnyMessage,
  type ClientContext,
  type PromptResponse,
} from '@agentclientprotocol/sdk/unstable'
import { describe, expect, test } from 'vitest'
import { temporaryFolder } from '../folders.ts'
import { isProcessAlive, startProgram, waitUntil, type Program } from '../processes.ts'
import { promptOf, scriptedAgent, type ScriptedAgent } from '../scripted-agent.ts'
import type { UpdateParams } from './conversations.ts'

type Params = Record<string, unknown>

/**
 * Disposing it kills the program, so a failed assertion leaves no agent running.
 */
interface Connected extends AsyncDisposable {
  agent: ClientContext
  program: Program
  /** What the agent sent of its own accord, in order. */
  seen: { method: string; params: Params }[]
  /**
   * The session updates out of seen, worked out anew at each call, so it can be polled while a
   * turn runs.
   */
  updates(): UpdateParams[]
}

/** The client side of the protocol's own library, which answers every request by its method. */
async function connect(
  scripted: ScriptedAgent,
  answers: Record<string, (params: Params) => unknown> = {},
): Promise<Connected> {
  const program = await startProgram(scripted)
  const seen: Connected['seen'] = []
  // The library wants web streams, so the program's Node streams are converted; messages are JSON,
  // one to a line.
  const frames = ndJsonStream(
    Writable.toWeb(program.stdin),
    Readable.toWeb(program.stdout) as ReadableStream<Uint8Array>,
  )
  // The library refuses updates of a kind that it doesn't know, so they are taken before they reach it.
  const readable = frames.readable.pipeThrough(
    new TransformStream<AnyMessage, AnyMessage>({
      transform(message, rest) {
        // Requests and notifications have a method and are recorded; answers to the client's own
        // requests have none and just pass through.
        if ('method' in message) seen.push({ method: message.method, params: message.params as Params })
        // Updates stop here and never reach the library; everything else must go on, or requests
        // would stay unanswered.
        if (!('method' in message) || message.method !== 'session/update') rest.enqueue(message)
      },
    }),
  )
  // A request without an entry in answers gets an empty object, so a test names just the methods
  // it cares about.
  const connection = client()
    .onRequest('*', ({ method, params }) => answers[method]?.(params as Params) ?? {})
    .onNotification('*', () => {})
    .connect({ readable, writable: frames.writable })
  return {
    agent: connection.agent,
    program,
    seen,
    updates: () =>
      seen.flatMap(({ method, params }) => (method === 'session/update' ? (params as unknown as UpdateParams) : [])),
    [Symbol.asyncDispose]: () => program.kill(),
  }
}

/**
 * The protocol wants initialize first. A failure of either request rejects the whole, which the
 * sign-in test relies on.
 */
async function begin({ agent }: Connected, cwd: string): Promise<string> {
  await agent.request('initialize', { protocolVersion: 1, clientCapabilities: {} })
  const { sessionId } = await agent.request('session/new', { cwd, mcpServers: [] })
  return sessionId
}

/**
 * Settles when the turn ends, so once it is awaited, the turn's updates have been sent.
 */
const prompt = ({ agent }: Connected, sessionId: string, text: string): Promise<PromptResponse> =>
  agent.request('session/prompt', { sessionId, prompt: [{ type: 'text', text }] })

/**
 * Joins kind and status, as in "tool_call pending"; an update without a status gives its kind
 * alone.
 */
const kinds = (updates: UpdateParams[]) =>
  updates.map(({ update }) => [update.sessionUpdate, update.status].filter(Boolean).join(' '))

test('a new process goes on with a conversation that a killed one began, and each line reached one of them once', async () => {
  using scripted = scriptedAgent()
  using folder = temporaryFolder({ 'README.md': 'Hello\n' })
  const readme = join(folder.path, 'README.md')
  await using first = await connect(scripted)
  const sessionId = await begin(first, folder.path)
  // Set in the first process and read back from the second after session/load, so the mode has to
  // be kept outside the process.
  await first.agent.request('session/set_mode', { sessionId, modeId: 'code' })
  await prompt(first, sessionId, 'Edit README.md')
  expect(kinds(first.updates())).toEqual([
    'available_commands_update',
    'tool_call pending',
    'tool_call_update in_progress',
    'tool_call_update completed',
  ])
  const newText = readFileSync(readme, 'utf8')
  expect(newText).toMatch(/^Hello\n./)
  // The second update is the pending tool call, and its diff already holds the text that the file
  // has after the edit.
  expect(first.updates()[1]?.update.content).toEqual([{ type: 'diff', path: readme, oldText: 'Hello\n', newText }])
  await first.program.kill()

  await using second = await connect(scripted)
  await second.agent.request('initialize', { protocolVersion: 1 })
  const loaded = await second.agent.request('session/load', { sessionId, cwd: folder.path, mcpServers: [] })
  expect(loaded.modes?.currentModeId).toBe('code')
  // Loading replays the conversation, starting with the person's message, which the first process
  // didn't send as an update. The rest of the replay is left unchecked.
  expect(kinds(second.updates()).slice(0, 3)).toEqual([
    'available_commands_update',
    'user_message_chunk',
    'tool_call pending',
  ])
  await prompt(second, sessionId, 'say Again')

  const fork = await second.agent.request('session/fork', { sessionId, cwd: folder.path })
  expect(fork.sessionId).not.toBe(sessionId)
  // One prompt for each process, in order: the replay is not logged as a prompt received anew.
  expect(scripted.received('session/prompt').map(({ pid }) => pid)).toEqual([first.program.pid, second.program.pid])
})

describe('a tool call that needs permission', () => {
  const edit = { do: 'edit', path: 'a.txt', toolCallId: 'edit' } as const
  test.each([
    {
      name: 'is announced, asked for and done',
      permission: {},
      answer: 'allow',
      expected: ['tool_call pending', 'asked', 'tool_call_update in_progress', 'tool_call_update completed'],
    },
    {
      name: 'is not announced',
      permission: { unannounced: true },
      answer: 'reject',
      expected: ['asked', 'tool_call_update failed'],
    },
    {
      name: 'goes on while the question is open',
      permission: { startsEarly: true },
      answer: 'reject',
      expected: ['tool_call pending', 'asked', 'tool_call_update in_progress', 'tool_call_update failed'],
    },
    {
      name: 'belongs to a session that nobody knows',
      permission: { session: 'sub-agent', unannounced: true },
      answer: 'allow',
      expected: ['asked for sub-agent', 'tool_call_update in_progress', 'tool_call_update completed'],
    },
  ])('$name', async ({ permission, answer, expected }) => {
    // With nothing in opened, the update about available commands that the first test sees stays
    // out, and the course holds the tool call alone.
    using scripted = scriptedAgent({ opened: [] })
    using folder = temporaryFolder()
    await using connected = await connect(scripted, {
      async 'session/request_permission'() {
        // Holds the answer back until both "pending" and "in_progress" have arrived, which proves
        // that the call went on without it. The variable connected is read when the agent asks,
        // long after connect has returned.
        if (permission.startsEarly) await waitUntil(() => connected.updates().length === 2, { what: 'the early start' })
        return { outcome: { outcome: 'selected', optionId: answer } }
      },
    })
    const sessionId = await begin(connected, folder.path)
    await prompt(connected, sessionId, promptOf({ ...edit, permission }))
    // Questions and updates come out of the same list, so their order relative to each other is
    // checked too. A question for a foreign session reads "asked for sub-agent".
    const course = connected.seen.map(({ method, params }) =>
      method === 'session/update'
        ? kinds([params as unknown as UpdateParams])[0]
        : `asked${params.sessionId === sessionId ? '' : ` for ${String(params.sessionId)}`}`,
    )
    expect(course).toEqual(expected)
  })
})

test('what the library does not know is sent as it was written', async () => {
  using scripted = scriptedAgent({ opened: [], initialize: { protocolVersion: 1, _meta: { steering: true } } })
  // The answer to this request becomes the {answer} that the last step says.
  await using connected = await connect(scripted, { '_vendor/trust': () => ({ trusted: true }) })
  const sessionId = await begin(connected, '/')
  await prompt(
    connected,
    sessionId,
    promptOf(
      { do: 'print', text: 'Loading the model…\n' },
      { do: 'update', update: { sessionUpdate: 'weather', sky: 'blue' }, _meta: { vendor: 1 }, session: 'elsewhere' },
      { do: 'notify', method: '_vendor/busy', params: { level: 2 } },
      { do: 'request', method: '_vendor/trust', params: { path: '/' } },
      { do: 'say', text: '{answer}', chunk: 8 },
    ),
  )
  const spoken = (text: string) => ({
    method: 'session/update',
    params: { sessionId, update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } } },
  })
  // The session's id is added to what names no session of its own. The answer {"trusted":true} has
  // 16 characters, so chunks of 8 give exactly two updates.
  expect(connected.seen).toEqual([
    {
      method: 'session/update',
      params: { sessionId: 'elsewhere', update: { sessionUpdate: 'weather', sky: 'blue' }, _meta: { vendor: 1 } },
    },
    { method: '_vendor/busy', params: { sessionId, level: 2 } },
    { method: '_vendor/trust', params: { sessionId, path: '/' } },
    spoken('{"truste'),
    spoken('d":true}'),
  ])
  // The printed line is not a protocol message, so it is found in the program's output and not in
  // seen.
  expect(connected.program.output).toContain('\nLoading the model…\n')
})

test('a person gets a question, a plan and an echo by plain words', async () => {
  using scripted = scriptedAgent({ opened: [] })
  await using connected = await connect(scripted, {
    'elicitation/create': () => ({ action: 'accept', content: { answer: 'red' } }),
  })
  const sessionId = await begin(connected, '/')
  // Two lines give two steps in one turn: a question with two choices, then a plan of two entries.
  await prompt(connected, sessionId, 'ask Which colour? red, green\nplan mix, paint')
  expect(connected.seen[0]).toMatchObject({
    method: 'elicitation/create',
    params: { message: 'Which colour?', requestedSchema: { properties: { answer: { enum: ['red', 'green'] } } } },
  })
  const plans = connected.updates().filter(({ update }) => update.sessionUpdate === 'plan')
  // A plan is sent whole each time, one entry further on: two entries take three updates until
  // both are completed.
  expect(plans.map(({ update }) => (update.entries as Params[]).map(({ status }) => status))).toEqual([
    ['in_progress', 'pending'],
    ['completed', 'in_progress'],
    ['completed', 'completed'],
  ])
  // Empties the shared list in place, so that the updates read below belong to the next prompt
  // alone.
  connected.seen.length = 0
  // The added context contains "edit it", which would be a command if it were read. The echo must
  // give back just the text after the context.
  await prompt(
    connected,
    sessionId,
    '<orvane-context>\nedit it\n</orvane-context>\n\n(End of the context that Orvane added.)\n\nHello',
  )
  const text = connected.updates().map(({ update }) => (update.content as { text: string }).text)
  expect(text.join('')).toMatch(/^You said: Hello\n/)
})

test('steering joins the running turn, other prompts wait, and a cancelled turn ends as such', async () => {
  using scripted = scriptedAgent({
    opened: [],
    prompts: {
      first: [
        { do: 'say', text: 'one' },
        { do: 'request', method: '_test/hold' },
      ],
    },
  })
  // The first turn stays open until this promise is resolved, which leaves room to steer it and to
  // queue another prompt.
  const held = Promise.withResolvers<void>()
  await using connected = await connect(scripted, { '_test/hold': () => held.promise.then(() => ({})) })
  const sessionId = await begin(connected, '/')
  const first = prompt(connected, sessionId, 'first')
  // Steering can only join a turn that is running, so the first words are awaited.
  await waitUntil(() => connected.updates().length === 1, { what: 'the first words' })
  // Not awaited here, since it can't end before it is cancelled at the close of the test.
  const waiting = prompt(connected, sessionId, 'hang')
  const steering = { sessionId, prompt: [{ type: 'text', text: 'say two' }] }
  expect(await connected.agent.request('_session/steering', steering)).toEqual({ outcome: 'injected' })
  // Lets the first turn go on. The steering text then shows up as an update of its own, followed
  // by the "two" that it asked for.
  held.resolve()
  await first
  expect(connected.updates().map(({ update }) => (update.content as { text: string }).text)).toEqual([
    'one',
    'say two',
    'two',
  ])
  // The first turn is over by now, so the cancellation meets the prompt that hangs. It ends with a
  // stop reason and not with an error.
  await connected.agent.notify('session/cancel', { sessionId })
  expect(await waiting).toEqual({ stopReason: 'cancelled' })
})

test('nothing works before the sign-in, which holds for later processes too', async () => {
  using scripted = scriptedAgent({ needsSignIn: true })
  await using first = await connect(scripted)
  await expect(begin(first, '/')).rejects.toMatchObject({ code: -32000 })
  await first.agent.request('authenticate', { methodId: 'scripted-sign-in' })
  // This process never authenticates, so the sign-in has to come from what the first one left
  // behind.
  await using second = await connect(scripted)
  await expect(begin(second, '/')).resolves.toBeTruthy()
})

test('answers can be fixed by method, and a turn can fail', async () => {
  using scripted = scriptedAgent({
    answers: {
      'session/load': { error: { message: 'Broken copy', data: { reason: 'copy' } } },
      '_vendor/scheduled': { result: { pending: 2 } },
    },
  })
  await using connected = await connect(scripted)
  const sessionId = await begin(connected, '/')
  // The scripted error names no code, so the agent fills in -32603, JSON-RPC's internal error.
  await expect(connected.agent.request('session/load', { sessionId, cwd: '/', mcpServers: [] })).rejects.toMatchObject({
    code: -32603,
    message: 'Broken copy',
    data: { reason: 'copy' },
  })
  expect(await connected.agent.request('_vendor/scheduled', {})).toEqual({ pending: 2 })
  // Methods without a fixed answer are refused with -32601, method not found.
  await expect(connected.agent.request('_vendor/other', {})).rejects.toMatchObject({ code: -32601 })
  await expect(prompt(connected, sessionId, 'fail Out of credit')).rejects.toThrow('Out of credit')
})

test('the program dies at once or in the middle of an answer, or outlives everything but kill -9', async () => {
  using brief = scriptedAgent({
    start: [
      { do: 'complain', text: 'No such model' },
      { do: 'die', code: 7 },
    ],
  })
  // Started without connect, because this program ends before any message could be exchanged.
  const dead = await startProgram(brief)
  expect(await dead.exited).toEqual({ code: 7, signal: null })
  expect(dead.output).toBe('No such model\n')

  using scripted = scriptedAgent({ opened: [], start: [{ do: 'survive' }, { do: 'leave-child', escapes: true }] })
  await using connected = await connect(scripted)
  const sessionId = await begin(connected, '/')
  connected.program.signal('SIGTERM')
  // The log shows that the signal has arrived. The prompt below still gets an answer begun, so the
  // program has outlived it.
  await waitUntil(() => scripted.log().some(({ text }) => text === 'SIGTERM'), { what: 'the signal' })
  const lastWords = promptOf({ do: 'say', text: 'Half an' }, { do: 'die', signal: 'SIGKILL' })
  // The connection breaks in the middle of the turn, and the pending prompt must be rejected, not
  // left waiting. What was said before the death has still arrived.
  await expect(prompt(connected, sessionId, lastWords)).rejects.toThrow(/closed/)
  expect(connected.updates()).toHaveLength(2)
  // A process ended by a signal has no exit code, hence null.
  expect(await connected.program.exited).toEqual({ code: null, signal: 'SIGKILL' })
  const child = Number(scripted.log().find(({ kind }) => kind === 'child')?.text)
  expect(await isProcessAlive(child)).toBe(true)
  // Disposed by hand to see that this also ends the child that the killed agent left behind. The
  // using declaration disposes it once more when the test ends, so disposing has to bear being
  // repeated.
  scripted[Symbol.dispose]()
  await waitUntil(async () => !(await isProcessAlive(child)), { what: 'the child to end with its agent' })
})
