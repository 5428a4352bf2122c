/*
 * Runs whole agent sessions against a real server and a test program that writes down what reaches
 * it. Capitalised words in the prompts, such as ASK, CRASH or UNTIL:go, steer that program, and
 * `noted` returns what it wrote under a name. Tests mostly act through `server.agent` or type
 * keys, wait with `rests` or `until`, and then compare the session's record with the program's
 * notes. All of them share one server and one home folder, so each starts its own sessions and has
 * to undo what it changes for the others.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { startTerminalServer } from './testing/test-terminal-server.ts'

// Two minutes for tests and hooks alike, as programs and the server are really started, killed and
// started again.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

/**
 * Set in `beforeAll`, so it may be read only inside tests and hooks, not while the file is being
 * loaded.
 */
let server: Awaited<ReturnType<typeof startTerminalServer>>
// `void` keeps the server out of the return value, since vitest takes a function returned from
// here for a cleanup.
beforeAll(async () => void (server = await startTerminalServer()))
afterAll(() => server[Symbol.asyncDispose]())

test('prompts are pasted, can press no key, and stand on no command line', async () => {
  const { agent } = server
  // The prompt starts like an option and contains an Escape, so it would do harm both on a command
  // line and as typed keys.
  const session = await server.start({ initialPrompt: '--help\x1b TOOLS' })
  expect(session.result.promptRetained).toBe(true)
  const { conversationId } = await session.rests(1)
  expect(session.noted('start')).toEqual([expect.arrayContaining(['--session-id', conversationId])])
  // The notes of the start hold the program's arguments, so this searches the whole command line
  // for the prompt.
  expect(JSON.stringify(session.noted('start'))).not.toContain('help')
  expect(session.noted('tools')).toEqual([200])

  // Holds the sequence that ends a bracketed paste, a bare Enter and Ctrl+U. In the notes below,
  // `\r\n` and the lone `\r` have each become `\n`, while the Escape and the Ctrl+U are dropped,
  // which leaves a harmless `[201~` as text.
  await agent.sendPrompt(session.id, 'one\r\ntwo\x1b[201~\r\x15 FAIL')
  expect((await session.rests(2)).lastError).toMatchObject({ hostCode: 'invalid_request', message: 'Too long' })

  const path = join(server.home, 'note.txt')
  writeFileSync(path, 'x')
  // Typed text, attachment and dictation gather on one input line, and only `submitTerminalInput`
  // sends them, as the third turn.
  await session.type('See')
  expect(await agent.attachToTerminal(session.id, [{ name: 'note.txt', mimeType: 'text/plain', path }])).toBe(true)
  expect(await agent.dictateToTerminal(session.id, 'spoken')).toBe(true)
  expect(await agent.submitTerminalInput(session.id)).toBe(true)
  // The error of the second turn must not stick to a later one that went well.
  expect((await session.rests(3)).lastError).toBeUndefined()
  expect(session.noted('prompt')).toEqual([
    '--help TOOLS',
    'one\ntwo[201~\n FAIL',
    expect.stringMatching(/^See @".+note\.txt" spoken$/),
  ])

  // The process id is read before the stop, so that the very process that ran can be checked
  // afterwards.
  const { process: running } = await session.record()
  await agent.stopSession(session.id, {})
  expect(await isProcessAlive(running!.pid)).toBe(false)
  await agent.reconnectSession(session.id)
  await agent.sendPrompt(session.id, 'CRASH')
  // The `s` flag lets the pattern reach across line breaks, as the program's last output may stand
  // on a later line than the exit code.
  expect((await session.until('errored')).lastError?.message).toMatch(/exited with code 3.*Out of luck/s)
  // The second start has to resume the conversation of the first, not open a new one.
  expect(session.noted('start')[1]).toEqual(expect.arrayContaining(['--resume', conversationId]))
  await expect(agent.sendPrompt(session.id, 'more')).rejects.toThrow('is not running')
})

