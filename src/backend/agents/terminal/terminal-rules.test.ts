/* oxlint-disable typescript/unbound-method -- the ports are spies */
import { renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { clickStop } from '#backend/agents/adapters/grok/stop-button.ts'
import type { HookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import { BackgroundWorkTracker } from '#backend/agents/sessions/tracking/background-work.ts'
import { blocksFromHookFacts } from '#backend/storage/insights/folding/hook-facts.ts'
import { parseSessionFacts } from '#backend/storage/insights/folding/session-facts.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { restoreDialogs } from './requests/stored-dialogs.ts'
import { RunTimers } from './run-timers.ts'
import { restoreBackgroundWork } from './states/stored-work.ts'
import { TerminalRun } from './terminal-run.ts'
import type { TerminalSession } from './terminal-session.ts'
import { openTerminalAgents } from './testing/test-terminal-agents.ts'

/**
 * Moves the fake clock, so it works only while fake timers are installed. The async variant also
 * lets promise callbacks run between timers, which is why pass(0) serves here as a way to let
 * pending work finish without any time going by.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * Adapter members for a program that reports through hooks. A test that spreads this and gives its
 * own hooks replaces the whole hooks object, so programStatusEndsDialog is gone there unless it is
 * repeated.
 */
const hooked: Partial<AgentAdapter> = {
  hooks: { heldResponses: { programStatusEndsDialog: true } },
  // With this member a session has its conversation id right after the launch; the clear test
  // relies on that when it reads platformSessionId without a check.
  terminalSessionIdArgs: (id) => [id],
}
/**
 * The dialog is looked for first, so it wins on a screen that shows both marks. A screen with
 * neither, such as the empty one most of these tests start from, gives 'unknown' and is not taken
 * for a prompt line.
 */
const terminalKeyFocus: AgentAdapter['terminalKeyFocus'] = (screen) =>
  screen.includes('Allow?') ? 'dialog' : screen.includes('› ') ? 'line' : 'unknown'
/**
 * Stands for a submitted turn with the text 'Go'. The test of a spent plan expects that same text
 * back as promptText, so the two have to change together.
 */
const prompted = { type: 'prompt_submitted', prompt: 'Go' } as const
/**
 * Later calls name this request by its id 'r': heldRequestEnded, answerRequest and the
 * prompt_resolved hooks find it only through that id.
 */
const permission = { type: 'permission_request', requestId: 'r', toolName: 'Bash', toolInput: {} } as const

/**
 * Launches a program and reports a submitted prompt at once, so the session is in a turn before
 * any time has passed. Both results are merged into one object, and a terminal member wins over an
 * agents member of the same name.
 */
async function startTurn(members = hooked) {
  const agents = openTerminalAgents(members)
  const terminal = await agents.launch()
  terminal.hook(prompted)
  return { ...agents, ...terminal }
}

describe('states', () => {
  // The numbers on both sides of each limit are tested, 2499 against 2500 ms and 19,999 against
  // 20,000 ms, so a change of either limit by a millisecond shows.
  test('without hooks, 2.5 s of silence make a program ready and 20 s end its turn', async () => {
    const { session, typed, print } = await openTerminalAgents().launch({ firstPrompt: { text: 'Go' } })
    // This sequence only asks the terminal what it is and draws nothing. If it counted as output,
    // the 10 s of silence after it would make the program ready and the prompt would be typed too
    // early.
    print('\x1b[c')
    await pass(10_000)
    print()
    await pass(2499)
    expect(typed).toEqual([])
    // The first of these 401 ms completes the 2500 ms of silence and lets the text go; the other
    // 400 leave room for the Enter, which is sent as a write of its own.
    await pass(401)
    expect([typed, session.state]).toEqual([['Go', '\r'], 'running'])
    // The print after 19 s starts the count anew: the turn ends 20 s after that output, 39 s after
    // this wait began.
    await pass(19_000)
    print()
    await pass(19_999)
    expect(session.state).toBe('running')
    await pass(1)
    expect(session.state).toBe('unread')
  })

  // Silence alone is not enough when readiness goes by the line. The first 2500 ms pass with an
  // empty screen and must not use up the prompt; after the line is printed, 2500 ms of silence
  // plus 400 ms for the Enter make up the 2900.
  test('a program that falls silent before it has drawn its line gets its prompt 2.5 s after it has', async () => {
    const { launch, screen } = openTerminalAgents({ terminalReadyBy: 'line', terminalKeyFocus })
    const { typed, print } = await launch({ firstPrompt: { text: 'Go' } })
    print()
    await pass(2500)
    screen.push('› ')
    print()
    await pass(2900)
    expect(typed).toEqual(['Go', '\r'])
  })

  test('a line that shows only after the program has fallen silent is found without more output', async () => {
    const { launch, screen } = openTerminalAgents({ terminalReadyBy: 'line', terminalKeyFocus })
    const { typed, print } = await launch({ firstPrompt: { text: 'Go' } })
    print()
    await pass(2500)
    // The line appears here without a print, so no output event can trigger the check. The prompt
    // arrives only if the screen is looked at again while the program stays silent.
    screen.push('› ')
    await pass(2900)
    expect(typed).toEqual(['Go', '\r'])
  })

  test('a program whose hook tells of its start before it reads its input gets its prompt once its line is drawn', async () => {
    const { launch, screen } = openTerminalAgents({ ...hooked, terminalReadyBy: 'line', terminalKeyFocus })
    const { typed, hook } = await launch({ firstPrompt: { text: 'Go' } })
    // The hook tells that the program has started, yet for 5 s nothing may be typed, because keys
    // sent before the line exists could be lost. Once the line is on the screen, 1400 ms are
    // enough for text and Enter, again without a print.
    hook({ type: 'session_start' })
    await pass(5000)
    expect(typed).toEqual([])
    screen.push('› ')
    await pass(1400)
    expect(typed).toEqual(['Go', '\r'])
  })

  test.each([
    { name: 'says that it rests', silentMs: 15_000, saysSo: true, typedAfterMs: 1500 },
    { name: 'never says so', silentMs: 19_000, saysSo: false, typedAfterMs: 4000 },
  ])(
    'a program whose line is there before it has started, and that $name',
    async ({ silentMs, saysSo, typedAfterMs }) => {
      // Under 'status' the drawn line does not count as readiness by itself. Only the program's
      // own word, or a much longer silence, releases the prompt.
      const { launch, screen } = openTerminalAgents({ terminalReadyBy: 'status', terminalKeyFocus })
      const { typed, print, status } = await launch({ firstPrompt: { text: 'Go' } })
      screen.push('› ')
      print()
      await pass(silentMs)
      expect(typed).toEqual([])
      // With the idle status the prompt is typed within 1.5 s. Without it the silence has to do:
      // nothing is typed at 19 s, and text and Enter are there by 23 s, so the fallback lies
      // between those two.
      if (saysSo) status({ state: 'idle' })
      await pass(typedAfterMs)
      expect(typed).toEqual(['Go', '\r'])
    },
  )

  test('a program that was started with its prompt, and is silent before it has drawn anything, has not answered', async () => {
    const { launch, screen } = openTerminalAgents({
      terminalReadyBy: 'line',
      // The prompt travels in the launch arguments, so the session counts as running from the
      // start and there is no typing that could mark the beginning of the turn.
      terminalPromptFileArgs: (path) => [path],
      terminalKeyFocus,
    })
    const { session, print } = await launch({ firstPrompt: { text: 'Go' } })
    print()
    // 30 s is more than the 20 s that would otherwise end a turn. The screen is still empty, so
    // this silence is a slow start and not an answer.
    await pass(30_000)
    expect(session.state).toBe('running')
    screen.push('Allow?')
    print()
    // Now that something is drawn, 20 s of silence do count, and because the screen shows a dialog
    // they lead to 'waiting' and not to 'unread'.
    await pass(20_000)
    expect(session.state).toBe('waiting')
  })

  test('a dialog on a silent screen is a wait, and the key that closes it is neither an interrupt nor a draft', async () => {
    const { launch, screen, service } = openTerminalAgents({ terminalKeyFocus })
    const { session, print, type } = await launch()
    type('Go\r')
    // The first round lets the dialog be noticed after 20 s. The second closes it after 1 s, while
    // the session still counts as running; there Escape is most easily mistaken for an interrupt,
    // since no wait has been recorded.
    for (const silenceMs of [20_000, 1000]) {
      screen.push('Allow?')
      print()
      await pass(silenceMs)
      expect(session.state).toBe(silenceMs === 1000 ? 'running' : 'waiting')
      // Escape is typed while the dialog is still on the screen, and the screen changes only
      // afterwards. The key has to be judged by what was shown when it was pressed.
      type('\x1b')
      await pass(0)
      screen.pop()
      print()
      await pass(5000)
      expect([session.state, service.isInputOccupied(session)]).toEqual(['running', false])
    }
    // Together with the 5 s at the end of the last round this makes 20 s since the last print, so
    // the turn ends in the ordinary way and not as cancelled.
    await pass(15_000)
    expect(session.state).toBe('unread')
  })

  test('a dialog in which the program goes on drawing is a wait until it is gone', async () => {
    // With redrawsDialogs the dialog is found although output never pauses. The prints come every
    // second, so no silence limit could be reached in the loop.
    const { launch, screen } = openTerminalAgents({ terminalKeyFocus, redrawsDialogs: true })
    const { session, print, type } = await launch()
    type('Go\r')
    for (const lines of [['Allow?'], []]) {
      // On the empty screen this inserts 'Allow?' as the first line; in the second round the list
      // is empty, so the same call removes that line again.
      screen.splice(0, 1, ...lines)
      for (const _second of [1, 2, 3]) {
        print()
        await pass(1000)
        expect(session.state).toBe(lines.length > 0 ? 'waiting' : 'running')
      }
    }
    await pass(20_000)
    expect(session.state).toBe('unread')
  })

  test('a failure that only the screen shows is told when the turn falls silent, and nothing is sent again', async () => {
    // On a screen without lines this gives undefined, which stands for no failure.
    const { launch, screen, manager } = openTerminalAgents({ terminalShownFailure: (lines) => lines[0] })
    const { session, print, type } = await launch()
    type('Go\r')
    screen.push('fetch failed')
    print()
    await pass(20_000)
    expect([session.state, session.lastError?.message]).toEqual(['unread', 'fetch failed'])
    // The second argument tells whether the turn may be tried again. Exactly one call with false
    // means that the failure was reported once and no retry was allowed.
    expect(vi.mocked(manager.onTurnFailed).mock.calls.map((call) => call[1])).toEqual([false])
  })

  test('silence is no reason to type for an agent whose typed route was never verified', async () => {
    const { launch, service } = openTerminalAgents({
      terminalInitialPrompt: { route: 'typed', qualification: 'untried' },
    })
    const { session, typed, print } = await launch({ firstPrompt: { text: 'Go' } })
    print()
    // A full minute is far beyond the 2.5 s that release a typed prompt elsewhere, so the empty
    // list shows that the route held it back and not the clock.
    await pass(60_000)
    const { deliveryId, reason } = session.toRecord().terminalPromptDelivery!
    expect([typed, reason]).toEqual([[], 'readiness_unverified'])
    // The staged prompt is released by naming its delivery id. After that no readiness is waited
    // for: text and Enter follow within 400 ms.
    expect(service.claimStagedTerminalPrompt(session.id, deliveryId!)).toBe('released')
    await pass(400)
    expect(typed).toEqual(['Go', '\r'])
  })

  test('a program that says it is done rests only after silence', async () => {
    const { session, status, print } = await openTerminalAgents().launch()
    status({ state: 'working' })
    status({ state: 'done' })
    await pass(1000)
    // Output after the 'done' report starts the count again. The session rests 2500 ms after this
    // print, 3500 ms after the report, and needs no 20 s because the program has said that it is
    // finished.
    print()
    await pass(2499)
    expect(session.state).toBe('running')
    await pass(1)
    expect(session.state).toBe('unread')
  })

  test('a command that runs on in the background lets the session rest', async () => {
    const { session, hook, status } = await startTurn()
    // The role 'detached' is what lets the session rest; the 'holding' task in a later test keeps
    // its turn running instead.
    const server = { taskId: 's', role: 'detached', agent: false, ambient: false, description: 'npm start' } as const
    hook({ type: 'idle', background: { authoritative: true, census: [server] } })
    // This status arrives after the turn has ended and speaks only of the shell that is left.
    // Taken at its word, 'working' would set the session running again.
    status({ state: 'working', msg: '1 shell still running' })
    expect(session.state).toBe('unread')
    await pass(0)
    // A fresh tracker knows nothing, so the task it lists after the restore must have been stored
    // by the session. The pass(0) before it lets that storing finish.
    const tracker = new BackgroundWorkTracker({ onChange() {} })
    const { id, services } = session as TerminalSession
    restoreBackgroundWork({ id, services, tracker })
    expect(tracker.backgroundTasks()).toEqual([{ taskId: 's', description: 'npm start' }])
    hook(prompted)
    expect(session.state).toBe('running')
  })

  test.each([
    { age: 499, state: 'waiting' },
    { age: 500, state: 'running' },
  ])('a request of $age ms leaves the session $state when the program closes a dialog', async ({ age, state }) => {
    const { session, hook, status } = await startTurn()
    status({ state: 'blocked', kind: 'permission' })
    hook(permission)
    // At 499 ms the 'working' status is too close to the request to end it; at 500 ms it does. The
    // status may still speak of the moment before the dialog opened, so a young request is left
    // alone.
    await pass(age)
    status({ state: 'working' })
    expect(session.state).toBe(state)
  })

  test.each([
    { printsFor: 2, expected: { state: 'idle', lastStopReason: 'cancelled' } },
    { printsFor: 20, expected: { state: 'running' } },
  ])('an interrupt with $printsFor s of output after it leaves it $expected.state', async ({ printsFor, expected }) => {
    const { service, session, print } = await startTurn()
    void service.interrupt(session)
    // Time passes before each print, so the last output falls exactly printsFor seconds after the
    // interrupt and the 10 s that follow are all silence.
    for (let second = 0; second < printsFor; second++) {
      await pass(1000)
      print()
    }
    // After 2 s of output the silence confirms the stop and the turn is cancelled. After 20 s of
    // output the program has plainly worked on, so the same 10 s of silence do not count as the
    // effect of the interrupt.
    await pass(10_000)
    expect(session.toRecord()).toMatchObject(expected)
  })

  test.each([
    { key: 'Escape', typed: '\x1b' },
    { key: 'Ctrl+C', typed: '\x03' },
  ])('a turn that the person stops with $key in the terminal is over, though no hook tells', async ({ typed }) => {
    const { session, type, inbox } = await startTurn()
    // The key goes in as the person's own typing and not through service.interrupt, so the session
    // has to recognise it itself. With no output after it, 3 s are enough to call the turn
    // cancelled.
    type(typed)
    await pass(3000)
    expect(session.toRecord()).toMatchObject({ state: 'idle', lastStopReason: 'cancelled' })
    // Nor do other agents set it to work again.
    expect(inbox.noteStopped).toHaveBeenCalledWith(session.id)
  })

  test.each([
    { keys: '/compact\r', isOccupied: false },
    { keys: 'a draft', isOccupied: true },
  ])('after a compaction, the line with $keys is occupied: $isOccupied', async ({ keys, isOccupied }) => {
    const { launch, service } = openTerminalAgents(hooked)
    const { session, hook, type } = await launch()
    // The keys go in one by one, as from a keyboard. Even after the Enter of '/compact' the line
    // still counts as occupied, because nothing has yet confirmed that the program took it.
    for (const key of keys) type(key)
    expect(service.isInputOccupied(session)).toBe(true)
    // The compaction proves that the submitted command was taken, so its line is free. A draft
    // without an Enter is still in the line and has to stay protected from typed prompts.
    hook({ type: 'session_start', source: 'compact' })
    expect(service.isInputOccupied(session)).toBe(isOccupied)
  })

  test('a program that wants several keys to stop gets them, but not once it rests', async () => {
    // The two Escapes are separate keys with a pause between them; both have gone out within 1 s.
    const { service, session, hook, typed } = await startTurn({ ...hooked, terminalInterruptKeys: ['\x1b', '\x1b'] })
    void service.interrupt(session)
    await pass(1000)
    expect(typed).toEqual(['\x1b', '\x1b'])
    void service.interrupt(session)
    // The program reports the stop after only the first key of the second round. The total is
    // therefore 3 and not 4: the key still due is dropped once the turn is over.
    hook({ type: 'turn_interrupted' })
    await pass(1000)
    expect(typed).toHaveLength(3)
  })

  test('a program that works on after its several stop keys gets them again, and none once it is silent', async () => {
    const { service, session, print, typed } = await startTurn({ ...hooked, terminalInterruptKeys: ['\x1b', '\x1b'] })
    void service.interrupt(session)
    // Output every second for 8 s shows that the first two keys did not stop the program, so a
    // second round of two follows. That makes 4 in all, and the following 10 s of silence add
    // none.
    for (let second = 0; second < 8; second++) {
      await pass(1000)
      print()
    }
    expect(typed).toHaveLength(4)
    await pass(10_000)
    expect([typed.length, session.state]).toEqual([4, 'idle'])
  })

  test('a stop button is clicked only while it is shown, and frames that draw nothing hide no stop', async () => {
    const { launch, screen, service } = openTerminalAgents({ terminalStopClick: clickStop })
    const { session, typed, print, type } = await launch()
    type('Go\r')
    // The array is emptied in place, because the terminal goes on writing to this same one.
    // Without it the typed 'Go' and Enter would stay in the counts below.
    typed.length = 0
    screen.push('  Working… 0.1s  [stop]', '  ╭───────────────────╮', '  │ ❯                 │')
    void service.interrupt(session)
    await pass(500)
    // A mouse press and its release at column 22 of row 1. In the first screen line '[stop]' takes
    // columns 18 to 23, so the click lands on the button.
    expect(typed).toEqual(['\x1b[<0;22;1M\x1b[<0;22;1m'])
    // With its line gone the button is no longer there, and a click at the old place could hit
    // something else. The second interrupt therefore sends nothing and the count stays at 1.
    screen.shift()
    void service.interrupt(session)
    await pass(500)
    expect(typed).toHaveLength(1)
    for (let second = 0; second < 4; second++) {
      // The frame opens and closes a synchronized update, resets colours, deletes an image and
      // moves the cursor, but writes no character. Four seconds of such frames have to count as
      // silence, or the stop would never be seen.
      print('\x1b[?2026h\x1b[0m\x1b_Ga=d,d=i,i=1,q=2\x1b\\\x1b[32;15H\x1b[?2026l')
      await pass(1000)
    }
    expect(session.toRecord()).toMatchObject({ state: 'idle', lastStopReason: 'cancelled' })
    // A session that had not come to rest would keep the next prompt waiting; that it is typed
    // shows the stop was taken in fully.
    void service.send(session, 'Next', { promptId: 'p' })
    await pass(1000)
    expect(typed).toContain('Next')
  })

  test.each<{ next: HookSignal; inProgram?: true; outcome: string; waitedMs: number | undefined }>([
    { next: { type: 'activity' }, inProgram: true, outcome: 'allow', waitedMs: 5000 },
    { next: { type: 'idle', cancelled: true }, inProgram: true, outcome: 'cancelled', waitedMs: 5000 },
    { next: { type: 'permission_denied', toolName: 'Bash' }, outcome: 'reject', waitedMs: 8000 },
    { next: { type: 'session_end' }, outcome: 'abandoned', waitedMs: undefined },
  ])('a wait that $next.type follows counts as $outcome', async ({ next, inProgram, outcome, waitedMs }) => {
    const { service, session, hook, recordFact } = await startTurn()
    hook(permission)
    await pass(5000)
    // The answer was given in the program's own dialog.
    if (inProgram) service.heldRequestEnded(session.id, 'r')
    await pass(3000)
    hook(next)
    // The outcome is read back the way the insights do it: the recorded facts are parsed and
    // folded into blocks, so recording and folding are tested as one path.
    const { hooks } = parseSessionFacts(recordFact.mock.calls.map(([, fact]) => fact))
    const [block] = blocksFromHookFacts(hooks, { subjectOf: (tool) => tool, isPlanTool: () => false })
    expect(block).toMatchObject({ subject: 'Bash', outcome })
    // An abandoned wait has no time of answer. Null is turned into undefined here, so that it is
    // not subtracted from as if it were zero.
    expect(block!.answered_at === null ? undefined : block!.answered_at - block!.asked_at!).toBe(waitedMs)
  })

  test('work that a turn started keeps it running until that has ended', async () => {
    const { session, hook } = await startTurn()
    // The role 'holding' makes the turn outlast its own 'idle' report: the session stays running
    // while this task is in the census.
    const census = [{ taskId: 't', role: 'holding' as const, agent: true, ambient: false, description: '' }]
    hook({ type: 'idle', background: { authoritative: true, census } })
    await pass(0)
    expect(session.state).toBe('running')
    // The empty census is what ends the turn. No second 'idle' comes from the program, so the
    // earlier one must have been remembered until the work was done.
    hook({ type: 'subagent_stop', background: { authoritative: true, census: [] } }, { agentId: 't' })
    await pass(0)
    expect(session.state).toBe('unread')
  })

  test('a failed turn and a spent plan are each handed on once', async () => {
    const { service, session, hook, manager } = await startTurn()
    hook({ type: 'idle', failure: { hostCode: 'rate_limit', message: 'Slow down' } })
    // A further state event without a new failure must not hand the same failure on again.
    service.emitStateChanged(session)
    expect(vi.mocked(manager.onTurnFailed).mock.calls).toEqual([[session, true]])
    hook(prompted)
    // This activity is why the turn is reported with producedOutput true.
    hook({ type: 'activity' })
    hook({ type: 'idle', failure: { hostCode: 'session_limit', message: 'Spent' } })
    await pass(0)
    service.emitStateChanged(session)
    const turn = { producedOutput: true, promptText: 'Go', continuation: false }
    // A spent plan goes to onLimitTurn with the facts of its turn, while the rate limit above went
    // to onTurnFailed with true. The second emitStateChanged again adds no call.
    expect(vi.mocked(manager.onLimitTurn).mock.calls).toEqual([[session, turn]])
  })

  test.each([
    { data: { statusCode: 400, copilotErrorType: 'query' }, hostCode: 'query', retries: [false] },
    { data: { statusCode: 503, copilotErrorType: 'query' }, hostCode: 'overloaded', retries: [true] },
    { failure: 'stream disconnected before completion', data: {}, hostCode: 'unknown', retries: [true] },
    { data: { codexErrorInfo: 'usage_limit_exceeded' }, hostCode: 'session_limit', retries: [] },
  ])('a failure that only the transcript tells ends its own turn as $hostCode', async (told) => {
    const { failure = 'No', data, hostCode, retries } = told
    // A failure time of 0 lies before the turn, so the first growth of the transcript finds an old
    // failure and leaves the session running.
    const last = { lastStep: 1, failure, failureAt: 0, data }
    // Each read gives a copy, so that changing last afterwards does not alter what an earlier read
    // returned.
    const externalTranscripts = { readTurnFailure: async () => ({ ...last }) }
    const { service, session, hook, manager } = await startTurn({ ...hooked, externalTranscripts })
    const grow = async () => {
      // Each call raises the transcript's size and its last step together, from 1 to 2, 3 and 4,
      // so that every call looks like new content and is read.
      service.settleOpenPrompts(session.id, { path: '', size: ++last.lastStep })
      await pass(0)
      return [session.state, session.lastError?.hostCode]
    }
    expect(await grow()).toEqual(['running', undefined])
    last.failureAt = Date.now()
    expect(await grow()).toEqual(['unread', hostCode])
    // The failure is still in the transcript when the next turn begins, but it belongs to the turn
    // before. The third growth must neither end the new turn nor bring the old error back.
    hook(prompted)
    expect(await grow()).toEqual(['running', undefined])
    // The list has one entry at most, although the transcript was read three times. A spent limit
    // leaves it empty, since that is no failure to retry.
    expect(vi.mocked(manager.onTurnFailed).mock.calls.map((call) => call[1])).toEqual(retries)
  })

  test('hooks that stay silent behind a status line are reported, and the waiting prompt is shown', async () => {
    const { launch, service, hooks } = openTerminalAgents(hooked)
    const { session } = await launch({ firstPrompt: { text: 'Go' } })
    // The status line proves that the program is alive while no hook has come. At this moment the
    // hooks may merely be late, so the prompt is not yet shown as stuck; that happens once 20 s
    // have passed.
    service.recordObservation(session.id, { modelId: 'm' }, { statusLine: true })
    expect(session.toRecord().terminalPromptDelivery).toBeUndefined()
    await pass(20_000)
    expect(session.toRecord()).toMatchObject({ activityUnconfirmed: true, terminalPromptDelivery: { canSubmit: true } })
    expect(hooks.reportHooksSilent).toHaveBeenCalledOnce()
  })
})

describe('requests', () => {
  test.each([
    { kind: 'read', path: 'attachments/given.txt', state: 'running' },
    { kind: 'edit', path: 'attachments/given.txt', state: 'waiting' },
    { kind: 'read', path: 'attachments/../secret.txt', state: 'waiting' },
    { kind: 'read', path: 'attachments/link.txt', state: 'waiting' },
  ])("to $kind $path leaves a task's session $state", async ({ kind, path, state }) => {
    // The preview names the file that the tool would touch, and the decision rests on that path
    // and on the kind. Reading an attachment needs no answer from the person, but editing the same
    // one does.
    const previewToolCall = () => ({ title: '', kind, locations: [{ path }] })
    const { session, hook, db, folder } = await startTurn({ ...hooked, hooks: { heldResponses: { previewToolCall } } })
    writeFiles(folder, { 'attachments/given.txt': '', 'secret.txt': '' })
    // The link lies in the attachments folder and leads out of it. The path has to be resolved
    // before it is compared: by its text alone, both this one and 'attachments/../secret.txt'
    // would pass as attachments.
    symlinkSync(`${folder}/secret.txt`, `${folder}/attachments/link.txt`)
    // Only now does the session belong to a task. This must come before the request, which is
    // judged at the moment it arrives.
    db.updateSessionMetadata(session.id, { taskId: db.createTask({ name: 'Task', prompt: '' }).id })
    hook(permission)
    expect(session.state).toBe(state)
  })

  test('a plan offers the mode from before it first, and a question takes its answers by their text', async () => {
    // 'ask' carries no condition, while 'auto' and 'free' are each offered only to a session that
    // was in that same mode before the plan.
    const approveModes = ['ask', 'auto', 'free'].map((modeId) => ({
      optionId: modeId,
      modeId,
      ...(modeId !== 'ask' && { onlyAfterMode: modeId }),
    }))
    const { service, session, hook, hooks } = await startTurn({
      ...hooked,
      hooks: { heldResponses: { planProposal: { approveModes } } },
    })
    // This report sets the mode from before the plan to 'auto'. So 'auto' comes first, 'ask'
    // follows without a condition, and 'free' is left out. The summary below is the plan's first
    // line without its heading sign.
    hook({ type: 'heartbeat' }, { permissionMode: 'auto' })
    hook({ ...permission, toolName: 'ExitPlanMode', toolInput: { plan: '# Do it\nwell' } })
    const questions = [{ question: 'Which?', options: [], multiSelect: true }]
    hook({ type: 'agent_question', requestId: 'q', questions, originalToolInput: {}, answerVia: 'permission' })
    expect(session.toRecord().pendingRequests).toMatchObject([
      { kind: 'plan', summary: 'Do it', options: [{ optionId: 'auto' }, { optionId: 'ask' }] },
      { kind: 'question', summary: 'Which?' },
    ])
    // The acceptance names no option, so the first one offered is taken, which is why the order
    // above matters: the program is told 'auto'.
    service.answerRequest(session, 'r', { kind: 'plan', decision: { kind: 'accept' } })
    service.answerRequest(session, 'q', {
      kind: 'question',
      decision: { kind: 'answer', answers: { 'Which?': ['A', 'B'] } },
    })
    // Answers go back under the text of their question, and several choices are joined into one
    // string, so ['A', 'B'] becomes 'A, B'.
    expect(vi.mocked(hooks.answerHeldRequest).mock.calls.map((call) => call[2])).toEqual([
      { kind: 'plan', optionId: 'auto' },
      { kind: 'question', answers: { 'Which?': 'A, B' } },
    ])
  })
})

test('a dialog that the program tells of once is known to the next back end until it is answered', async () => {
  const { session, hook } = await startTurn()
  hook({ type: 'agent_question', requestId: 'q', questions: [], originalToolInput: {}, answerVia: 'terminal' })
  // Its hook waits, and says so again.
  hook(permission)
  const { id, services } = session as TerminalSession
  // Each call builds a run with no memory of its own, as a restarted back end would for a program
  // that lived on. What it lists can only come from storage, so 'r' is missing and 'q' is found
  // until its answer is reported.
  const openInNextRun = () => {
    const run = new TerminalRun({ originRunId: '', freshProcess: false, timers: new RunTimers(() => {}) })
    restoreDialogs({ id, services, run })
    return [...run.openPrompts.keys()]
  }
  expect(openInNextRun()).toEqual(['q'])
  hook({ type: 'prompt_resolved', requestId: 'q' })
  expect(openInNextRun()).toEqual([])
})

test('a resume that ends at once asks for a worker in the background, and fails when there is none', async () => {
  // An empty object is enough: here it matters that the adapter has this member, not what is in
  // it.
  const backgroundAttach = {} as AgentAdapter['backgroundAttach']
  const { launch, manager } = openTerminalAgents({ terminalResumeArgs: (id) => [id], backgroundAttach })
  const { session, exit } = await launch({ kind: 'resume', resumeHandle: 'old' })
  exit(1)
  await pass(0)
  // The handle 'old' is passed on so that a worker could attach to the same conversation. None
  // comes of it here, and the session ends as errored instead of staying without a process.
  expect(manager.relaunchAsBackgroundAttach).toHaveBeenCalledExactlyOnceWith(session, 'old')
  expect(session.toRecord()).toMatchObject({ state: 'errored', process: null })
})

test('a session whose program the person has ended says when that was, also when only its row is left', async () => {
  const { launch, db } = openTerminalAgents(hooked)
  const { session, exit } = await launch()
  await pass(60_000)
  exit(0)
  await pass(0)
  // The fake clock stands still between the exit and this line, so the stored time can be compared
  // exactly. The minute before the exit keeps it apart from the time of the launch.
  const stoppedAt = new Date().toISOString()
  expect(session.toRecord()).toMatchObject({ state: 'terminated', stoppedAt })
  expect(db.getSessionMetadata(session.id)).toMatchObject({ stoppedAt })
})

describe('typing', () => {
  // Brings a session through one whole turn, so that a prompt sent now is typed at once and does
  // not wait for the program to start or finish.
  async function atRest(members = hooked) {
    const started = await startTurn(members)
    started.hook({ type: 'idle' })
    return started
  }

  test('what the person types while a prompt arrives comes after it, as their own draft', async () => {
    const { service, session, typed, type, hook } = await atRest()
    const sent = service.send(session, 'Delete the tests', { promptId: 'p' })
    // After 100 ms the prompt's text is in the line but its Enter is not. Keys let through at this
    // point would be submitted as part of the prompt.
    await pass(100)
    type('no wait')
    const dictated = service.prefillTerminalInput(session.id, ' please')
    await pass(1000)
    await Promise.all([sent, dictated])
    expect(typed).toEqual(['Delete the tests', '\r', 'no wait', ' please'])
    // The program confirms the prompt that was sent. This must clear only that text from the
    // record: the person's words came after the Enter and still stand in the line.
    hook({ type: 'prompt_submitted', prompt: 'Delete the tests' })
    expect(service.isInputOccupied(session)).toBe(true)
  })

  test('a dialog between the paste and the Enter holds the Enter back', async () => {
    const { service, session, typed, hook } = await atRest()
    const sent = service.send(session, 'Next', { promptId: 'p' })
    await pass(100)
    // The dialog opens between text and Enter. An Enter sent now would answer the dialog, perhaps
    // with a yes, so it is held back and the delivery is left as 'uncertain'.
    hook(permission)
    await pass(400)
    await sent
    expect(typed).not.toContain('\r')
    expect(session.toRecord().terminalPromptDelivery).toMatchObject({ status: 'uncertain', promptPreview: 'Next' })
  })

  test.each([
    { draft: '', expected: ['\x1b', 'x\x03', 'Next', '\r'] },
    { draft: 'mine', expected: ['\x1b'] },
  ])('after a stop, only what the program put back is cleared: "$draft"', async ({ draft, expected }) => {
    // The clearing keys are odd on purpose of the case: they appear once in the expected list,
    // between the stop key and the next prompt, and not at all when the person has a draft.
    const { service, session, typed, hook, type } = await startTurn({ ...hooked, terminalClearInput: 'x\x03' })
    void service.interrupt(session)
    hook({ type: 'turn_interrupted' })
    await pass(1000)
    // The draft is typed after the stop, so the line now holds the person's own words. Clearing
    // would destroy them, and the prompt stays untyped; the filter below leaves the draft itself
    // out of the comparison.
    if (draft) type(draft)
    void service.send(session, 'Next', { promptId: 'p' })
    await pass(100)
    // Read together with the keys that clear the line, a paste would make the program overlook them.
    expect(typed).not.toContain('Next')
    await pass(1000)
    expect(typed.filter((text) => text !== draft)).toEqual(expected)
  })

  test('after a stop, the next prompt tells again what stood beside the one that the program has given back', async () => {
    const { service, session, typed, hook, manager } = await atRest()
    let isTold = false
    // The block is offered only while it does not count as told, which is how the test sees
    // whether a prompt carried it.
    const getTaskResources = () => (isTold ? undefined : { block: 'FILES', fingerprint: 'f', sections: {} })
    manager.promptContextOf = () => ({ getTaskResources })
    // Delivery is assumed at first and corrected when written() settles: a false there means that
    // the program does not know the text after all, and the block is offered again.
    vi.mocked(manager.noteContextDelivered).mockImplementation((_id, { written }) => {
      isTold = true
      void written?.().then((isKnown) => (isTold = isKnown))
    })
    const send = async (text: string) => {
      void service.send(session, text, { promptId: text })
      await pass(1000)
      hook({ type: 'prompt_submitted', prompt: text })
    }
    for (const text of ['First', 'Second']) await send(text)
    // Makes the block due again for 'Third', the prompt that is then stopped. Because the program
    // gives 'Third' back, what stood beside it is lost too, and 'Fourth' must carry it once more.
    isTold = false
    await send('Third')
    void service.interrupt(session)
    hook({ type: 'turn_interrupted' })
    await pass(1000)
    await send('Fourth')
    // The expression takes the last word of each typed text that holds the block, which is the
    // prompt itself. 'Second' is missing because the block had been told with 'First'.
    expect(typed.filter((text) => text.includes('FILES')).map((text) => /\w+$/.exec(text)?.[0])).toEqual([
      'First',
      'Third',
      'Fourth',
    ])
  })

  test('a backslash at the end of a prompt is kept away from the Enter, which would only break the line', async () => {
    const { service, session, typed } = await atRest()
    // A raw template can not end in a backslash, so the last one is added separately. The text
    // sent ends in that backslash, and the typed one has a space after it.
    void service.send(session, String.raw`Look in C:\logs` + '\\', { promptId: 'p' })
    await pass(1000)
    expect(typed).toEqual([String.raw`Look in C:\logs\ `, '\r'])
  })

  test('a prompt that no hook confirms is in doubt, until the program quotes it', async () => {
    const { service, session, submissions, typed, hook } = await atRest()
    void service.send(session, 'Next', { promptId: 'p' })
    // The same promptId a second time is the same prompt, so it is typed only once.
    void service.send(session, 'Next', { promptId: 'p' })
    await pass(21_000)
    expect([typed, service.getStagedPrompt(session.id)?.prompt]).toEqual([['Next', '\r'], 'Next'])
    // After 21 s without a confirmation the prompt may or may not have arrived. It is kept and not
    // settled, and it blocks a relaunch, which could lose it or send it twice.
    expect(service.relaunchBlocker(session)).toBe('queued-input')
    expect(submissions.settle).not.toHaveBeenCalled()
    hook({ type: 'prompt_submitted', prompt: 'Next' })
    expect(service.getStagedPrompt(session.id)).toBeNull()
    expect(submissions.settle).toHaveBeenCalledExactlyOnceWith(session.id, 'p', 'delivered')
  })

  test.each([
    { name: 'begin', report: prompted, isKilled: true },
    { name: 'end', report: { type: 'idle' } as const, isKilled: false },
  ])('the $name of an earlier turn confirms no prompt that is still being typed', async ({ report, isKilled }) => {
    const { service, session, hook, exit } = await startTurn()
    void service.send(session, 'Next', { promptId: 'p' })
    // The prompt is half typed here, with its text written and its Enter still due. A report that
    // comes now can only be about the turn before.
    await pass(100)
    hook(report)
    await pass(1000)
    // The exit code is that of a killed process. Even then the prompt is kept, since neither
    // report named 'Next'.
    if (isKilled) exit(137)
    await pass(21_000)
    expect(service.getStagedPrompt(session.id)?.prompt).toBe('Next')
  })

  test('comments are sent with the prompt that was staged, and come back when it is cancelled', async () => {
    // This program has no hooks, so typing the prompt is the last thing that can be observed, and
    // the comments count as sent from then on.
    const { launch, service, reviewItems, submissions } = openTerminalAgents()
    const start = (promptId: string) => launch({ firstPrompt: { text: 'Go', promptId, reviewItems: ['c'] } })
    const [typed, cancelled] = [await start('typed'), await start('cancelled')]
    expect(reviewItems.markSent).not.toHaveBeenCalled()
    service.cancelStagedPrompt(cancelled.session.id)
    // It would be offered a second time.
    expect(submissions.settle).toHaveBeenCalledExactlyOnceWith(cancelled.session.id, 'cancelled', 'delivered')
    for (const { print } of [typed, cancelled]) print()
    // Covers the 2.5 s of silence and the Enter for both sessions. The cancelled one gets just as
    // much time, so its comments would be marked as sent if its prompt were still typed.
    await pass(5000)
    expect(reviewItems.markSent).toHaveBeenCalledExactlyOnceWith(typed.session.id, ['c'], 'typed')
    expect(reviewItems.revertSend).toHaveBeenCalledExactlyOnceWith(cancelled.session.id, 'cancelled')
  })

  test('a prompt that was never typed can go to somebody else, once', async () => {
    const { launch, service, reviewItems } = openTerminalAgents()
    const { session } = await launch({ firstPrompt: { text: 'Go', promptId: 'p', reviewItems: ['c'] } })
    const take = vi.fn<(prompt: object) => void>()
    // The first call empties the stage, so the second finds nothing and does not call take. The
    // comments count as sent with the hand-over, since the prompt now goes on elsewhere.
    for (const _time of [1, 2]) service.handOverStagedPrompt(session.id, take)
    expect(take.mock.calls).toMatchObject([[{ text: 'Go', promptId: 'p' }]])
    expect(reviewItems.markSent).toHaveBeenCalledExactlyOnceWith(session.id, ['c'], 'p')
  })

  test('a prompt that can not be read now counts as there, and no other takes its place', () => {
    const { service, folder } = openTerminalAgents()
    service.keepForStart('s', { text: 'Go' })
    const path = join(folder, 's', 'staged-prompt.json')
    renameSync(path, `${path}.aside`)
    // A link that points to itself can not be opened and fails with ELOOP. The file is there yet
    // unreadable, which differs from a missing file, where a new prompt could be kept.
    symlinkSync(path, path)
    expect(service.storedPromptDelivery('s')?.status).toBe('uncertain')
    expect(() => service.keepForStart('s', { text: 'Another' })).toThrow('ELOOP')
    // Renaming replaces the link itself and does not follow it. The first prompt is whole again,
    // which shows that the refused one wrote nothing.
    renameSync(`${path}.aside`, path)
    expect(service.storedPromptDelivery('s')?.promptPreview).toBe('Go')
  })

  test('held messages go in their order once the line is cleared', async () => {
    const { service, session, type } = await atRest()
    const sent: string[] = []
    type('half')
    for (const prompt of ['one', 'two']) {
      expect(service.isInputOccupied(session)).toBe(true)
      // Each send only notes its name, so the list shows the order in which the held messages were
      // let go.
      const held = { prompt, attachmentNames: [], send: async () => void sent.push(prompt), drop() {} }
      service.holdUnattendedSend(session, held, { atHead: false })
    }
    await pass(1000)
    expect([sent, session.toRecord().terminalPromptDelivery?.heldCount]).toEqual([[], 2])
    // Ctrl+C empties the half-typed line. With it the only obstacle is gone, and 'one' goes before
    // 'two' because each was added at the end of the queue.
    type('\x03')
    await pass(1000)
    expect(sent).toEqual(['one', 'two'])
  })

  test('a message waits until a program that was found again in its turn has told whether it shows a dialog', async () => {
    const { service, session, hook } = await startTurn()
    // Puts the run in the condition of a program that was already there when the back end started
    // and has sent no hook since. What its screen shows is then unknown, so a message can not be
    // let go.
    Object.assign((session as TerminalSession).run, { freshProcess: false, hookSeenSinceSpawn: false })
    const send = vi.fn<() => Promise<void>>(async () => {})
    service.holdUnattendedSend(session, { prompt: 'one', attachmentNames: [], send, drop() {} }, { atHead: false })
    await pass(1000)
    hook(permission)
    await pass(1000)
    expect(send).not.toHaveBeenCalled()
    // The first hook revealed a dialog, which is a reason of its own to wait. Once it is resolved
    // the message goes, although the turn is still running.
    hook({ type: 'prompt_resolved', requestId: 'r' } as HookSignal)
    await pass(1000)
    expect(send).toHaveBeenCalledOnce()
  })

  test('what is pasted while the program starts is one staged paste, and is never submitted', async () => {
    const { launch, service } = openTerminalAgents()
    const { session, typed, print } = await launch()
    // Both pastes come before the program has drawn anything, so they are joined in the stage. Two
    // separate entries would leave one of them without a place.
    for (const text of ['one ', 'two']) await service.prefillTerminalInput(session.id, text)
    expect(service.getStagedPrompt(session.id)?.prompt).toBe('one two')
    print()
    await pass(10_000)
    // No Enter follows, however long the silence: a paste is the person's draft, and they decide
    // when to submit it.
    expect([typed, service.getStagedPrompt(session.id)]).toEqual([['one two'], null])
  })

  test('what is pasted behind a staged prompt is offered to the person again when the program ends before', async () => {
    const { launch, service, submissions } = openTerminalAgents()
    const { session, exit } = await launch({ firstPrompt: { text: 'Go', promptId: 'p' } })
    // The stage already holds 'Go', so this text waits behind it. The exit comes before either is
    // typed, and only the paste is saved as rejected for the person to use again.
    expect(await service.prefillTerminalInput(session.id, 'and look')).toBe(true)
    exit(1)
    await pass(0)
    const again = expect.objectContaining({ text: 'and look', outcome: 'rejected' })
    expect(submissions.save).toHaveBeenCalledExactlyOnceWith(session.id, again)
  })

  test('a wake is typed only when the helper has been missing for a minute, and never over a draft', async () => {
    const terminalWorkspaceMcp = { route: 'env' as const, launch: () => ({}) }
    // Both routes are open, so the typed one is used only in place of a helper that has not shown
    // itself.
    const { session, typed, type, inbox } = await atRest({
      ...hooked,
      terminalWorkspaceMcp,
      terminalWakeRoutes: ['helper', 'typed'],
    })
    vi.mocked(inbox.pointerFor).mockReturnValue({ block: 'Mail', unread: 1, throughId: 7 })
    expect(session.inboxWakeStatus()).toBe('busy')
    // One millisecond short of a minute the helper may still appear, and the wake is skipped. The
    // next millisecond completes the minute, after which only the draft 'x' stands in the way.
    await pass(59_999)
    expect(await session.wakeForInbox()).toBe('skipped')
    await pass(1)
    type('x')
    expect(await session.wakeForInbox()).toBe('skipped')
    // Ctrl+U clears the line, so nothing of the person's can be mixed with the wake.
    type('\x15')
    const woken = session.wakeForInbox()
    // The key that has cleared the line is read on its own.
    await pass(800)
    // The first two entries are the person's own 'x' and Ctrl+U, so they are cut off. What is left
    // is the pointer to the mail and its Enter.
    expect([await woken, typed.slice(2)]).toEqual(['released', [expect.stringContaining('Mail'), '\r']])
    // The inbox is told up to id 7, the throughId of the pointer that was typed, and only after
    // the wake was released.
    expect(inbox.told).toHaveBeenCalledWith(session.id, 7)
  })
})

describe('conversations', () => {
  test('a clear moves a session at rest to its new conversation, and the old one moves nothing any more', async () => {
    const { session, hook } = await startTurn()
    const old = session.platformSessionId!
    // The same event is sent twice. During the turn it counts as a child conversation and the
    // session keeps its id; after 'idle' it binds the new one and the old id moves to
    // priorPlatformIds.
    const clear = () => hook({ type: 'session_start', source: 'clear' }, { sessionId: 'new' })
    expect([clear()?.kind, session.platformSessionId]).toEqual(['child', old])
    hook({ type: 'idle' })
    expect([clear()?.kind, session.platformSessionId, session.priorPlatformIds]).toEqual(['bound', 'new', [old]])
    // An event of the old conversation is still recognised as the session's own, so it is
    // 'handled', but it starts no turn.
    expect([hook(prompted, { sessionId: old })?.kind, session.state]).toEqual(['handled', 'unread'])
  })

  test('no event reaches the wrong one of several copies in a folder', async () => {
    const { launch, route, folder } = openTerminalAgents({ hooks: {} })
    const [first, second] = [await launch(), await launch()]
    // Two sessions share the folder and neither has an id yet, so nothing tells whose event this
    // is, and it is given to none.
    expect(route({ ...prompted, sessionId: 'outside', cwd: folder })).toBeUndefined()
    second.hook(prompted, { sessionId: 'b' })
    second.hook({ type: 'idle' })
    // The same conversation, taken up outside and in the other terminal.
    route({ ...prompted, sessionId: 'b', cwd: folder })
    // The second session already holds 'b', so the first may not take it as well; it stays without
    // an id and in 'spawning'.
    first.hook(prompted, { sessionId: 'b' })
    // The origin names the right session but a run that is over, so this late event must not start
    // a turn in the present one.
    second.hook(prompted, { origin: { originId: second.session.id, clientRunId: 'an earlier run' } })
    expect([first, second].map(({ session }) => [session.platformSessionId, session.state])).toEqual([
      [undefined, 'spawning'],
      ['b', 'unread'],
    ])
  })

  test.each([
    { sessions: 1, bound: 'c' },
    { sessions: 2, bound: undefined },
  ])(
    'an event without an origin finds $bound for $sessions unbound sessions of its folder',
    async ({ sessions, bound }) => {
      const { launch, route, folder } = openTerminalAgents()
      // With one session the second entry is just false, which Promise.all passes through. Only
      // the first session is looked at; with two, the event fits both and so binds neither.
      const [{ session }] = await Promise.all([launch(), sessions > 1 && launch()])
      route({ ...prompted, sessionId: 'c', cwd: folder })
      expect(session.platformSessionId).toBe(bound)
    },
  )

  async function searchAmong(stored: string[], sessions = 1) {
    // Every listing is a new array. If the same one were returned, a later push would also change
    // what the session had noted as already there, and no id would look new.
    const terminalListSessionIds = vi.fn<() => Promise<string[]>>(async () => [...stored])
    const { launch } = openTerminalAgents({ terminalListSessionIds })
    const terminals = []
    for (let count = 0; count < sessions; count++) terminals.push(await launch())
    // All the terminals are launched before the first one starts its turn, so each has its
    // starting point before any id is added.
    for (const { type } of terminals) type('Go\r')
    return { terminals, ...terminals[0]!, listings: () => terminalListSessionIds.mock.calls.length }
  }

  test('an id that is new twice in a row is bound, however long the first turn takes', async () => {
    const stored = ['a']
    const { session, print } = await searchAmong(stored)
    // 300 s in steps of 10 s, each ended by a print. The silence stays below 20 s, so the turn
    // goes on all the while and the search must not give up.
    for (let step = 0; step < 30; step++) await pass(10_000).then(() => print())
    stored.push('b')
    await pass(20_000)
    expect(session.platformSessionId).toBe('b')
  })

  test('the sixth listing at rest without a single new id gives up', async () => {
    const stored = ['a']
    const { session, listings } = await searchAmong(stored)
    // Two ids are new at once, so no listing offers a single candidate and the session can not
    // tell which is its own.
    stored.push('b', 'c')
    await pass(20_000)
    // The 20 s before this ended the turn. Listings made during the turn are taken off, as only
    // those at rest count towards the six.
    const inTurn = listings()
    await pass(60_000)
    expect([session.platformSessionId, listings() - inTurn]).toEqual([undefined, 6])
  })

  test('a new id that could be of either of two sessions is bound to neither', async () => {
    const stored: string[] = []
    const { terminals } = await searchAmong(stored, 2)
    stored.push('b')
    await pass(60_000)
    // Both sessions started from an empty list and both see 'b' as new. Binding it to either would
    // be a guess, so both stay without an id.
    expect(terminals.map(({ session }) => session.platformSessionId)).toEqual([undefined, undefined])
  })

  test('a mode that is changed in the program holds for the next launch; its first report changes nothing', async () => {
    const modeLevels = { launchAs: {}, modes: { ask: { rank: 0 }, edit: { rank: 1 } } }
    const { session, hook, db } = await startTurn({ ...hooked, modeLevels, terminalModeArgs: (mode) => [mode] })
    // The first report, 'ask', only tells where the program stands and is not stored. 'edit'
    // differs from it and is. 'strange' is not among the known modes, so 'edit' stays.
    const stored = ['ask', 'edit', 'strange'].map((permissionMode) => {
      hook({ type: 'heartbeat' }, { permissionMode })
      return db.getSessionMetadata(session.id)?.overrides?.modeId
    })
    expect(stored).toEqual([undefined, 'edit', 'edit'])
  })

  test('a program that is restricted before its first prompt does not start again with the rights it was launched with', async () => {
    const modes = { ask: { rank: 0 }, edit: { rank: 1 } }
    const modeLevels = { launchAs: {}, modes, liveModeObservable: { terminal: true } }
    const { launch, db, service } = openTerminalAgents({ ...hooked, modeLevels, terminalModeArgs: (mode) => [mode] })
    const { session, hook } = await launch({ overrides: { modeId: 'edit' } })
    // Its transcript also tells of the process before.
    service.recordObservation(session.id, { modeId: 'ask', settingsObservedAt: Date.now() - 1 })
    expect(session.toRecord().currentModeId).toBe('edit')
    // Here even the first report counts, because it differs from the mode of the launch and lies
    // below it: rank 0 against rank 1. Keeping 'edit' would give the next start more rights than
    // the person left in place.
    hook(prompted, { permissionMode: 'ask' })
    expect(db.getSessionMetadata(session.id)?.overrides?.modeId).toBe('ask')
  })

  test('a mode that allows more in a chat is shown when the person picks it in the program, and not taken over', async () => {
    const modes = { ask: { rank: 0 }, all: { rank: 4, level: 'full' as const } }
    const modeLevels = { launchAs: {}, modes, permissionOptions: ['allow'], liveModeObservable: { terminal: true } }
    const { launch, db } = openTerminalAgents({ ...hooked, modeLevels, terminalModeArgs: (mode) => [mode] })
    const { session, hook } = await launch({ overrides: { modeId: 'ask' } })
    hook(prompted, { permissionMode: 'all' })
    // The session shows the mode that is really in force, but no override is stored, so a mode
    // with full rights does not carry over to the next launch.
    expect([session.toRecord().currentModeId, db.getSessionMetadata(session.id)?.overrides]).toEqual(['all', undefined])
  })
})
