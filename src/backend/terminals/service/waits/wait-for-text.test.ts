/*
 * Plays a terminal's part by hand to check which answer a wait gives. The fake source keeps
 * listeners by event name, and helpers such as `print` or `tellWatch` call them, so a test decides
 * what happens and in which order. A wait runs up to its final await without a pause, so its
 * listeners are in place as soon as the call returns and an event told right afterwards isn't
 * lost. The first table covers terminals without a searching host, the second those that have
 * `watchScreen`. Several tests also check that no listener is left behind.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ScreenWatchEvent } from '#backend/terminals/hosted/screen-waits.ts'
import type { TerminalLinesResult } from '#common/terminal/lines.ts'
import {
  waitForTerminalText,
  type OutputReset,
  type TerminalWaitRequest,
  type TerminalWaitSource,
} from './wait-for-text.ts'

// Restored here and not at the end of the test, so that a failed expectation doesn't leave fake
// timers to the next one.
afterEach(() => void vi.useRealTimers())

/** A terminal whose behaviour the test decides. */
function createTerminal(more: Partial<TerminalWaitSource> = {}) {
  // The payload is `never` so that listeners of differing event types fit into one map.
  const listeners = new Map<string, Set<(payload: never) => void>>()
  const on =
    (name: string) =>
    (listener: (payload: never) => void): (() => void) => {
      // The set stays in the map when its last listener goes, which is why `isForgotten` looks at
      // sizes and not at keys.
      listeners.set(name, (listeners.get(name) ?? new Set()).add(listener))
      return () => void listeners.get(name)!.delete(listener)
    }
  // An event nobody listens to is dropped without an error, so a test may print before or after a
  // wait.
  const tell = (name: string) => (payload?: unknown) => {
    for (const listener of listeners.get(name) ?? []) listener(payload as never)
  }
  const source: TerminalWaitSource = {
    // By default a busy program runs on, so nothing ends a wait but what the test tells. `more` is
    // spread last and replaces these defaults.
    exited: () => false,
    onOutput: on('output'),
    onExit: on('exit'),
    onPromptReturned: on('prompt'),
    runState: async () => 'busy',
    ...more,
  }
  return {
    source,
    on,
    print: tell('output') as (data: string) => void,
    exit: tell('exit'),
    returnPrompt: tell('prompt'),
    reset: tell('reset') as (kind: OutputReset) => void,
    tellWatch: tell('watch') as (event: ScreenWatchEvent) => void,
    wait: (request: Partial<TerminalWaitRequest> = {}) =>
      waitForTerminalText(source, { until: 'match', match: 'ready', timeoutMs: 10_000, ...request }),
    // Also true when nothing ever subscribed, so it says something only after a wait that got as
    // far as adding listeners.
    isForgotten: () => [...listeners.values()].every((each) => each.size === 0),
  }
}

const linesOf = (...lines: string[]): TerminalLinesResult => ({
  lines,
  firstLine: { source: 'mirror', line: 0 },
  nextLine: { source: 'mirror', line: lines.length },
  truncated: false,
  screen: 'normal',
  source: 'mirror',
})
const mark = { source: 'mirror', line: 0 } as const

// None of these sources has `watchScreen`, so a match is searched in the output and, with a mark,
// through `readText`. In the first row the matcher holds back the open `\x1b[3`, joins it with
// `1m` from the next piece, and sees `re` + `ad` + `y`. In the row of the ended program, the
// standing text is searched before `exited` is answered, so the match wins. A timeout of -1 counts
// as 0.
test.each<
  [
    string,
    Partial<TerminalWaitRequest>,
    Partial<TerminalWaitSource>,
    (terminal: ReturnType<typeof createTerminal>) => void,
    string,
  ]
>([
  [
    'a text that comes in two pieces and colours',
    {},
    {},
    ({ print }) => ['re\x1b[3', '1mad\x1b[0my'].forEach(print),
    'matched',
  ],
  [
    'a text that stands there already',
    { afterLine: mark },
    { readText: async () => linesOf('all', 'ready') },
    () => {},
    'matched',
  ],
  ['the end before the text', {}, {}, ({ exit }) => exit(), 'exited'],
  [
    'a text that a program left at its end',
    { afterLine: mark },
    { exited: () => true, readText: async () => linesOf('ready') },
    () => {},
    'matched',
  ],
  ['a program that has ended', { until: 'exit' }, { exited: () => true }, () => {}, 'exited'],
  ['a shell that waits already', { until: 'prompt' }, { runState: async () => 'idle' }, () => {}, 'prompt'],
  [
    'a shell that comes back',
    { until: 'prompt' },
    { runState: () => Promise.reject(new Error()) },
    ({ returnPrompt }) => returnPrompt(),
    'prompt',
  ],
  ['nothing in time', { timeoutMs: -1 }, {}, () => {}, 'timedOut'],
])('waiting ends with %s', async (_, request, source, act, expected) => {
  const terminal = createTerminal(source)
  const answer = terminal.wait(request)
  // Comes after the call of `wait`, since an event told earlier would find no listener.
  act(terminal)
  expect(await answer).toBe(expected)
  // Holds at once, because the wait disposes of its listeners before its promise settles.
  expect(terminal.isForgotten()).toBe(true)
})

