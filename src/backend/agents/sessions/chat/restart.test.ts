/*
 * Drives a session against a scripted agent, ends its back end at an awkward moment, and lets
 * another one take over from the same stored state. An orderly end goes through `detachOrbiter`, a
 * kill is played by closing the connection, and the next back end mostly attaches again with
 * `orbiterReattach`. What counts is seen from two sides: the log, read as a transcript, tells what
 * the user sees, and the agent's own record tells how often it was started or sent something.
 * Timing is steered by waiting for states, transcript lines and files, so each cut has to come
 * after the step that it is meant to follow.
 */
import { existsSync, globSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openBackEnd, settled, transcriptOf } from './testing/test-session.ts'

// Three back ends take turns here: the first leaves while a permission is asked for, the second
// answers it and leaves in the middle of a sentence, and the third sees the end and sends the
// queued prompt.
test.each(['lets go of', 'loses'])(
  'a back end that %s an agent finds it at work, and nothing is lost or said twice',
  async (how) => {
    const { start, log, agent } = openBackEnd({ road: 'Orbiter' })
    const first = await start()
    // The slow sentence gives the second back end time to leave while the agent is still talking.
    const steps = promptOf(
      { do: 'say', text: 'Before. ' },
      { do: 'tool', call: { title: 'Look' }, permission: {} },
      { do: 'say', text: 'One two three four five six seven eight nine ten. ', everyMs: 30 },
      { do: 'say', text: 'After.' },
    )
    first.sendPrompt(steps, { promptId: 'p' })
    await settled(first, 'waiting')
    // The turn is waiting for an answer, so this prompt is queued. It has to outlive two changes
    // of back end before its own turn begins.
    first.sendPrompt('say next')
    const question = first.toRecord().pendingRequests![0]!

    // Detaching can be awaited, but a closed connection is only noticed afterwards, so the loss is
    // complete once the state says so.
    const letGo = async () => {
      if (how === 'lets go of') return first.detachOrbiter()
      first.orbiterBinding!.connection.close()
      await settled(first, 'disconnected')
    }
    await letGo()
    const second = await start({ orbiterReattach: true })
    expect(second.state).toBe('waiting')
    // The question keeps its request id across the restart, which is why the id read from the
    // first back end can still be answered on the second.
    expect(second.toRecord().pendingRequests).toEqual([{ ...question, restored: true }])
    expect(second.resolvePermission(question.requestId, 'allow')).toBe(true)
    // Leaving before the sentence has begun would not test that a message is carried on across
    // back ends.
    await waitUntil(() => transcriptOf(log()).at(-1)?.startsWith('agent: One two'), { what: 'the agent to go on' })

    await second.detachOrbiter()
    // No back end is attached now, so the agent's own conversation file has to show that it went
    // on to the end by itself.
    const conversation = globSync(join(agent.folder, '**', `${second.acpSessionId}.jsonl`))[0]!
    await waitUntil(() => readFileSync(conversation, 'utf8').includes('After.'), { what: 'the agent to finish alone' })
    const third = await start({ orbiterReattach: true })
    await waitUntil(() => transcriptOf(log()).at(-1) === 'ended: end_turn', { what: 'the end' })
    await settled(third, 'unread')
    await waitUntil(() => transcriptOf(log()).includes('agent: next'), { what: 'the queued prompt' })
    await settled(third, 'unread')
    // The sentence reached the log through two back ends and still is one line, with no word
    // missing or repeated.
    expect(transcriptOf(log())).toEqual([
      `user: ${steps}`,
      'agent: Before. ',
      'tool_call pending',
      'permission_request',
      'queued: say next',
      'permission: allow',
      'tool_call_update in_progress',
      'tool_call_update completed',
      'agent: One two three four five six seven eight nine ten. After.',
      'ended: end_turn',
      'user: say next',
      'agent: next',
      'ended: end_turn',
    ])
    // One start means that both later back ends found the same agent. The two prompts are the
    // steps and `say next`, so neither was sent again.
    expect(agent.log().filter(({ kind }) => kind === 'start')).toHaveLength(1)
    expect(agent.received('session/prompt')).toHaveLength(2)
  },
)

