/*
 * Runs a test manager against a scripted agent and checks what becomes of a session when its agent
 * is replaced: by a restart, a reconnect, a rewind to an earlier prompt, or a switch between chat
 * and terminal. The helpers build on one another: one starts a session, one adds an outside
 * transcript that the test can write to, and one holds a conversation of three prompts. A test
 * then breaks off or overlaps operations and reads the outcome from the agent's log, the database
 * and the shown transcript. Waiting for a settled state between steps matters, because sending a
 * prompt does not wait for its answer.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { describe, expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { isPrompt } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { ManagerPorts } from '../manager-ports.ts'
import type { SessionInbox } from '../ports/session-inbox.ts'
import type { TerminalAgents, TerminalAgentSession } from '../ports/terminal-agents.ts'
import { noInbox, noTerminalAgents, noTranscriptFiles } from '../testing/quiet-ports.ts'
import {
  openTestManager,
  scripted,
  transcript,
  type TestManager,
  type TestManagerSetup,
} from '../testing/test-manager.ts'
import { reconnectStartsFresh } from './fresh-start.ts'

/**
 * Starts one session on a fresh test manager. What is in `start` is spread last, so a test can add
 * fields such as `taskId` or override the defaults.
 */
async function openSession(setup?: TestManagerSetup, start = {}) {
  const opened = openTestManager(setup)
  const { manager, folder, agent } = opened
  const { sessionId: id } = await manager.startSession({ adapterId: scripted, worktreePath: folder, ...start })
  // Counts launches in the agent's log when called, so it gives 1 after opening and 2 once a
  // replacement has run. `record` is likewise looked up anew on each call and shows the current
  // state.
  const starts = () => agent.log().filter(({ kind }) => kind === 'start').length
  return { ...opened, id, starts, record: () => manager.findSessionRecord(id)! }
}

test('a restart gives a session another agent, which goes on with its conversation and its queue', async () => {
  const opened = await openSession()
  const { manager, id, starts, settled, agent, context } = opened
  await manager.sendPrompt(id, { text: 'say one' })
  await settled(id, 'unread')
  // The hang keeps this turn open, so only the restart can end it and the prompt sent next really
  // has to wait in the queue.
  await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'At work.' }, { do: 'hang' }) })
  await settled(id, 'running')
  await manager.sendPrompt(id, { text: 'say next', afterTurn: true })
  // Answering with an empty list keeps the test from running a real login shell; only the request
  // to read it again is of interest.
  const reload = vi.spyOn(context.launching.loginShell, 'captureLoginShellPath').mockResolvedValue([])
  // Both calls are made without waiting, so the last prompt arrives while the restart is under way
  // and must neither get lost nor overtake the queued one.
  await Promise.all([manager.restartSession(id, { reloadEnv: true }), manager.sendPrompt(id, { text: 'say last' })])
  await waitUntil(() => transcript(opened, id).join().includes('last'), { what: 'the last prompt' })
  await settled(id, 'unread')
  expect(starts()).toBe(2)
  expect(reload).toHaveBeenCalledWith({ again: true })
  // Two starts but a single `session/new` show that the second agent took up the existing
  // conversation instead of opening another.
  expect(agent.received('session/new')).toHaveLength(1)
  expect(transcript(opened, id).join('\n')).toMatch(/say next[^]*say last/)
})

test('a restart that is to spare what an agent does leaves it alone until it rests', async () => {
  const { manager, id, starts, settled, folder, context } = await openSession()
  const restart = () => manager.restartSession(id, { unlessAtWork: true })
  const done = join(folder, 'done')
  // The turn lasts until the file exists, which lets the test decide when the agent comes to rest.
  await manager.sendPrompt(id, { text: promptOf({ do: 'wait-for-file', path: done }) })
  await settled(id, 'running')
  await expect(restart()).rejects.toMatchObject({ code: 'session_busy' })
  writeFileSync(done, '')
  await settled(id, 'unread')
  const { tracker } = context.live.acp.get(id)!
  // The turn is over by now, but a detached task still counts as work: with it in the census the
  // restart is refused, and with an empty census it goes through.
  const server = { taskId: 't', role: 'detached', agent: false, ambient: false, description: 'Serve' } as const
  tracker.replaceCensus([server], Date.now())
  await expect(restart()).rejects.toMatchObject({ code: 'session_busy' })
  tracker.replaceCensus([], Date.now())
  // Both refusals must have left the first agent running, so the count is still 1 before the
  // restart that is allowed.
  expect(starts()).toBe(1)
  await restart()
  expect(starts()).toBe(2)
})