test('a permission waits at once, is settled from either side, and no prompt is typed into its dialog', async () => {
  const { agent } = server
  // Taken before the session starts, so the figures below leave out what earlier tests have cost
  // and approved.
  const from = Date.now()
  const session = await server.start({ initialPrompt: 'ASK' })
  const [request] = (await session.until('waiting')).pendingRequests!
  const { requestId } = request!
  expect(request!.options!.map(({ name }) => name)).toEqual([
    'Allow once',
    'Always allow Bash for this session',
    'Deny',
  ])

  // The prompt is accepted but staged: while the dialog is open, neither submitting it nor
  // dictating nor pressing Enter may reach the program.
  await agent.sendPrompt(session.id, 'ASK again')
  const staged = (await session.record()).terminalPromptDelivery!
  expect(staged).toMatchObject({ status: 'waiting_for_user', reason: 'dialog_open', promptPreview: 'ASK again' })
  await expect(agent.submitStagedTerminalPrompt(session.id, staged.deliveryId!)).rejects.toThrow('waits for an answer')
  expect([await agent.dictateToTerminal(session.id, 'y'), await agent.submitTerminalInput(session.id)]).toEqual([
    false,
    false,
  ])

  const answer = (optionId: string) => agent.answerRequest(session.id, requestId, { kind: 'permission', optionId })
  await expect(answer('other')).rejects.toThrow('does not offer')
  // The elements are awaited one after the other, so `deny` arrives when the request has already
  // been allowed.
  expect([await answer(request!.options![1]!.optionId), await answer('deny')]).toEqual(['answered', 'already-decided'])
  const { deliveryId } = (await session.rests(1)).terminalPromptDelivery!
  expect(await agent.submitStagedTerminalPrompt(session.id, deliveryId!)).toBe(true)

  await session.until('waiting')
  // This time the answer is a key in the terminal. The server never gets an `answerRequest`, yet
  // it has to drop the pending request.
  await session.type('y')
  expect(await session.rests(2)).not.toHaveProperty('pendingRequests')
  // The first answer came through the server and carries the lasting permission; the second is the
  // bare key.
  expect(session.noted('permission')).toEqual([expect.stringContaining('updatedPermissions'), 'y'])
  // The key went to the dialog, so the line is free.
  await agent.sendPrompt(session.id, 'last')
  await session.rests(3)

  // With `groupBy` it gives pairs of key and value, otherwise the single value of the metric.
  const figure = async (id: string, groupBy?: string[]) => {
    const { groups, value } = await server.insights.metric({ id, range: { from, to: Date.now() }, groupBy })
    return groups?.map((group) => [group.key, group.value]) ?? value
  }
  // The cost comes in some time after the turn, so it is polled, for at most half of the test's
  // own limit.
  await expect.poll(() => figure('cost'), { timeout: 60_000 }).toBe(1.5)
  // Keys join the three groupings with `|`. One approval was given through the server and one by
  // key, so they differ in who answered.
  expect(await figure('approvals', ['subject', 'decision', 'answered_by'])).toEqual([
    ['tool:Bash|allow|inferred', 1],
    ['tool:Bash|allow|user', 1],
  ])
  expect([await figure('waits'), await figure('wait_ms')]).toEqual([2, expect.any(Number)])
})

test('a mode that was chosen by a key holds for the next start, though no hook has told it', async () => {
  // The mode is first told and then changed by a key; after the restart the later one, `plan`, has
  // to win.
  const session = await server.start({ initialPrompt: 'MODE:acceptEdits KEY:plan' })
  await session.rests(1)
  await server.agent.stopSession(session.id, {})
  await server.agent.reconnectSession(session.id)
  expect((await session.record()).currentModeId).toBe('plan')
})

test('a dialog that only the screen shows gets no prompt either', async () => {
  const session = await server.start({ initialPrompt: 'TIP' })
  await session.rests(1)
  await server.agent.sendPrompt(session.id, 'careful')
  const { deliveryId, reason } = (await session.record()).terminalPromptDelivery!
  // An empty `tip` list shows that the dialog received nothing, neither the prompt nor an Enter.
  expect([reason, session.noted('tip')]).toEqual(['dialog_open', []])
  // An id that does not match cancels nothing, so the right id still finds the prompt on the next
  // line.
  expect(await server.agent.cancelStagedTerminalPrompt(session.id, 'stale')).toBe(false)
  expect(await server.agent.cancelStagedTerminalPrompt(session.id, deliveryId)).toBe(true)
  expect(await server.agent.getStagedTerminalPrompt(session.id)).toBeNull()
})

test.each([
  { name: 'which tells when it has started', settings: {} },
  { name: 'without hooks', settings: { disableAllHooks: true } },
])('a program $name gets its first prompt once its question of trust is answered', async ({ settings }) => {
  writeFiles(server.home, { 'asks-first': '', '.claude/remote-settings.json': JSON.stringify(settings) })
  // The home folder is shared, so files left behind would make the programs of later tests ask for
  // trust as well.
  onTestFinished(() =>
    ['asks-first', '.claude/remote-settings.json'].forEach((name) => rmSync(join(server.home, name))),
  )
  const session = await server.start({ initialPrompt: 'after you' })
  await session.until(() => session.noted('asked').length === 1)
  // Without hooks only the screen can show the question. Waiting for the staged reason proves that
  // it was seen before the test answers it.
  if (settings.disableAllHooks) await session.until((record) => record.terminalPromptDelivery?.reason === 'dialog_open')
  expect(session.noted('trust')).toEqual([])
  await session.type('\r')
  await session.until(() => session.noted('prompt').length === 1)
  // The only key the question received is the Enter typed here, and the prompt came through once.
  expect([session.noted('trust'), session.noted('prompt')]).toEqual([['\r'], ['after you']])
  expect((await session.record()).terminalPromptDelivery).toBeUndefined()
})