// The agent waits 300 ms at its start, so that the detachment falls between the request to
// initialize and its answer.
test('a back end that ends while an agent starts leaves the start to the next one', async () => {
  const { create, start, adapter, agent } = openBackEnd({
    road: 'Orbiter',
    script: { start: [{ do: 'wait', ms: 300 }] },
  })
  const first = create()
  const starting = first.initialize(adapter)
  await waitUntil(() => agent.log().length > 0 && first.transport.ledger?.live, { what: 'the agent' })
  await first.detachOrbiter()
  await expect(starting).rejects.toThrow('Session detached')
  const second = await start({ orbiterReattach: true })
  second.sendPrompt('say here')
  await settled(second, 'unread')
  // The second back end must make do with the request that the first one sent: a repeated
  // `initialize` would count 2 here.
  expect(agent.received('initialize')).toHaveLength(1)
  expect(agent.log().filter(({ kind }) => kind === 'start')).toHaveLength(1)
})

// `turns` is the number of `session/prompt` requests, and `how` is the word that the transcript
// puts before the prompt. A prompt that finds its turn ended needs one of its own, hence 2 and
// `user`.
test.each([
  { when: 'still runs', how: 'steered', turns: 1 },
  { when: 'has ended', how: 'user', turns: 2 },
  { when: 'still runs, and is taken back just', how: 'steered', turns: 1, isTakenBack: true },
  { when: 'still runs, and is followed by another', how: 'steered', turns: 1, next: ['say last'] },
])('a prompt on its way into a turn that $when after a restart is sent once', async (given) => {
  const { how, turns, isTakenBack = false, next = [] } = given
  const script = { initialize: { _meta: { steering: { supported: true } } } }
  const { create, start, adapter, log, agent, folder } = openBackEnd({ road: 'Orbiter', script })
  const [ending, ended] = [join(folder, 'ending'), join(folder, 'ended')]
  const first = await start()
  first.sendPrompt(
    promptOf({ do: 'say', text: 'Begin.' }, { do: 'wait-for-file', path: ending }, { do: 'edit', path: ended }),
  )
  await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
  const { ledger } = first.transport
  const request = ledger!.request.bind(ledger)
  // Replaced only after the first prompt has gone out, so that it catches the steering request.
  // The request is made before the connection closes: the agent can get it, but this back end
  // never hears the answer.
  ledger!.request = (method, params) => {
    const answer = request(method, params)
    first.orbiterBinding!.connection.close()
    return answer
  }
  first.sendPrompt('say more', { promptId: 'more' })
  await settled(first, 'disconnected')
  // The first file lets the agent go on, and the agent writes the second as its last step. The
  // turn thus ends while no back end is there to see it.
  if (turns === 2) {
    writeFileSync(ending, '')
    await waitUntil(() => existsSync(ended), { what: 'the end of the turn' })
  }

  const second = create()
  // Registered before the session attaches, so the removal comes while the agent's answer is still
  // being waited for. As the agent did take the prompt, it must still show up as steered.
  if (isTakenBack) void second.attachedGate.passed.then(() => second.dropPrompt('more', 'removed'))
  await second.initialize(adapter, { orbiterReattach: true })
  for (const text of next) second.sendPrompt(text)
  // The turn is held open until nothing is parked, because `say last` can only be steered into a
  // turn that still runs.
  await waitUntil(() => !second.hasParkedPrompts(), { what: 'the prompt to be taken' })
  writeFileSync(ending, '')
  await waitUntil(() => transcriptOf(log()).includes('agent: more'), { what: 'the answer' })
  await settled(second, 'unread')
  await waitUntil(() => transcriptOf(log()).includes(`${how}: say more`), { what: 'the prompt in the transcript' })
  const received = ['session/prompt', '_session/steering'].map((method) => agent.received(method).length)
  // With `say last` following, this is [1, 2]: one turn and two steering requests. For the turn
  // that had ended it is [2, 1], as the prompt was offered once and then sent by itself.
  expect(received).toEqual([turns, 1 + next.length])
  expect(second.hasParkedPrompts()).toBe(false)
})