test('a session that is restarted is shown as starting before its new agent runs', async () => {
  const prepareLaunch = vi.fn<NonNullable<AgentAdapter['prepareLaunch']>>(({ env }) => ({ env }))
  const { manager, id, context } = await openSession({ adapter: { prepareLaunch } })
  const shown: string[] = []
  context.events.on('state-changed', ({ state }) => shown.push(state))
  // Set only after the session was opened, so it applies to the launch of the restart and not to
  // the first one. The check runs inside the launch hook because the order matters: by then the
  // last state shown must already be `spawning`.
  prepareLaunch.mockImplementationOnce(({ env }) => {
    expect(shown.at(-1)).toBe('spawning')
    return { env }
  })
  await manager.restartSession(id)
  expect(shown).toContain('terminated')
})

test('an agent that began a new conversation by itself goes on with that one', async () => {
  // Turns the agent's notification into the news that its conversation is now called `new`,
  // whatever the notification holds.
  const readBeat = () => [{ type: 'host-conversation', conversationId: 'new' } as const]
  const adapter = { acpExtensions: { requests: {}, notifications: { '_host/conversation': readBeat } } }
  const { manager, id, settled, agent, db, record } = await openSession({ adapter })
  const { conversationId: former } = record()
  await manager.sendPrompt(id, { text: promptOf({ do: 'notify', method: '_host/conversation' }) })
  await settled(id, 'unread')
  // The new id becomes the handle to resume by, and the former one is kept among the prior ids, so
  // the earlier part can still be found.
  expect(db.getSessionMetadata(id)).toMatchObject({ resumeHandle: 'new', priorPlatformIds: [former] })
  // The bridge still knows the conversation by its first id.
  await manager.sendPrompt(id, { text: 'say hello' })
  await waitUntil(() => agent.received('session/prompt').length === 2, { what: 'the next prompt' })
  expect(agent.received('session/prompt').map(({ params }) => params.sessionId)).toEqual([former, former])
  await manager.stopSession(id)
  // Whether this reconnect succeeds is not the point, so a failure is swallowed; what counts is
  // the id that the resume request carried.
  await manager.reconnectSession(id).catch(() => {})
  expect(agent.received('session/resume').at(-1)?.params.sessionId).toBe('new')
})

/** A session that was prompted once, and whose program keeps a transcript of its own, as `note` writes it. */
async function openWithTranscript(setup?: TestManagerSetup) {
  // Plays the part of the program's own transcript. `note` appends to it and `read` hands out the
  // same array, so a later note is seen by the next read without further setup.
  const log: SequencedUpdate[] = []
  const note = (text: string) =>
    log.push({ seq: log.length + 1, update: { type: 'user_prompt', text }, at: new Date().toISOString() })
  const read = async () => ({ epoch: 'file', log, transcriptStatus: 'ok', transcriptTruncated: false })
  const transcripts = { ...noTranscriptFiles, read, locate: async () => '/no/file.jsonl', readWhole: read }
  // With `lateWritesMs` at 0 a note counts as said outside at once. A test that passes its own
  // `times` replaces this object as a whole, since the spread is shallow.
  const options = { transcripts, times: { lateWritesMs: 0 }, ...setup?.options }
  const opened = await openSession({ ...setup, adapter: { externalTranscripts: {} }, options })
  const { manager, id, settled } = opened
  await manager.sendPrompt(id, { text: 'say one' })
  // The program writes down the prompt it was sent, too. The manager therefore meets `say one` in
  // both places and must not take it for something new.
  note('say one')
  await settled(id, 'unread')
  // Takes just the database, so it can also be asked about the manager that follows after a
  // restart of the back end.
  const promptsIn = ({ db }: Pick<TestManager, 'db'>) =>
    db.getSessionUpdates(id).flatMap(({ update }) => (update.type === 'user_prompt' ? update.text : []))
  return { ...opened, log, note, promptsIn }
}