test('half a line, a staged prompt, a permission and the end of a turn or a program outlast a killed server', async () => {
  const { agent } = server
  // Four sessions, so that one kill of the server meets four states: half a typed line, an open
  // permission, a running turn and a crashed program.
  const [typing, asking, working, crashed] = await Promise.all([
    server.start({ initialPrompt: 'first' }),
    server.start({ initialPrompt: 'ASK TOOLS' }),
    server.start({ initialPrompt: 'UNTIL:go MODE:acceptEdits' }),
    server.start({ initialPrompt: 'CRASH' }),
  ])
  await Promise.all([typing.rests(1), asking.until('waiting'), working.until('running'), crashed.until('errored')])
  await typing.type('half a li')
  await agent.sendPrompt(typing.id, 'second')
  expect((await typing.record()).terminalPromptDelivery?.reason).toBe('input_line_not_empty')
  // Only one prompt can be staged at a time; a further one is refused, not put in its place.
  await expect(agent.sendPrompt(typing.id, 'third')).rejects.toThrow('still waiting to be submitted')

  await server.kill()
  // This file ends the turn that waits for `go`. The server is down by then, so it has to find out
  // about the end after its restart.
  writeFileSync(join(server.home, 'go'), '')
  await waitUntil(() => working.noted('done').length === 1, { what: 'the end of the turn' })
  await server.restart()
  await working.rests(1)
  expect((await working.record()).currentModeId).toBe('acceptEdits')
  expect(await crashed.record()).toMatchObject({
    state: 'errored',
    lastError: { code: 'program_error', message: expect.stringContaining('Out of luck') },
  })

  // Waits for the options and not just the request, because the answer below has to name one of
  // them.
  const { pendingRequests } = await asking.until((session) => session.pendingRequests?.[0]?.options?.length)
  await agent.answerRequest(asking.id, pendingRequests![0]!.requestId, { kind: 'permission', optionId: 'allow-once' })
  await asking.rests(1)
  expect(asking.noted('tools')).toEqual([200])

  const { deliveryId } = (await typing.until((session) => session.terminalPromptDelivery?.canSubmit))
    .terminalPromptDelivery!
  expect(await agent.getStagedTerminalPrompt(typing.id)).toEqual({ deliveryId, prompt: 'second', attachments: [] })
  await agent.cancelStagedTerminalPrompt(typing.id, deliveryId)
  // The half line is still there, so this prompt is staged as well, now that the cancelled one has
  // made room.
  await agent.sendPrompt(typing.id, 'in\ntwo lines')
  const again = (await typing.record()).terminalPromptDelivery!
  expect(again.reason).toBe('input_line_not_empty')
  // Ctrl+U empties the input line, after which the staged prompt can go in by itself, line break
  // included.
  await typing.type('\x15')
  await agent.submitStagedTerminalPrompt(typing.id, again.deliveryId!)
  await typing.rests(2)
  // Neither the cancelled `second` nor the refused `third` may ever have reached the program.
  expect(typing.noted('prompt')).toEqual(['first', 'in\ntwo lines'])
})

test('prompts that wait behind a turn outlast the end of their program', async () => {
  const { agent } = server
  // No test writes a file called `never`, so this turn does not end by itself and later prompts
  // have to queue behind it.
  const session = await server.start({ initialPrompt: 'UNTIL:never' })
  const { process: program } = await session.until('running')
  await agent.sendPrompt(session.id, 'second')
  await agent.sendPrompt(session.id, 'third')
  expect(await session.record()).not.toHaveProperty('terminalPromptDelivery')
  // Killed past the server, so neither the program nor the server can prepare for the end.
  process.kill(program!.pid, 'SIGKILL')
  const { terminalPromptDelivery } = await session.until('errored')
  // The two queued prompts come back as one, joined by an empty line.
  expect(terminalPromptDelivery).toMatchObject({
    status: 'uncertain',
    promptPreview: 'second\n\nthird',
    canCancel: true,
  })
})

test('a prompt that waits for a program to start is typed after the server was killed, and once', async () => {
  const session = await server.start()
  await server.agent.sendPrompt(session.id, 'early')
  expect(await server.agent.getStagedTerminalPrompt(session.id)).toMatchObject({ prompt: 'early' })
  await server.restart()
  await session.rests(1)
  // The exact list matters: the prompt must be neither lost in the restart nor typed a second
  // time.
  expect(session.noted('prompt')).toEqual(['early'])
})

