/*
 * Checks what surrounds the launch of an agent in a terminal: the state of its input line after
 * raw key data, the route its first prompt takes, the life of the hook run that belongs to the
 * launch, the reading of a stored run, and the sorting of folders by trust. The input line and
 * route cases are tables with one test per row. The run tests go through `launch`, which builds a
 * new tracker and call log each time, so no test depends on another.
 */
import { expect, test } from 'vitest'
import { classifyFoldersForPreTrust } from './folder-trust.ts'
import { terminalInitialPromptRoute, type TerminalInitialPrompt } from './initial-prompt-route.ts'
import {
  readNativeHookRun,
  trackNativeHookLaunch,
  type NativeHookLaunchStatus,
} from '#backend/terminals/orbiter-host/native-hook-launch.ts'
import { emptyInputLine, trackTerminalInputLine } from './terminal-input-line.ts'

const esc = '\u001b'

// The third column is the whole state in words: `dirty` or `clean`, then `lineStart`, then
// `pasting` while a paste is open. A return frees the line only after plain text. After "/model"
// or an arrow it stays dirty, because a dialog may be waiting. A lone blank stays dirty too, as it
// never moves `lineStart` away from `empty`.
test.each<[string, string, string]>([
  ['a slash', '/', 'dirty command'],
  ['a blank first', ' ', 'dirty empty'],
  ['a blank, then a command', ' !', 'dirty command'],
  ['text that is sent', 'hi\r', 'clean empty'],
  ['a command that is sent', '/model\r', 'dirty empty'],
  ['text that is cleared', 'hi\u0015', 'clean empty'],
  ['a blank that is sent', ' \r', 'dirty empty'],
  ['a paste with a line break', `${esc}[200~a\rb${esc}[201~`, 'dirty text'],
  ['an open paste', `${esc}[200~\u0003`, 'dirty text pasting'],
  ['F1, then text', `${esc}OPx`, 'dirty unknown'],
  ['the escape key', esc, 'dirty unknown'],
  ['an arrow', `${esc}[A`, 'dirty unknown'],
  ['an arrow, then a return', `${esc}[A\r`, 'dirty empty'],
  ['a backspace', '\u007f', 'dirty unknown'],
  ['the mouse', `${esc}[M !!${esc}[<0;3;4M`, 'untouched'],
  ['the focus', `${esc}[I${esc}[O`, 'untouched'],
  ['answers to a program', `${esc}[?1;2c${esc}[3;4R${esc}]11;rgb:0/0/0\u0007${esc}P>|x${esc}\\${esc}[0n`, 'untouched'],
  ['a command key by its code', `x${esc}[99;5u`, 'clean empty'],
  ['the key that changes the mode', `${esc}[Z${esc}[9;2u`, 'clean empty'],
  ['the same within a text that is sent', `h${esc}[Zi\r`, 'clean empty'],
  ['the release of a key', `${esc}[97;1:3u`, 'untouched'],
])('%s', (_name, data, expected) => {
  const { state, touched } = trackTerminalInputLine(emptyInputLine, data)
  const line = [state.dirty ? 'dirty' : 'clean', state.lineStart, ...(state.inPaste ? ['pasting'] : [])].join(' ')
  // An untouched line would otherwise read "clean empty", the same as one that was cleared. The
  // separate word keeps reports from the terminal apart from keys that leave the line free.
  expect(touched ? line : 'untouched').toBe(expected)
})

const declared = { route: 'arguments', qualification: 'verified' }
const fallback = { route: 'typed', qualification: 'verified' }

// The columns after the name are the prompt's declaration, the routes that are open, the version
// of the CLI and the expected answer. Versions are compared as strings here: '1' > '2' is false,
// so that row falls back to `typed`. In the last row the fallback is verified and open, yet an
// `assumed` declaration still yields no route.
test.each<[string, TerminalInitialPrompt<string>, string[], string | null, object]>([
  [
    'both roads open',
    { ...declared, fallback },
    ['arguments', 'typed'],
    null,
    { route: 'arguments', declaredRoute: 'arguments', fallback: 'typed' },
  ],
  ['a closed road', { ...declared, fallback }, ['typed'], null, { route: 'typed', declaredRoute: 'arguments' }],
  [
    'a version that cannot',
    { ...declared, fallback, cliVersions: (version) => version > '2' },
    ['arguments', 'typed'],
    '1',
    { route: 'typed', declaredRoute: 'arguments' },
  ],
  [
    'no version',
    { ...declared, cliVersions: () => true },
    ['arguments'],
    null,
    { declaredRoute: 'arguments', unqualifiedReason: 'version_unreadable' },
  ],
  [
    'no road',
    { ...declared, fallback: { ...fallback, qualification: 'assumed' } },
    ['typed'],
    '1',
    { declaredRoute: 'arguments', unqualifiedReason: 'readiness_unverified' },
  ],
  [
    'a road that nobody tried',
    { ...declared, qualification: 'assumed', fallback },
    ['typed'],
    '1',
    { declaredRoute: 'arguments', unqualifiedReason: 'readiness_unverified' },
  ],
])('the first prompt with %s', (_name, terminalInitialPrompt, open, version, expected) => {
  // `toEqual` ignores keys whose value is undefined, so a row that names no `route` or `fallback`
  // also passes if the key is there without a value.
  expect(terminalInitialPromptRoute({ terminalInitialPrompt }, (route) => open.includes(route), version)).toEqual(
    expected,
  )
})