test('a chat that the person went on with outside of Orvane has those turns too, once', async () => {
  const opened = await openWithTranscript()
  const { manager, id, note, promptsIn } = opened
  // Times are kept in whole milliseconds; the short pause gives the next note a time later than
  // what came before it.
  await setTimeout(2)
  note('While it rested')
  // Two rounds are needed to prove the word "once": the second reconnect reads the whole log
  // again, with `While it rested` and `Outside` in it, and may add only `Outside again`.
  for (const outside of ['Outside', 'Outside again']) {
    await manager.stopSession(id)
    await setTimeout(2)
    note(outside)
    await manager.reconnectSession(id)
  }
  expect(promptsIn(opened)).toEqual(['say one', 'While it rested', 'Outside', 'Outside again'])
})

test.each([
  { name: 'begun in a terminal', row: { strategySwitchFrom: 'terminal', hasMessages: true } as const },
  { name: 'taken over from an agent program', row: { origin: 'import' } as const },
])('a conversation $name goes on as a chat with the times of its messages', async ({ row }) => {
  const { manager, id, db, log } = await openWithTranscript()
  await manager.stopSession(id)
  const { adapterId, worktreePath, resumeHandle, createdAt, lastActiveAt } = db.getSessionMetadata(id)!
  // The second session shares the resume handle, and so the conversation, but has no updates
  // stored under its own id. Its messages can therefore only come from the transcript that is
  // read.
  const stored = { adapterId, worktreePath, resumeHandle, createdAt, lastActiveAt }
  db.saveSessionMetadata({ id: 'earlier', ...stored, ...row })
  await manager.reconnectSession('earlier')
  const prompts = db.getSessionUpdates('earlier').filter(({ update }) => isPrompt(update))
  // The times must be those of the transcript, not the moment at which the messages were brought
  // in.
  expect(prompts.map(({ at }) => at)).toEqual(log.map(({ at }) => at))
})

// The same note is judged by its age. With 0 ms allowed for late writes, `Noted` is taken as
// outside words and a new agent has to start to know of them, making 2 starts. With 60,000 ms it
// passes for a late record of the agent's own turn, so it is left out and the first agent stays,
// making 1 start.
test.each([
  {
    name: 'words from outside',
    lateWritesMs: 0,
    followers: 1,
    prompts: ['Noted', 'say two', 'say three'],
  },
  { name: 'a late note of what it was sent', lateWritesMs: 60_000, followers: 0, prompts: ['say two', 'say three'] },
])(
  'an agent that rests beside $name is followed by $followers others',
  async ({ lateWritesMs, followers, prompts }) => {
    const opened = await openWithTranscript({ options: { times: { lateWritesMs } } })
    const { manager, id, note, promptsIn, settled, starts } = opened
    await setTimeout(2)
    note('Noted')
    // The second prompt shows that catching up happens once: after `two` has been answered,
    // `three` must not bring yet another agent.
    for (const words of ['two', 'three']) {
      await manager.sendPrompt(id, { text: `say ${words}` })
      // The session was already `unread` from the turn before, so waiting for that state alone
      // could end before this prompt has run. The answer is awaited first.
      await waitUntil(() => transcript(opened, id).includes(`agent: ${words}`), { what: 'the answer' })
      await settled(id, 'unread')
    }
    expect(promptsIn(opened)).toEqual(['say one', ...prompts])
    expect(starts()).toBe(1 + followers)
  },
)

test('an agent that is woken for its inbox knows what was said outside as well', async () => {
  const pointer = { block: '<orvane-inbox>\nLook.\n</orvane-inbox>', throughId: 1, unread: 1 }
  const inbox = { ...noInbox, readsInbox: () => true, pointerFor: () => pointer }
  const opened = await openWithTranscript({ options: { inbox } })
  const { manager, context, id, note, promptsIn, starts } = opened
  // Set once the session is open, hence the restart below, which launches an agent with this in
  // place. No server is run; `open` merely reports a port.
  context.chat.workspaceMcp = {
    open: async () => ({ port: 1, systemPrompt: '', stop: () => {} }),
    callerId: (caller) => caller,
    isParkedForDrain: () => false,
    resumeAfterDrain: async () => {},
  }
  await manager.restartSession(id)
  await setTimeout(2)
  note('Outside')
  expect(await context.delivery.deliverInboxPointer(id)).toBe('dispatched')
  // The three starts are the opening, the restart, and one more because the words from outside had
  // to be taken in before the inbox pointer could be delivered.
  expect(starts()).toBe(3)
  expect(promptsIn(opened)).toContain('Outside')
})