test('a terminal is quiet once it has printed nothing for long enough', async () => {
  // Must come before the wait, which would otherwise set real timers that the advanced clock can't
  // reach.
  vi.useFakeTimers()
  const { wait, print } = createTerminal()
  let answer: string | undefined
  // Not awaited, since the answer comes only when the clock is moved below.
  void wait({ until: 'quiet', timeoutMs: 60_000 }).then((given) => (answer = given))
  // Each print restarts the default span of 2000 ms, so ten seconds pass without an answer. The
  // limit of 60 seconds stays out of reach.
  for (let second = 0; second < 10; second++) {
    await vi.advanceTimersByTimeAsync(1000)
    print('.')
  }
  // The last print was at 10 s. After 1990 ms the span is 10 ms short, and 20 ms more take it past
  // the end.
  await vi.advanceTimersByTimeAsync(1990)
  expect(answer).toBeUndefined()
  await vi.advanceTimersByTimeAsync(20)
  expect(answer).toBe('quiet')
})

test('a wait that makes no sense or is not wanted any more fails', async () => {
  const { wait, isForgotten } = createTerminal()
  // This call and the next fail before anything is subscribed. Only the third one has listeners to
  // remove.
  await expect(wait({ match: '' })).rejects.toThrow('Waiting for a match needs text to match')
  await expect(wait({ signal: AbortSignal.abort() })).rejects.toMatchObject({ name: 'AbortError' })
  const controller = new AbortController()
  const waiting = wait({ signal: controller.signal })
  controller.abort()
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError' })
  expect(isForgotten()).toBe(true)
})

type Watched = ReturnType<typeof createTerminal>

// What the host says decides who searches: after `sent` it is the host alone, after `dropped` a
// fresh matcher here for the time being, and after `declined` a matcher here that first goes
// through the buffered output.
test.each<[string, (terminal: Watched) => unknown, string]>([
  ['finds it', ({ tellWatch }) => tellWatch({ kind: 'matched' }), 'matched'],
  ['has not begun, and it comes', ({ print }) => print('ready'), 'matched'],
  [
    'searches, and output alone decides nothing',
    ({ tellWatch, print }) => (tellWatch({ kind: 'sent' }), print('ready')),
    'timedOut',
  ],
  [
    'is out of reach for a moment',
    ({ tellWatch, print }) => (tellWatch({ kind: 'sent' }), tellWatch({ kind: 'dropped' }), print('ready')),
    'matched',
  ],
  [
    'refuses after half of it came',
    async ({ tellWatch, print }) => {
      tellWatch({ kind: 'sent' })
      // Not searched when it comes, as the host has the search now, but it is kept in the buffer.
      print('rea')
      // Without `from` or an earlier mark no lines are read. The search begins with the buffered
      // `rea`, whose end the matcher keeps until `dy` completes the text.
      tellWatch({ kind: 'declined', reason: 'busy' })
      await Promise.resolve()
      print('dy')
    },
    'matched',
  ],
  [
    'shows old output again',
    ({ tellWatch, print, reset }) => {
      tellWatch({ kind: 'declined' })
      // Output between `resync` and `resynced` is skipped, as it repeats what was shown before.
      // Otherwise `ready` would match here.
      reset('resync')
      print('ready')
      reset('resynced')
    },
    'timedOut',
  ],
  [
    'can be asked again after a reset',
    ({ tellWatch, reset }) => {
      tellWatch({ kind: 'declined' })
      queueMicrotask(() => {
        // Since the search had moved here, a reset asks the host again. The `matched` that follows
        // reaches the new subscription.
        reset('reset')
        tellWatch({ kind: 'matched' })
      })
    },
    'matched',
  ],
])('while the host %s', async (_, act, expected) => {
  const terminal = createTerminal()
  // Returns the function that unsubscribes, which also tells the wait that the host can search.
  // With undefined it would search through `readText` instead.
  const watchScreen: TerminalWaitSource['watchScreen'] = (_needle, _from, onEvent) =>
    terminal.on('watch')(onEvent as never)
  Object.assign(terminal.source, { watchScreen, onReset: terminal.on('reset') })
  // Short, because some rows end only by running out of time.
  const answer = terminal.wait({ timeoutMs: 50 })
  await act(terminal)
  expect(await answer).toBe(expected)
  expect(terminal.isForgotten()).toBe(true)
})

test('what the host has declined to watch is looked for from where it stopped', async () => {
  const terminal = createTerminal()
  const reads: unknown[] = []
  Object.assign(terminal.source, {
    watchScreen: (_needle: string, _from: unknown, onEvent: never) => terminal.on('watch')(onEvent),
    // Records the mark before it answers, so the test sees where the search was taken up.
    readLines: async (_rows: number, after: unknown) => (reads.push(after), linesOf('ready')),
  })
  const answer = terminal.wait()
  // The wait was given no mark, so the one that is read from can come only from this event.
  // Nothing is printed either, so the match comes from the lines read.
  terminal.tellWatch({ kind: 'declined', reason: 'renumbered', from: { epoch: 2, line: 5 } })
  expect([await answer, reads]).toEqual(['matched', [{ source: 'orbiter', epoch: 2, line: 5 }]])
})