test('an agent that has heard nothing yet when the back end is killed waits for its prompt, and isn’t starting still', async () => {
  const { start } = openBackEnd({ road: 'Orbiter' })
  const first = await start()
  first.orbiterBinding!.connection.close()
  await settled(first, 'disconnected')
  const second = await start({ orbiterReattach: true })
  expect(second.state).toBe('initialized')
})

// Without the stored mark, the finished answer would bring the session back as `unread`.
test('an answer that somebody has read is not new again when the back end is killed', async () => {
  const { start } = openBackEnd({ road: 'Orbiter' })
  const first = await start()
  first.sendPrompt('say hello')
  await settled(first, 'unread')
  first.markRead()
  first.orbiterBinding!.connection.close()
  await settled(first, 'disconnected')
  const second = await start({ orbiterReattach: true })
  expect(second.state).toBe('idle')
})

test('a command that is allowed for the session is not asked about again, in other words or after a kill', async () => {
  const { start, log } = openBackEnd({ road: 'Orbiter' })
  const first = await start()
  // Only the description differs between the two calls. The permission has to be recognised by the
  // command, not by the whole input.
  const look = (description: string) => {
    const call = { title: 'ls', kind: 'execute', rawInput: { command: 'ls', description } } as const
    return promptOf({ do: 'tool', call, permission: {} })
  }
  first.sendPrompt(look('Look'))
  await settled(first, 'waiting')
  first.resolvePermission(first.toRecord().pendingRequests![0]!.requestId, 'allow', { forSession: true })
  first.orbiterBinding!.connection.close()
  await settled(first, 'disconnected')
  const second = await start({ orbiterReattach: true })
  await settled(second, 'unread')
  second.sendPrompt(look('Look again'))
  const count = (type: string) => log().filter((update) => update.type === type).length
  // A second question would keep the turn from completing. Waiting for either outcome lets the
  // count below fail at once, not the wait.
  await waitUntil(() => count('turn_complete') === 2 || second.state === 'waiting', { what: 'the second turn' })
  expect(count('permission_request')).toBe(1)
})

test('an agent keeps the further folders of its task when its tools change after a restart', async () => {
  const sessionCapabilities = { resume: {}, additionalDirectories: {} }
  const script = { initialize: { agentCapabilities: { sessionCapabilities } } }
  const additionalDirectories = ['/library']
  const { start, agent } = openBackEnd({ road: 'Orbiter', script, additionalDirectories })
  const first = await start()
  first.sendPrompt('say hello')
  await settled(first, 'unread')
  await first.detachOrbiter()
  const second = await start({ orbiterReattach: true })
  // The tools are applied again by resuming the conversation, and that request has to name the
  // folders anew.
  expect(second.reapplyMcp(() => {})).toBe(true)
  await waitUntil(() => agent.received('session/resume')[0], { what: 'the new tools' })
  expect(agent.received('session/resume')[0]!.params).toMatchObject({ additionalDirectories })
})

test.each(['before its turn is stopped', 'while that is found out'])(
  'a prompt that an agent has not read comes back when the back end ends %s',
  async (when) => {
    const script = { initialize: { _meta: { steering: { supported: true } } } }
    const looks = [Promise.withResolvers<string[]>()]
    // The first look gets a promise that never settles, and later ones get an empty list, meaning
    // that the agent read nothing. For the other case the open promise is taken out below, so that
    // every look is answered.
    const readTurnPrompts = vi.fn<() => Promise<string[]>>(() => looks.pop()?.promise ?? Promise.resolve([]))
    const { start, log } = openBackEnd({ road: 'Orbiter', script, adapter: { readTurnPrompts } })
    const first = await start()
    first.sendPrompt(promptOf({ do: 'say', text: 'Begin.' }, { do: 'hang' }))
    await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
    await first.sendPrompt('say unread').delivery
    if (when === 'while that is found out') {
      await first.cancel()
      await waitUntil(() => readTurnPrompts.mock.calls.length > 0, { what: 'the look' })
    } else looks.pop()
    await first.detachOrbiter()
    const second = await start({ orbiterReattach: true })
    await second.cancel()
    await waitUntil(() => transcriptOf(log()).includes('held: 1'), { what: 'the prompt to come back' })
    second.sendPrompt('say next')
    await settled(second, 'unread')
    // The prompt that came back is held until the next one is sent, and then both go out as one,
    // with a blank line between.
    expect(transcriptOf(log())).toContain('user: say unread\n\nsay next')
  },
)