test('it has them also when the machine was switched off while its agent rested', async () => {
  const { id, restart, db, note, promptsIn } = await openWithTranscript({ road: 'Orbiter' })
  const { orbiter, agent } = db.getOrbiterSession(id)!
  const next = await restart('kill')
  // After the back end, both the orbiter and the agent are killed, as no process survives a power
  // cut. Waiting for each to be gone keeps the next manager from finding one that is still alive.
  for (const { pid } of [orbiter, agent!]) {
    process.kill(pid, 'SIGKILL')
    await waitUntil(async () => !(await isProcessAlive(pid)), { what: `the end of ${pid}` })
  }
  note('Outside')
  await next.manager.reconnectSession(id)
  // The prompts are read from the next manager's database: the stored one is still there, and the
  // one from outside was added at reconnect.
  expect(promptsIn(next)).toEqual(['say one', 'Outside'])
})

test('whoever stops a session while it restarts has stopped it', async () => {
  const { manager, id, starts, record } = await openSession()
  // Deliberately not awaited, so that the stop falls into the middle of the restart.
  const restart = manager.restartSession(id)
  await manager.stopSession(id)
  await expect(restart).rejects.toMatchObject({ code: 'session_closed' })
  // One start means that the restart gave up before launching a second agent, rather than
  // launching it and having it stopped.
  expect([starts(), record().state]).toEqual([1, 'terminated'])
  // A stopped session is not revived by a prompt from the composer; the explicit reconnect below
  // is what brings it back.
  await expect(manager.sendPrompt(id, { text: 'say hello', composer: true })).rejects.toThrow('only from Resume')
  await manager.reconnectSession(id)
  expect(record().state).toBe('initialized')
})

// Starting anew gives up the old conversation, so it needs proof that nothing is left. The first
// verdict is for the current id and the second for the prior one: `absent` twice allows it, while
// `unknown` or an error for either forbids it. A pending fork forbids it even with both absent,
// and a conversation never prompted needs no verdict.
test.each([
  { name: 'that was never prompted', row: { hasMessages: false }, fresh: true },
  { name: 'whose agent has lost it', verdicts: ['absent', 'absent'], fresh: true },
  { name: 'of which a part may be there', verdicts: ['absent', 'unknown'], fresh: false },
  { name: 'that nobody can look for', verdicts: ['absent', new Error('no access')], fresh: false },
  { name: 'that is to be forked', row: { forkPending: true }, verdicts: ['absent', 'absent'], fresh: false },
])('a conversation $name starts anew: $fresh', async ({ row, verdicts, fresh }) => {
  const probeAbsence = vi.fn<(id: string) => 'absent' | 'unknown'>((id) => {
    const verdict = verdicts![id === 'now' ? 0 : 1]
    if (verdict instanceof Error) throw verdict
    return verdict as 'absent'
  })
  // Without verdicts the adapter has no probe at all, so the case that was never prompted must be
  // decided from the stored row alone.
  const adapter = { externalTranscripts: verdicts && { probeAbsence } }
  const { context, db } = openTestManager({ adapter })
  const at = '2026-01-01T00:00:00.000Z'
  const conversation = { resumeHandle: 'now', priorPlatformIds: ['before'], hasMessages: true }
  // The case's row is spread last, which lets it turn `hasMessages` off or add `forkPending`.
  db.saveSessionMetadata({ id: 's', adapterId: scripted, createdAt: at, lastActiveAt: at, ...conversation, ...row })
  expect(await reconnectStartsFresh(context, db.getSessionMetadata('s')!)).toBe(fresh)
})