test('of two sessions in one folder, only the one that clears its conversation gets another', async () => {
  const [first, second] = await Promise.all([
    server.start({ initialPrompt: 'a' }),
    server.start({ initialPrompt: 'b' }),
  ])
  const before = await Promise.all([first.rests(1), second.rests(1)])
  await server.agent.markSessionRead(second.id)
  // Typed as keys, so the server has to notice the new conversation without having asked for it.
  await first.type('/clear\r')
  await first.until(({ conversationId }) => conversationId !== before[0].conversationId)
  await server.agent.sendPrompt(first.id, 'c')
  await first.rests(2)
  // The second session shares the folder and must not be given the conversation that the first one
  // has opened.
  expect(await second.record()).toMatchObject({ state: 'idle', conversationId: before[1].conversationId })
})

test('a program that is missing says so, and its prompt is kept for the next try', async () => {
  await server.chooseProgram(join(server.home, 'nowhere'))
  const session = await server.start({ initialPrompt: 'keep me' })
  // Put right before anything is checked, so that a failed expectation does not leave later tests
  // without a program.
  await server.chooseProgram(server.program)
  expect(session.result.promptRetained).toBe(true)
  // With no program running the prompt can be withdrawn but not submitted.
  expect(await session.record()).toMatchObject({
    lastError: { code: 'binary_missing' },
    terminalPromptDelivery: { promptPreview: 'keep me', canSubmit: false, canCancel: true },
  })

  await server.agent.reconnectSession(session.id)
  const { terminalPromptDelivery } = await session.until('idle')
  // Reconnecting alone does not send the kept prompt; it stays staged until it is submitted.
  await server.agent.submitStagedTerminalPrompt(session.id, terminalPromptDelivery!.deliveryId!)
  await session.rests(1)
  expect(session.noted('prompt')).toEqual(['keep me'])
})

test('the retries of a turn that keeps failing are counted', async () => {
  const session = await server.start({ initialPrompt: 'BUSY' })
  await session.until(({ turnRetry }) => turnRetry?.attempt === 1)
  await server.agent.retryTurnNow(session.id)
  // Asks for two finished attempts and a current retry together. The count must then be above 1,
  // so retrying by hand does not start it anew.
  const { turnRetry } = await session.until((record) => session.noted('done').length >= 2 && record.turnRetry)
  expect(turnRetry!.attempt).toBeGreaterThan(1)
  // The turn would go on failing, so the session is stopped here.
  await server.agent.stopSession(session.id, {})
})

test('only the first prompt tells of the session that this one goes on from', async () => {
  const source = await server.start()
  const session = await server.start({ initialPrompt: 'one', sourceSessionId: source.id })
  await session.rests(1)
  await server.agent.sendPrompt(session.id, 'two')
  await session.rests(2)
  expect(session.noted('prompt')).toEqual([expect.stringContaining('continues from another agent session'), 'two'])
})

test('what was said in a session reaches the one that goes on from it, although the first is deleted by then', async () => {
  const source = await server.start({ initialPrompt: 'paint it blue' })
  await source.rests(1)
  const session = await server.start({ sourceSessionId: source.id })
  // Deleted before the first prompt is sent, so what was said in it must have been kept elsewhere
  // by then.
  await server.agent.deleteSession(source.id)
  await server.agent.sendPrompt(session.id, 'go on')
  await session.rests(1)
  expect(session.noted('prompt')).toEqual([expect.stringContaining('paint it blue')])
})

test("a person's own program is typed to once it is silent, and runs from its Enter on", async () => {
  const own = { id: 'own', name: 'Own', command: server.program, args: [], env: {}, kind: 'terminal' }
  await server.app.setSetting(customAgentsKey, JSON.stringify([own]))
  const session = await server.start({ adapterId: 'custom:own', initialPrompt: 'typed' })
  expect(session.result.promptRetained).toBe(true)
  // The state alone is not enough, since it can change before the program has written down its
  // prompt.
  const running = await session.until(({ state }) => state === 'running' && session.noted('prompt').length > 0)
  expect([running.terminalPromptDelivery, session.noted('prompt')]).toEqual([undefined, ['typed']])
})

test('an agent that only works in a terminal answers in the assistant, too', async () => {
  const own = { id: 'own', name: 'Own', command: server.program, args: [], env: {}, kind: 'terminal' }
  await server.app.setSetting(customAgentsKey, JSON.stringify([own]))
  const { sessionId } = await server.agent.startPanelSession({ adapterId: 'custom:own', initialPrompt: 'Where am I?' })
  const chats = (await server.agent.listSessions()).filter(({ scope }) => scope === 'panel')
  // `toMatchObject` also compares the length of arrays, so this expects exactly one panel session.
  // It holds because no other test in this file starts one.
  expect(chats).toMatchObject([{ id: sessionId, strategy: 'terminal' }])
})