const begin = promptOf({ do: 'say', text: 'Begin.' }, { do: 'hang' })

// The agent's last turn is compared with what was handed over. In the first row `say unread` is
// absent from it and comes back; in the second the turn isn't the one known here, so nothing does.
test.each([
  { name: 'comes back once', lastTurn: [begin, 'say read'], sent: 'say unread\n\nsay next' },
  { name: 'stays with a conversation that went on elsewhere', lastTurn: ['say more'], sent: 'say next' },
])('a prompt that an agent had not read when the machine was switched off $name', async ({ lastTurn, sent }) => {
  const script = { initialize: { _meta: { steering: { supported: true } } } }
  const adapter = { readTurnPrompts: async () => lastTurn }
  const { create, start, log, agent, database, adapter: scripted } = openBackEnd({ road: 'Orbiter', script, adapter })
  const first = await start()
  first.sendPrompt(begin)
  await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
  for (const text of ['say read', 'say unread']) await first.sendPrompt(text).delivery
  const { orbiter } = first.orbiterBinding!.record
  await first.detachOrbiter()
  // With both processes dead there is nothing to attach to, and the conversation can only be
  // resumed by its handle.
  for (const pid of [orbiter.pid, agent.log()[0]!.pid]) process.kill(pid, 'SIGKILL')

  const resumed = { resumeHandle: first.acpSessionId }
  const getExisting = () => database.getOrbiterSession(first.id)
  const open = () => Promise.reject(new Error('no Orbiter'))
  // A start that fails in between must neither use up the unread prompt nor bring it back a second
  // time.
  const failing = create({ services: { orbiters: { getExisting, open } } })
  await expect(failing.initialize(scripted, resumed)).rejects.toThrow('no Orbiter')
  await failing.terminate({ retainQueue: true })
  const second = await start(resumed)
  second.sendPrompt('say next')
  await settled(second, 'unread')
  expect(transcriptOf(log()).filter((line) => line.startsWith('user: say'))).toEqual([`user: ${sent}`])
})

test.each(['the same', 'the next'])(
  'a prompt that comes just after the death of its agent is kept by %s back end, and sent once',
  async (which) => {
    const { start, log, agent } = openBackEnd({ road: 'Orbiter' })
    const first = await start()
    const agentPid = agent.log()[0]!.pid
    const orbiterPid = first.orbiterBinding!.record.orbiter.pid
    // The Orbiter notices nothing until the prompt is on its way.
    process.kill(orbiterPid, 'SIGSTOP')
    process.kill(agentPid, 'SIGKILL')
    // A killed process stays in `/proc` as a zombie, state Z, until its parent collects it. A
    // single task left means that its other threads are gone too.
    const isDead = () =>
      readdirSync(`/proc/${agentPid}/task`).length === 1 &&
      readFileSync(`/proc/${agentPid}/stat`, 'utf8').includes(') Z ')
    await waitUntil(isDead, { what: 'the death' })
    first.sendPrompt('say hello')
    await settled(first, 'running')
    // The connection is cut before the Orbiter wakes up, so that only the next back end can learn
    // of the death.
    if (which === 'the next') first.orbiterBinding!.connection.close()
    process.kill(orbiterPid, 'SIGCONT')
    const errored = which === 'the next' ? await start({ orbiterReattach: true }) : first
    await settled(errored, 'errored')
    const held = log().find((update) => update.type === 'prompts_held')
    expect(held).toMatchObject({ detail: { message: expect.stringContaining('Agent process exited') } })

    await errored.stopOrbiter({ retainQueue: true })
    const resumed = await start()
    resumed.resendHeldPrompts(held!.detail.restoreId!)
    await settled(resumed, 'unread')
    expect(transcriptOf(log())).toContain('agent: hello')
    // The record covers both agents: the dead one never got the prompt, and the new one got it
    // once.
    expect(agent.received('session/prompt')).toHaveLength(1)
  },
)