describe('a rewind', () => {
  /** Copies the conversation as the agent itself would, up to the message. */
  const forkAtMessage = vi.fn<NonNullable<AgentAdapter['forkAtMessage']>>(async ({ conversationId }) => conversationId)
  // The text also serves as the message id, so a test can name the message to fork at: the answer
  // to the first prompt is simply `one`.
  const say = (text: string) => ({
    do: 'update' as const,
    update: { sessionUpdate: 'agent_message_chunk', messageId: text, content: { type: 'text', text } },
  })

  async function openConversation({ adapter, ...setup }: TestManagerSetup = {}) {
    const opened = await openSession({ ...setup, adapter: { forkAtMessage, ...adapter } })
    const { manager, id, settled, folder, context } = opened
    const files = ['a', 'b'].map((name) => ({ name, mimeType: 'text/plain', path: `${folder}/${name}` }))
    for (const { path } of files) writeFileSync(path, '')
    for (const text of ['one', 'two', 'three']) {
      await manager.sendPrompt(id, { text: promptOf(say(text)), attachments: text === 'two' ? files : [] })
      await settled(id, 'unread')
      // Takes the session out of `unread`, so that waiting for this state after the next prompt
      // really waits for that turn.
      context.live.require(id).markRead()
    }
    const { epoch, log } = context.live.acp.get(id)!.updates.snapshot()
    // Index 1 is the prompt `two`, the only one with attachments. Rewinding to before its `seq`
    // leaves the first prompt and its answer, and cuts away both `two` and `three`.
    const { seq } = log.filter(({ update }) => update.type === 'user_prompt')[1]!
    // Attachments are kept by their index in the edited prompt, so `[1]` keeps file `b` and drops
    // `a`.
    const request = { epoch, beforeSeq: seq, promptId: 'edited', text: 'say other', keepAttachments: [1] }
    return { ...opened, request, files }
  }

  test('goes on from before the edited prompt, once, however often it is asked for', async () => {
    const opened = await openConversation()
    const { manager, id, settled, request, files, db, starts } = opened
    const { label: title } = db.getSessionMetadata(id)!
    // Requests with the same prompt id are one rewind. The first two overlap, and the third comes
    // after it has finished; these are separate cases for the manager, and in neither may the
    // conversation be forked again.
    await Promise.all([manager.rewindSession(id, request), manager.rewindSession(id, request)])
    await settled(id, 'unread')
    await manager.rewindSession(id, request)
    expect(forkAtMessage).toHaveBeenCalledTimes(1)
    // The fork is made at the last agent message before the cut, and the title is handed along
    // with it.
    expect(forkAtMessage.mock.calls[0]![0]).toMatchObject({ messageId: 'one', title })
    const prompts = db.getSessionUpdates(id).flatMap(({ update }) => (update.type === 'user_prompt' ? update : []))
    // The empty object matches any prompt, so this checks that exactly two are left and that the
    // second is the edited one with its single kept file.
    expect(prompts).toMatchObject([{}, { promptId: 'edited', text: 'say other', attachments: [files[1]] }])
    expect(transcript(opened, id).slice(-2)).toEqual(['agent: other', 'ended: end_turn'])
    expect(starts()).toBe(2)
  })

  // Steering lets a follow-up join the running turn, and `readTurnPrompts` answers that the agent
  // read none of it. When the turn then fails, `say unread` is left over, yet it belongs to the
  // part that the rewind removes.
  test('leaves behind what the agent had not read of a turn that is cut away', async () => {
    const opened = await openConversation({
      adapter: { readTurnPrompts: async () => [] },
      script: { initialize: { _meta: { steering: { supported: true } } } },
    })
    const { manager, id, settled, request, folder, context } = opened
    const failing = `${folder}/failing`
    await manager.sendPrompt(id, {
      text: promptOf({ do: 'wait-for-file', path: failing }, { do: 'fail', message: 'No' }),
    })
    await settled(id, 'running')
    await manager.sendPrompt(id, { text: 'say unread' })
    // The failure may be set off only once the follow-up is part of the turn; otherwise it would
    // be an ordinary prompt sent after the error.
    await waitUntil(() => context.live.acp.get(id)!.inFlightPrompt?.steered.length, { what: 'the follow-up' })
    writeFileSync(failing, '')
    await settled(id, 'errored')
    await manager.rewindSession(id, request)
    await settled(id, 'unread')
    expect(transcript(opened, id)).toContain('user: say other')
  })

  test('finds the message in a conversation that the agent has left since', async () => {
    const { manager, id, settled, request, db } = await openConversation()
    const { resumeHandle } = db.getSessionMetadata(id)!
    db.setSessionPriorPlatformIds(id, ['former'])
    // The first answer, `undefined`, means that the message is not in the current conversation, so
    // the manager has to ask again with the prior id `former`, where it is found.
    forkAtMessage.mockResolvedValueOnce(undefined).mockResolvedValueOnce(resumeHandle)
    await manager.rewindSession(id, request)
    await settled(id, 'unread')
    // The mock is shared by the tests of this block, so only its last two calls are looked at.
    expect(forkAtMessage.mock.calls.slice(-2).map(([{ conversationId }]) => conversationId)).toEqual([
      resumeHandle,
      'former',
    ])
  })

  test('also goes on from a session whose agent has ended', async () => {
    const opened = await openConversation()
    const { manager, id, settled, request } = opened
    await manager.stopSession(id)
    // The request holds the epoch of the live transcript. With the agent gone the history is read
    // anew, and the rewind must name the epoch that this reading gives.
    const { epoch } = await manager.getSessionHistory(id)
    await manager.rewindSession(id, { ...request, epoch })
    await settled(id, 'unread')
    expect(transcript(opened, id).slice(-2)).toEqual(['agent: other', 'ended: end_turn'])
  })

  test('that ends with the back end before its agent starts goes on with the next one', async () => {
    const opened = await openConversation()
    const { manager, id, request, context, restart } = opened
    // A promise that never settles holds the new start at reading the log, so the back end ends
    // after the rewind has begun but before an agent runs.
    const readLog = vi.spyOn(context.db, 'readNamedSessionUpdateLog').mockReturnValue(new Promise(() => {}))
    manager.rewindSession(id, request).catch(() => {})
    await waitUntil(() => readLog.mock.calls.length > 0, { what: 'the new start' })

    const next = await restart()
    // The next manager picks up the prompt from the work recorded as begun. The list must be empty
    // afterwards, or a later back end would send the prompt again.
    await next.manager.resumeCutOffPrompts()
    await next.settled(id, 'unread')
    expect(transcript(next, id).slice(-2)).toEqual(['agent: other', 'ended: end_turn'])
    expect(next.db.listBegunWork('prompt')).toEqual([])
  })

  test('whose session is stopped before its agent starts keeps the prompt for the next one', async () => {
    const opened = await openConversation()
    const { manager, id, request, context, settled } = opened
    // Bound before the spy replaces the method, so the delayed call can still do the real read.
    const read = context.db.readNamedSessionUpdateLog.bind(context.db)
    const stopped = Promise.withResolvers<void>()
    const readLog = vi.spyOn(context.db, 'readNamedSessionUpdateLog')
    readLog.mockImplementationOnce((...args) => stopped.promise.then(() => read(...args)))
    const rewind = manager.rewindSession(id, request)
    await waitUntil(() => readLog.mock.calls.length > 0, { what: 'the new start' })
    const stop = manager.stopSession(id)
    // The read is let go only after the stop was asked for, so the start goes on in a session that
    // is already being stopped. Both promises are awaited before the reconnect, which then has to
    // deliver the edited prompt.
    stopped.resolve()
    await Promise.all([rewind, stop])
    await manager.reconnectSession(id)
    await settled(id, 'unread')
    expect(transcript(opened, id).slice(-2)).toEqual(['agent: other', 'ended: end_turn'])
  })

  // Each row spoils one part of a request that is otherwise valid. Index 3 points past the two
  // files, a lone blank counts as no text once no file is kept either, and `beforeSeq: 1` would
  // leave no earlier message to go on from.
  test.each([
    { what: 'the same file twice', changes: { keepAttachments: [1, 1] }, error: 'Invalid rewind request' },
    { what: 'nothing to say', changes: { text: ' ', keepAttachments: [] }, error: 'Invalid rewind request' },
    { what: 'a file that never was', changes: { keepAttachments: [3] }, error: 'Invalid rewind request' },
    { what: 'another transcript', changes: { epoch: 'old' }, error: 'Invalid rewind request' },
    { what: 'the first prompt', changes: { beforeSeq: 1 }, error: /taken back|Invalid/ },
  ])('is refused with $what', async ({ changes, error }) => {
    const { manager, id, request, starts } = await openConversation()
    await expect(manager.rewindSession(id, { ...request, ...changes })).rejects.toThrow(error)
    // A refusal has to come before anything is touched, so the first agent is still the only one
    // started.
    expect(starts()).toBe(1)
  })

  test('waits for nobody: a busy session keeps its conversation', async () => {
    const { manager, id, request, settled } = await openConversation()
    await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'At work.' }, { do: 'hang' }) })
    await settled(id, 'running')
    await expect(manager.rewindSession(id, request)).rejects.toMatchObject({ code: 'REWIND_BUSY' })
  })
})