/**
 * The port only writes down its calls, in order and with their ids, so a test can compare the full
 * sequence and notice an extra call as well as a lacking one.
 */
function launch(options?: { restoring?: boolean; isCurrent?: () => boolean }) {
  const calls: string[] = []
  const port = {
    seal: (id: string) => void calls.push(`seal ${id}`),
    handoff: (id: string, incarnationId: string) => void calls.push(`handoff ${id} ${incarnationId}`),
    suspend: (id: string) => void calls.push(`suspend ${id}`),
  }
  return { tracked: trackNativeHookLaunch('r', port, options), calls }
}
const submitted: NativeHookLaunchStatus = { status: 'submitted', incarnationId: 'i' }
const refusal = 'Native hook launch was closed before submission'

test('a run goes to the process that was launched for it', () => {
  const { tracked, calls } = launch()
  expect(tracked.mayBeRunning()).toBe(false)
  tracked.starting()
  expect(tracked.mayBeRunning()).toBe(true)
  tracked.observe(submitted)
  tracked.observe({ status: 'attached' })
  tracked.close()
  tracked.observe({ status: 'spawned' })
  // Compared once at the end, the log fixes the order of the calls: one handoff with incarnation
  // `i`, then two suspends. The run was handed over, so it is never sealed.
  expect([calls, tracked.closed]).toEqual([['handoff r i', 'suspend r', 'suspend r'], true])
})

test('a run whose launch came to nothing is sealed once', () => {
  // A restored run may be running from the outset, without a call of `starting`.
  const restored = launch({ restoring: true })
  expect(restored.tracked.mayBeRunning()).toBe(true)
  restored.tracked.observe({ status: 'stopped' })
  restored.tracked.observe({ status: 'attached' })
  restored.tracked.retire()
  // The refusal comes after `stopped` has sealed the run. Neither the later events nor this throw
  // may add a second seal.
  expect(() => restored.tracked.observe(submitted)).toThrow(refusal)
  expect([restored.calls, restored.tracked.mayBeRunning()]).toEqual([['seal r'], false])

  const closed = launch()
  closed.tracked.close()
  expect(() => closed.tracked.starting()).toThrow(refusal)
  expect(closed.calls).toEqual(['seal r'])
  // A launch that is no longer current refuses a submission even though nobody closed it.
  expect(() => launch({ isCurrent: () => false }).tracked.observe(submitted)).toThrow(refusal)
})

test('a stored run is read whole or not at all', () => {
  const run = {
    runId: 'r',
    epoch: 'e',
    mode: 'suppress',
    adapterId: 'codex',
    accountId: null,
    originalLaunchProof: 'p',
  }
  // The unknown key has to be dropped: `toEqual` would fail on `more: 1`.
  expect(readNativeHookRun({ ...run, more: 1 })).toEqual(run)
  expect(readNativeHookRun({ ...run, accountId: 'a', conversationScope: '' })).toEqual({
    ...run,
    accountId: 'a',
    conversationScope: '',
  })
  // Each change is laid over a valid run, so a single bad field is enough to reject the whole. An
  // account may be null, but neither undefined nor empty.
  for (const change of [
    { runId: '' },
    { mode: 'follow' },
    { accountId: undefined },
    { accountId: '' },
    { conversationScope: 1 },
  ]) {
    expect(readNativeHookRun({ ...run, ...change })).toBeUndefined()
  }
})

test('an agent is told to trust what the user trusts, and asks about the rest', () => {
  const dirs = ['/data/x/../attachments', '/repo/', '/trusted', '/parent/child', '/new']
  const classes = classifyFoldersForPreTrust({
    attachmentsDir: '/data/attachments',
    dirs,
    orvaneMarked: ['/repo'],
    isTrusted: (dir) => dir === '/trusted',
    isCovered: (dir) => dir.startsWith('/parent/'),
  })
  // Folders are compared in normalized form but answered as they were given: '/repo/' matches the
  // marked '/repo' and keeps its slash. '/data/x/../attachments' is the attachments folder itself
  // and appears in no list.
  expect(classes).toEqual({ preTrust: ['/repo/', '/trusted'], covered: ['/parent/child'], asked: ['/new'] })
})
