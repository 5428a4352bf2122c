/*
 * Runs a chat session against a scripted agent, once as a child and once in an Orbiter, and checks
 * the transcript, the session's state and the stored queue. The prompt itself is the script:
 * `promptOf` encodes steps for the agent to carry out, and a plain `say x` makes it answer `x`.
 * Timing is controlled through files, because a `wait-for-file` step keeps a turn open until the
 * test writes that file. Tests therefore wait for a state or a transcript line before they act,
 * since acting earlier would meet the session at another point of its turn.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { waitUntil } from '#test/kit/processes.ts'
import { isToolUpdate } from '#common/session/acp.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { ChatSessionCallbacks } from './session-callbacks.ts'
import { openBackEnd, settled, transcriptOf, type Road } from './testing/test-session.ts'

describe.each<Road>(['child', 'Orbiter'])('an agent in its %s', (road) => {
  test('talks, asks, and writes files', async () => {
    const { start, log, folder, adapter } = openBackEnd({ road })
    const onFileWrite = vi.fn<NonNullable<ChatSessionCallbacks['onFileWrite']>>()
    const session = await start({ callbacks: { onFileWrite } })
    expect(session.toRecord()).toMatchObject({ state: 'initialized', adapterName: adapter.name, conversationId: /./ })
    const path = join(folder, 'new.txt')
    const steps = promptOf(
      { do: 'say', text: 'Hello there. ' },
      { do: 'tool', call: { title: 'Look' }, permission: { startsEarly: true } },
      { do: 'request', method: 'fs/write_text_file', params: { path, content: 'one\ntwo\nthree\n' } },
      { do: 'request', method: 'fs/read_text_file', params: { path, line: 2, limit: 1 } },
      { do: 'say', text: '{answer}' },
    )
    session.sendPrompt(steps, { promptId: 'p' })
    // The agent reports progress while its question is open; the question stands all the same.
    await waitUntil(() => transcriptOf(log()).some((line) => line.endsWith('in_progress')), { what: 'progress' })
    await settled(session, 'waiting')
    // The default is needed because the record has no `pendingRequests` property at all when
    // nothing is asked.
    const { pendingRequests: [request] = [] } = session.toRecord()
    expect(request).toMatchObject({ kind: 'permission', title: 'Look' })
    // An unknown option is refused and leaves the question open, so the valid answer after it
    // still counts. The third call finds the question already answered.
    expect(session.resolvePermission(request!.requestId, 'no such option')).toBe(false)
    expect(session.resolvePermission(request!.requestId, 'allow')).toBe(true)
    expect(session.resolvePermission(request!.requestId, 'allow')).toBe(false)
    await settled(session, 'unread')
    expect(transcriptOf(log())).toEqual([
      `user: ${steps}`,
      'agent: Hello there. ',
      'tool_call pending',
      'permission_request',
      'tool_call_update in_progress',
      'permission: allow',
      'tool_call_update in_progress',
      'tool_call_update completed',
      String.raw`agent: {"content":"two\n"}`,
      'ended: end_turn',
    ])
    expect(readFileSync(path, 'utf8')).toBe('one\ntwo\nthree\n')
    expect(onFileWrite).toHaveBeenCalledExactlyOnceWith(session, 'new.txt', 'new.txt')
    session.markRead()
    expect(session.state).toBe('idle')
  })

  test('shows what it replaces in files without asking, also once it has', async () => {
    const { start, log, folder } = openBackEnd({ road })
    // The stub answers with the file's name, so a diff shows whether its old text came from the
    // commit or from the disk.
    const services = { readCommitted: async (_folder: string, path: string) => `${basename(path)} of the commit` }
    const session = await start({ services })
    const [slow, quick] = [join(folder, 'slow.txt'), join(folder, 'quick.txt')]
    const isWritten = join(folder, 'is-written')
    // The two files stand for two moments. `slow.txt` still has its old text when the call is
    // told, so the disk can give it. `quick.txt` already equals the call's new content, so the
    // disk can't tell any more what was replaced, and the commit has to.
    writeFileSync(slow, 'old')
    writeFileSync(quick, 'new')
    const calls = [slow, quick].map((filePath) => ({
      toolCallId: filePath,
      kind: 'edit',
      rawInput: { filePath, content: 'new' },
    }))
    const text = { type: 'content', content: { type: 'text', text: 'Wrote.' } }
    session.sendPrompt(
      promptOf(
        ...calls.map(
          (call) => ({ do: 'update', update: { sessionUpdate: 'tool_call', title: 'write', ...call } }) as const,
        ),
        { do: 'wait-for-file', path: isWritten },
        ...calls.map(({ toolCallId }) => {
          // The agent's last update carries only a text and no diff. The expectations below want
          // the diff in front of that text, so the session has to add it again.
          const update = { sessionUpdate: 'tool_call_update', toolCallId, status: 'completed', content: [text] }
          return { do: 'update', update } as const
        }),
      ),
    )
    const contentsOf = (path: string) =>
      log().flatMap((each) =>
        each.type === 'session_update' && isToolUpdate(each.update) && each.update.toolCallId === path
          ? [each.update.content]
          : [],
      )
    // The agent has told of the call just once so far and now waits for the file, so the second
    // entry comes from the session itself, after it has read the commit.
    await waitUntil(() => contentsOf(quick).length === 2, { what: 'what the commit has' })
    // The file changes only after its diff was shown. Both entries must still say `old`, which
    // fails if the old text is read again at completion.
    writeFileSync(slow, 'new')
    writeFileSync(isWritten, '')
    await settled(session, 'unread')
    const shown = (path: string, oldText: string) => ({ type: 'diff', path, oldText, newText: 'new' })
    expect(contentsOf(slow)).toMatchObject([[shown(slow, 'old')], [shown(slow, 'old'), text]])
    expect(contentsOf(quick).at(-1)).toMatchObject([shown(quick, 'quick.txt of the commit'), text])
  })

  test('gets what waits together, and each sender for itself', async () => {
    const { start, log, agent, folder } = openBackEnd({ road })
    const session = await start()
    const allSent = join(folder, 'all-sent')
    // This turn stays open until the file exists, so the four prompts sent meanwhile have to wait.
    session.sendPrompt(promptOf({ do: 'say', text: 'Busy.' }, { do: 'wait-for-file', path: allSent }))
    await settled(session, 'running')
    // A prompt with this origin comes from another session and mustn't be merged with what the
    // user wrote.
    const origin = { kind: 'session', sessionId: 'other', via: 'session_send' } as const
    const sent = ['say one', 'say two', 'say three'].map((text) => session.sendPrompt(text))
    const fromOther = session.sendPrompt('say four', { origin })
    expect(sent.every(({ parked }) => parked)).toBe(true)
    writeFileSync(allSent, '')
    await expect(fromOther.delivery).resolves.toMatchObject({ dispatched: true })
    await Promise.all(sent.map(({ delivery }) => delivery))
    await settled(session, 'unread')
    const prompts = agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
    // Five prompts were sent and three arrive: the busy one, the user's three joined by blank
    // lines, and the one from the other session. The raw string is needed because the prompts are
    // compared as JSON, where a line break is a backslash and an `n`.
    expect(prompts).toHaveLength(3)
    expect(prompts[1]).toContain(String.raw`say one\n\nsay two\n\nsay three`)
    expect(prompts[2]).toContain('session:other')
    expect(transcriptOf(log()).filter((line) => line.startsWith('user'))).toHaveLength(3)
  })

  test('is stopped once, also when it does not listen', async () => {
    const { start, log } = openBackEnd({ road })
    const session = await start({ services: { limits: { cancelMs: 200 } } })
    for (const deaf of [false, true]) {
      session.sendPrompt(promptOf({ do: 'hang', deaf }))
      await settled(session, 'running')
      // The state says `running` before it is certain that a prompt is in flight, so the test
      // waits for that too and cancels a real request.
      await waitUntil(() => session.inFlightPrompt !== null, { what: 'the prompt' })
      // Two cancels at the same time must give one ending for the turn. The second one names who
      // stopped it, and that name is what the record keeps.
      await Promise.all([session.cancel(), session.cancel({ by: 'other' })])
      await settled(session, 'idle')
    }
    expect(transcriptOf(log()).filter((line) => line.startsWith('ended'))).toEqual([
      'ended: cancelled',
      'ended: cancelled',
    ])
    expect(session.toRecord()).toMatchObject({ lastStopReason: 'cancelled', lastStoppedBy: 'other' })
  })

  test('is stopped while it asks, and gets its question back unanswered', async () => {
    const { start, log } = openBackEnd({ road })
    const session = await start()
    session.sendPrompt(promptOf({ do: 'tool', call: { title: 'Look' }, permission: {} }, { do: 'say', text: 'No.' }))
    await settled(session, 'waiting')
    await session.cancel()
    await settled(session, 'idle')
    // The open question is closed as abandoned, so nobody can answer it after the turn has ended.
    expect(transcriptOf(log())).toContain('permission: abandoned')
    expect(session.hasPendingPermission()).toBe(false)
    expect(session.toRecord()).not.toHaveProperty('pendingRequests')
  })

  test('is interrupted for what is more urgent', async () => {
    const { start, log } = openBackEnd({ road })
    const session = await start()
    // Nothing runs here, so there is nothing to interrupt and the text goes out as a normal
    // prompt. That accounts for the first `end_turn` in the list below; only the hanging turn ends
    // as cancelled.
    await session.interruptAndSend('say at once')
    await settled(session, 'unread')
    session.sendPrompt(promptOf({ do: 'hang' }))
    await settled(session, 'running')
    await session.interruptAndSend('say instead')
    await waitUntil(() => transcriptOf(log()).includes('agent: instead'), { what: 'the urgent answer' })
    await settled(session, 'unread')
    expect(transcriptOf(log()).filter((line) => line.startsWith('ended'))).toEqual([
      'ended: end_turn',
      'ended: cancelled',
      'ended: end_turn',
    ])
    session.sendPrompt(promptOf({ do: 'hang' }))
    await settled(session, 'running')
    session.sendPrompt('say next')
    // An empty text interrupts without adding a prompt, and what already waited gets its turn.
    await session.interruptAndSend('')
    await waitUntil(() => transcriptOf(log()).includes('agent: next'), { what: 'what waited' })
  })

  test('takes prompts into its running turn where it can', async () => {
    // The agent offers steering in its answer to `initialize`. Without it, a prompt sent during a
    // turn waits for the turn's end, as in the tests above.
    const script = { initialize: { _meta: { steering: { supported: true } } } }
    const { start, log, agent, folder } = openBackEnd({ road, script })
    const session = await start()
    const taken = join(folder, 'taken')
    session.sendPrompt(promptOf({ do: 'say', text: 'Begin.' }, { do: 'wait-for-file', path: taken }))
    await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
    const { delivery } = session.sendPrompt('say more')
    await expect(delivery).resolves.toMatchObject({ dispatched: true })
    writeFileSync(taken, '')
    await settled(session, 'unread')
    // The first line, the user's script, is cut off. The second prompt is queued, leaves the queue
    // as delivered and is then steered, all before the single `end_turn`.
    expect(transcriptOf(log()).slice(1)).toEqual([
      'agent: Begin.',
      'queued: say more',
      'dropped: delivered',
      'steered: say more',
      'user_message_chunk',
      'agent: more',
      'ended: end_turn',
    ])
    // The second prompt went through the steering method alone and opened no turn of its own.
    expect([agent.received('session/prompt').length, agent.received('_session/steering').length]).toEqual([1, 1])
    expect(session.agentSupportsSteering).toBe(true)
  })

  test('keeps what a cancelled turn had not read for the next prompt', async () => {
    const script = { initialize: { _meta: { steering: { supported: true } } } }
    // This stands for what the agent recorded of its turn. `say read` is surrounded by other text
    // and a line break, so a comparison of whole strings would miss it.
    const readTurnPrompts = async () => ['Told beside it.\n\nsay read\n']
    const { start, log } = openBackEnd({ road, script, adapter: { readTurnPrompts } })
    const told: (Promise<boolean> | undefined)[] = []
    const inboxNotTold = vi.fn<(id: string) => void>()
    // `written` promises whether the agent really got the context sent with a prompt. The test
    // collects these promises now and looks at them after the cancel.
    const session = await start({
      services: { inboxNotTold },
      callbacks: { onContextDelivered: (_id, { written }) => void told.push(written?.()) },
    })
    const getTaskResources = () => ({ block: '<orvane-task-resources count="1"/>', fingerprint: 'f', sections: {} })
    session.sendPrompt(promptOf({ do: 'say', text: 'Begin.' }, { do: 'hang' }))
    await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
    const getInboxPointer = () => ({ block: '<orvane-inbox unread="2"/>', throughId: 7, unread: 2 })
    const sources = { getTaskResources, getInboxPointer }
    // Delivery to the agent isn't the same as being read: both prompts are delivered, but only the
    // first is in the agent's record.
    for (const text of ['say read', 'say unread']) await session.sendPrompt(text, sources).delivery
    await session.cancel()
    await waitUntil(() => transcriptOf(log()).includes('held: 1'), { what: 'the prompt to come back' })
    expect(session.state).toBe('idle')
    // One promise per steered prompt. The second prompt wasn't read, so its context counts as not
    // told, and the inbox is informed once so that its pointer isn't taken for seen.
    expect(told).toHaveLength(2)
    expect(await told[1]).toBe(false)
    expect(inboxNotTold).toHaveBeenCalledExactlyOnceWith(session.id)
    // The held prompt doesn't start a turn by itself after a cancel; it goes in front of the next
    // one, joined by a blank line.
    session.sendPrompt('say next')
    await settled(session, 'unread')
    expect(transcriptOf(log())).toContain('user: say unread\n\nsay next')

    session.sendPrompt(promptOf({ do: 'say', text: 'Again.' }, { do: 'hang' }))
    await waitUntil(() => transcriptOf(log()).includes('agent: Again.'), { what: 'the next turn to begin' })
    await session.sendPrompt('say forgotten').delivery
    // An interrupt cancels the turn as well, so the unread prompt has to come back in time to go
    // out ahead of the urgent text.
    await session.interruptAndSend('say at once')
    await waitUntil(() => transcriptOf(log()).includes('user: say forgotten\n\nsay at once'), { what: 'both' })
  })

  test('gets what it had not read when its turn failed in the next one', async () => {
    const script = { initialize: { _meta: { steering: { supported: true } } } }
    // The record has `say more` once although it is sent twice below. One entry may account for
    // only one prompt, so the other copy is still unread.
    const { start, log, folder } = openBackEnd({ road, script, adapter: { readTurnPrompts: async () => ['say more'] } })
    const session = await start()
    const failing = join(folder, 'failing')
    session.sendPrompt(
      promptOf({ do: 'say', text: 'Begin.' }, { do: 'wait-for-file', path: failing }, { do: 'fail', message: 'No' }),
    )
    await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
    // The same words twice are two prompts.
    for (const text of ['say more', 'say more']) await session.sendPrompt(text).delivery
    writeFileSync(failing, '')
    await settled(session, 'unread')
    // Here the unread prompt starts a turn by itself once the failing turn is over, without a
    // further prompt from the user.
    expect(transcriptOf(log()).slice(-3)).toEqual(['user: say more', 'agent: more', 'ended: end_turn'])
  })

  test('gets what it had not read with the next prompt when its turn failed before it began', async () => {
    const script = { initialize: { _meta: { steering: { supported: true } } } }
    const { start, log, folder } = openBackEnd({ road, script, adapter: { readTurnPrompts: async () => ['say read'] } })
    const session = await start()
    const failing = join(folder, 'failing')
    // Unlike in the test before, the agent fails without having said anything. The session then
    // rests as errored and doesn't send the unread prompt by itself.
    session.sendPrompt(promptOf({ do: 'wait-for-file', path: failing }, { do: 'fail', message: 'No' }))
    await settled(session, 'running')
    for (const text of ['say read', 'say unread']) await session.sendPrompt(text).delivery
    writeFileSync(failing, '')
    await settled(session, 'errored')
    // The unread prompt isn't in the queue, yet it isn't lost: it goes out in front of the next
    // prompt.
    expect(session.pendingPrompts).toEqual([])
    session.sendPrompt('say next')
    await settled(session, 'unread')
    expect(transcriptOf(log())).toContain('user: say unread\n\nsay next')
  })

  test('gets what it had not read also when that is known only later', async () => {
    const script = { initialize: { _meta: { steering: { supported: true } } } }
    // `null` means that the record can't be read yet, while an empty list means that nothing was
    // read. The first look gives `null`, so the session has to look again before it can decide
    // about `say unread`.
    const readTurnPrompts = vi.fn<() => Promise<string[] | null>>(async () => []).mockResolvedValueOnce(null)
    const { start, log } = openBackEnd({ road, script, adapter: { readTurnPrompts } })
    const session = await start()
    session.sendPrompt(promptOf({ do: 'say', text: 'Begin.' }, { do: 'hang' }))
    await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
    await session.sendPrompt('say unread').delivery
    await session.cancel()
    // The new prompt must come after the look without a result, or the test wouldn't reach the
    // later one.
    await waitUntil(() => readTurnPrompts.mock.calls.length > 0, { what: 'the first look' })
    session.sendPrompt('say next')
    await settled(session, 'unread')
    expect(transcriptOf(log())).toContain('user: say unread\n\nsay next')
  })

  test('leaves a prompt to the next agent when it is stopped before the prompt is ready', async () => {
    const { start, database } = openBackEnd({ road })
    const session = await start()
    const stopping = Promise.withResolvers<void>()
    // The session asks for this context while it prepares the prompt, so the stop falls between
    // taking the prompt and sending it.
    const getSharedContext = () => {
      stopping.resolve(session.terminate({ retainQueue: true }))
      return undefined
    }
    session.sendPrompt('say later', { getSharedContext })
    // The promise was resolved with that of `terminate`, so this waits until the session has
    // ended, and the queue can be read from the database.
    await stopping.promise
    expect(database.getSessionPendingPrompts(session.id)).toMatchObject([{ text: 'say later' }])
  })

  test('gives back what it had not read when it died', async () => {
    const script = { initialize: { _meta: { steering: { supported: true } } } }
    const { start, log, folder } = openBackEnd({ road, script, adapter: { readTurnPrompts: async () => [] } })
    const session = await start()
    const dying = join(folder, 'dying')
    session.sendPrompt(
      promptOf({ do: 'say', text: 'Begin.' }, { do: 'wait-for-file', path: dying }, { do: 'die', code: 3 }),
    )
    await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
    await session.sendPrompt('say unread').delivery
    writeFileSync(dying, '')
    // The dead agent's record names no prompt, so the steered one is held again although it had
    // been delivered.
    await waitUntil(() => transcriptOf(log()).includes('held: 1'), { what: 'the prompt to come back' })
    expect(session.state).toBe('errored')
  })

  test.each(['at once', 'after its turn'])(
    'keeps what it had not read for the next launch when it is stopped %s',
    async (when) => {
      const script = { initialize: { _meta: { steering: { supported: true } } } }
      const look = Promise.withResolvers<string[]>()
      // The first look is still under way when the session is stopped.
      const looks = when === 'at once' ? ['last'] : ['first', 'last']
      // Both looks share one promise. In the second case the first look gets no answer until the
      // stop causes another, so stopping has to settle what the cancelled turn left open.
      const readTurnPrompts = () => {
        if (looks.shift() === 'last') look.resolve(['say read'])
        return look.promise
      }
      const { start, log } = openBackEnd({ road, script, adapter: { readTurnPrompts } })
      const first = await start()
      first.sendPrompt(promptOf({ do: 'say', text: 'Begin.' }, { do: 'hang' }))
      await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
      for (const text of ['say read', 'say unread']) await first.sendPrompt(text).delivery
      // `afterTurn` keeps this prompt from being steered into the running turn, so it is still
      // queued when the session is stopped.
      if (when === 'at once') first.sendPrompt('say next', { afterTurn: true })
      else {
        // The cancel isn't awaited, because the look at what was read is still open; the idle
        // state is enough to go on.
        void first.cancel()
        await settled(first, 'idle')
      }
      await first.terminate({ retainQueue: true })
      expect(first.state).toBe('terminated')
      // The next launch takes over the kept prompts. In the first case `say next` is among them
      // and starts the turn without a new prompt.
      const second = await start()
      if (when === 'after its turn') second.sendPrompt('say next')
      await settled(second, 'unread')
      expect(transcriptOf(log())).toContain('user: say unread\n\nsay next')
    },
  )

  test('fails at a prompt and goes on with the next, or is gone and leaves what waits', async () => {
    const { start, log, database, folder } = openBackEnd({ road })
    const onTurnFailed = vi.fn<NonNullable<ChatSessionCallbacks['onTurnFailed']>>()
    const session = await start({ callbacks: { onTurnFailed } })
    const [failing, dying] = [join(folder, 'failing'), join(folder, 'dying')]
    session.sendPrompt(
      promptOf({ do: 'wait-for-file', path: failing }, { do: 'fail', message: 'HTTP error 529: try later' }),
    )
    await settled(session, 'running')
    // This prompt waits while the turn fails, so the session goes on with it, and the first
    // failure is reported as not resting. After the other two nothing waits, and the session
    // rests.
    session.sendPrompt('say still here')
    writeFileSync(failing, '')
    await settled(session, 'unread')
    // Codex gives its reason only there.
    const data = { message: 'You’ve hit your usage limit. Try again later.', codexErrorInfo: 'usageLimitExceeded' }
    session.sendPrompt(promptOf({ do: 'fail', message: 'Internal error', data }))
    await settled(session, 'errored')
    session.sendPrompt(promptOf({ do: 'fail', message: 'No idea' }))
    await waitUntil(() => onTurnFailed.mock.calls.length === 3, { what: 'the third failure' })
    // The codes are found in different places: `overloaded` from the 529 in the message,
    // `quota_exhausted` from the error's data, whose message replaces the bare `Internal error`. A
    // message that fits nothing known becomes `program_error`.
    expect(onTurnFailed.mock.calls.map(([, failure]) => failure)).toMatchObject([
      { error: { code: 'overloaded' }, resting: false },
      { error: { code: 'quota_exhausted', message: data.message }, resting: true },
      { error: { code: 'program_error', message: /No idea/ }, resting: true },
    ])
    // After a failed prompt the agent is still there and can be woken. After its process has died,
    // the same question is answered with `closed`.
    expect(session.inboxWakeAfterFailure()).toBe('idle')

    session.sendPrompt(promptOf({ do: 'wait-for-file', path: dying }, { do: 'die', code: 3 }))
    await settled(session, 'running')
    session.sendPrompt('say later')
    writeFileSync(dying, '')
    await settled(session, 'errored')
    expect(session.toRecord()).toMatchObject({ process: null, lastError: { code: 'process_gone' } })
    expect(transcriptOf(log()).at(-1)).toContain('error: Agent process exited (code 3). Resume to start')
    expect(session.inboxWakeAfterFailure()).toBe('closed')
    // With the process gone, the waiting prompt isn't sent but stays stored at position 0 for a
    // resumed agent.
    expect(database.getSessionPendingPrompts(session.id)).toMatchObject([{ text: 'say later', position: 0 }])
  })
})