describe('a session that is to run the other way', () => {
  // Describes an agent that can run either way. Its `locate` finds a conversation under any id but
  // `lost`, which a later case uses for a missing history.
  const adapter = {
    terminalCommand: 'agent',
    setStrategy: () => {},
    defaultStrategy: 'acp' as const,
    externalTranscripts: { locate: (id: string) => (id === 'lost' ? undefined : id) },
  }

  test('is asked for it only while it rests, and resumes as before when that fails', async () => {
    const opened = await openSession({ adapter }, { taskId: 't' })
    const { manager, id, db, record } = opened
    // With `start: false` only the choice is stored and nothing is launched, which is why it is
    // refused while an agent still runs.
    const choose = (strategy: 'acp' | 'terminal') => manager.switchSessionStrategy(id, strategy, { start: false })
    await expect(choose('terminal')).rejects.toThrow('The agent is still running. Stop it before choosing')
    await manager.stopSession(id)
    await choose('terminal')
    expect(db.getSessionMetadata(id)).toMatchObject({ strategy: 'terminal', strategySwitchFrom: 'acp' })
    await choose('acp')
    // Choosing the former way again before anything ran cancels the switch, so the mark of where
    // it came from has to go as well.
    expect(db.getSessionMetadata(id)).not.toHaveProperty('strategySwitchFrom')

    // There are no terminals here.
    await expect(manager.switchSessionStrategy(id, 'terminal')).rejects.toMatchObject({
      code: 'strategy_switch_unavailable',
      data: { reason: 'launch-failed' },
    })
    // The failed launch must not leave the session marked as a terminal one, or the reconnect
    // below would try the terminal again.
    expect(record()).toMatchObject({ strategy: 'acp' })
    await manager.reconnectSession(id)
    expect(record().state).toBe('initialized')
  })

  test('loses no words that stand unsent in its terminal without a question', async () => {
    const terminals: TerminalAgents = { ...noTerminalAgents, relaunchBlocker: () => 'unsent-text' }
    const { manager, context, id, starts } = await openSession({ adapter, options: { terminals } }, { taskId: 't' })
    // Makes the manager find a terminal for this session, so that the blocker for unsent text is
    // asked. It is taken back before the last check, which is about the real agent still living.
    const found = vi.spyOn(context.live.terminal, 'get').mockReturnValue({
      id,
      retainedPrompt: { pasteOnly: false },
    } as TerminalAgentSession)
    const refusal = { code: 'session_busy', data: { work: 'input' } }
    await expect(manager.switchSessionStrategy(id, 'terminal')).rejects.toMatchObject(refusal)
    found.mockRestore()
    expect([context.live.has(id), starts()]).toEqual([true, 1])
  })

  test('takes along what waited for the chat', async () => {
    const terminal = { id: '', toRecord: () => ({ id: '' }) } as TerminalAgentSession
    // The first launch fails and later ones succeed, so the same switch is tried twice and the
    // queue has to survive the first try.
    const launch = vi.fn<TerminalAgents['launch']>(async () => terminal).mockRejectedValueOnce(new Error('No room'))
    const terminals = { ...noTerminalAgents, launch }
    const save = vi.fn<ManagerPorts['submissions']['save']>()
    const tellSender = vi.fn<SessionInbox['tellSender']>(async () => {})
    const options = {
      terminals,
      submissions: { save, list: () => [], clearAllTerminalSubmissions: () => {} },
      inbox: { ...noInbox, readsInbox: () => true, tellSender },
    }
    const { manager, id, db, settled } = await openSession({ adapter, options }, { taskId: 't' })
    await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'At work.' }, { do: 'hang' }) })
    await settled(id, 'running')
    await manager.sendPrompt(id, { text: 'say next' })
    await manager.sendPrompt(id, { text: 'say last' })
    // The turn hangs, so the switch needs leave to stop live work.
    const choose = () => manager.switchSessionStrategy(id, 'terminal', { stopLiveWork: true })
    await expect(choose()).rejects.toMatchObject({ data: { reason: 'launch-failed' } })
    const kept = db.getSessionPendingPrompts(id)
    expect(kept).toHaveLength(2)
    const ofSystem = { promptId: 'own', position: 2, text: 'Continue', limitContinue: true as const }
    const origin = { kind: 'subagent', action: 'message', toolCallId: 'c', name: 'Explorer' } as const
    const forSubagent = { promptId: 'sub', position: 3, text: 'Look here too', origin }
    const notSent = { promptId: 'held', position: 4, text: 'Too large' }
    const sender = { kind: 'session', sessionId: 'another', via: 'session_send' } as const
    const message = { promptId: 'message', position: 5, text: 'Done here', origin: sender }
    // The queue now mixes kinds that are treated differently. The two typed prompts become one
    // first prompt, joined by a blank line. The `limitContinue` prompt is not passed on, the one
    // for a subagent is dropped but saved as a draft, the held one is stored as a rejected
    // submission, and the message from another session is reported back to its sender.
    db.replaceSessionPendingPrompts(id, [...kept, ofSystem, forSubagent, notSent, message])
    // The hold is known from the update log and not from the queue entry, so it has to be recorded
    // here for `held` to count as held.
    db.appendSessionUpdate(id, { type: 'prompts_held', promptIds: ['held'], detail: { message: 'No' } }, '')
    await choose()
    expect(launch.mock.lastCall?.[0].firstPrompt).toMatchObject({ text: 'say next\n\nsay last' })
    expect(db.getSessionPendingPrompts(id)).toEqual([])
    expect(tellSender.mock.calls).toEqual([[id, 'another', 'Done here']])
    expect(save.mock.calls).toMatchObject([[id, { attemptId: 'held', text: 'Too large', outcome: 'rejected' }]])
    const dropped = db.getSessionUpdates(id).filter(({ update }) => update.type === 'prompt_dropped')
    expect(dropped).toContainEqual(
      expect.objectContaining({ update: { type: 'prompt_dropped', promptId: 'sub', reason: 'subagent-gone' } }),
    )
    expect(db.getEditorDraft('session', id, 'prompt')).toBe('Look here too')
  })

  test('gets what is sent meanwhile only once it runs that way', async () => {
    const terminal = { id: '', toRecord: () => ({ id: '' }) } as TerminalAgentSession
    const terminals = { ...noTerminalAgents, launch: async () => terminal, send: vi.fn<TerminalAgents['send']>() }
    const { manager, id, agent } = await openSession({ adapter, options: { terminals } }, { taskId: 't' })
    const switched = manager.switchSessionStrategy(id, 'terminal')
    // The prompt is sent while the switch is under way. It must wait for the terminal and be sent
    // there, and the chat agent, still alive at first, must receive nothing.
    await Promise.all([switched, manager.sendPrompt(id, { text: 'say next' })])
    expect(terminals.send.mock.lastCall?.slice(0, 2)).toEqual([terminal, 'say next'])
    expect(agent.received('session/prompt')).toEqual([])
  })

  test('brings the prompt that its terminal never took', async () => {
    // Hands over a staged prompt as soon as it is asked. The session was never prompted by the
    // test, so the answer `staged` can come from nowhere else.
    const handOverStagedPrompt: TerminalAgents['handOverStagedPrompt'] = (_, take) => take({ text: 'say staged' })
    const opened = await openSession({ options: { terminals: { ...noTerminalAgents, handOverStagedPrompt } } })
    const { manager, id, settled } = opened
    await manager.stopSession(id)
    await manager.reconnectSession(id)
    await settled(id, 'unread')
    expect(transcript(opened, id)).toContain('agent: staged')
  })

  // Both reasons are checked even with `start: false`: a session without a task and one whose
  // history `locate` cannot find are refused when the choice is made, not at a later launch.
  test.each([
    { name: 'without a task', start: {}, reason: 'no-task' },
    {
      name: 'whose conversation is lost',
      start: { taskId: 't' },
      row: { resumeHandle: 'lost', hasMessages: true },
      reason: 'history-missing',
    },
  ])('stays as it is $name', async ({ start, row, reason }) => {
    const { manager, id, db } = await openSession({ adapter }, start)
    await manager.stopSession(id)
    if (row) db.updateSessionMetadata(id, row)
    const refused = manager.switchSessionStrategy(id, 'terminal', { start: false })
    await expect(refused).rejects.toMatchObject({ data: { reason } })
  })
})

test('a prompt reaches an agent that was only being started when the last back end was killed', async () => {
  const { manager, folder, db, restart } = openTestManager({ road: 'Orbiter' })
  // Claims success without writing, so the database never learns which agent the orbiter runs.
  // That is the state left when a back end dies between launching the agent and recording it.
  const setAgent = vi.spyOn(db, 'setOrbiterAgentIdentity').mockReturnValue(true)
  const { sessionId: id } = await manager.startSession({ adapterId: scripted, worktreePath: folder })
  expect(setAgent).toHaveBeenCalled()
  const next = await restart('kill')
  await next.manager.sendPrompt(id, { text: 'say hello' })
  // The next manager has to get the prompt to an agent although the stored session does not name
  // one.
  await waitUntil(() => transcript(next, id).includes('agent: hello'), { what: 'the answer' })
})
