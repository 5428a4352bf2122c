/*
 * Runs real bash scripts in a `PtySession` and judges the session by what the scripts print and
 * how they end. `openSession` collects the output, and a test waits through `shows` for a text
 * that proves the script has reached a certain point before it types, stops the shell or compares
 * results. The two Windows tests start no process: they pass an environment and a platform to the
 * launch functions, so they run on other systems too.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { isProcessAlive } from '#test/kit/processes.ts'
import { PtySession } from './pty-session.ts'
import type { PtySessionContext, PtySessionOptions } from './pty-session.ts'
import { buildTerminalLaunch, defaultShellPath } from './terminal-launch.ts'

function openSession(options: Partial<PtySessionOptions> & { command: string }, timing?: PtySessionContext['timing']) {
  let output = ''
  const onExit = vi.fn<(id: string, code: number | null, signal: string | null) => void>()
  const session = new PtySession(
    { worktreePath: process.cwd(), worktreeId: 'w', repoId: 'r', taskId: null, ...options },
    {
      callbacks: {
        onProcessSpawned() {},
        onProcessTerminated() {},
        onKillStalled() {},
        onData: (_id, data) => void (output += data),
        onExit,
      },
      logger: createRecordingLogger().logger,
      timing,
    },
  )
  // A failed test may leave its shell running. The immediate form looks up and signals the
  // processes before it returns, and does nothing once the session has exited.
  onTestFinished(() => session.kill('SIGKILL', true))
  return {
    session,
    onExit,
    /** Resolves with all output once it contains the text. */
    shows: (text: string) =>
      vi.waitFor(() => {
        expect(output).toContain(text)
        return output
      }, 8000),
    hasExited: () => vi.waitFor(() => expect(session.exited).toBe(true), 5000),
  }
}

const bash = (script: string) => ({ command: 'bash', args: ['--norc', '-c', script] })

test('a shell is told its terminal, takes input in order, and leaves its last output and exit code', async () => {
  // `read` holds the script back until input comes, so `stty size` runs after all the resizes. It
  // prints rows before columns.
  const script = 'read line; echo "got $line in $TERM at $(stty size), $KITTY_WINDOW_ID"; exit 3'
  const { session, shows, hasExited, onExit } = openSession({
    ...bash(script),
    extraEnv: { KITTY_WINDOW_ID: '9', HOME: undefined },
  })
  await session.start()
  const request = { terminalId: session.id, producerId: 'p', digest: '', lease: '', incarnation: session.incarnation }
  const resize = (cols: number, rows: number) =>
    session.applyOrderedAction({ ...request, seq: 1, action: { kind: 'resize', cols, rows } })

  // Each pair breaks one rule: columns run from 20 to 2000, rows from 4 to 1000, and both must be
  // whole.
  for (const [cols, rows] of [
    [19, 24],
    [80, 3],
    [2001, 24],
    [80, 1001],
    [80.5, 24],
  ] as const) {
    expect(resize(cols, rows)).toEqual({ status: 'rejected', seq: 1, code: 'invalid-bounds' })
  }
  expect([resize(2000, 1000), resize(20, 4)].map(({ status }) => status)).toEqual(['applied', 'applied'])
  // This path rounds down to 100 by 30 where an ordered action would refuse. The next call has too
  // few columns and is ignored, so 100 by 30 is what the script sees.
  session.resize(100.7, 30.2)
  session.resize(10, 24)
  expect(session.applyOrderedAction({ ...request, seq: 2, action: { kind: 'input', data: 'héllo\r' } })).toEqual({
    status: 'applied',
    seq: 2,
  })
  // The final 1 shows that the launch sets `KITTY_WINDOW_ID` itself, over the 9 from `extraEnv`.
  await shows('got héllo in xterm-256color at 30 100, 1')
  await hasExited()
  expect(onExit).toHaveBeenCalledExactlyOnceWith(session.id, 3, null)
  expect(session.toRecord()).toMatchObject({ cols: 100, rows: 30, exited: true, exitCode: 3, exitSignal: null })

  const late = { ...request, seq: 3, action: { kind: 'input', data: 'x' } } as const
  expect(session.applyOrderedAction(late).code).toBe('terminal-unavailable')
  // The incarnation is compared first, so a request for another run gets this code even though the
  // terminal is gone as well.
  expect(session.applyOrderedAction({ ...late, incarnation: 'other' }).code).toBe('session-mismatch')
  expect(() => session.start()).toThrow('Terminal is already closing or exited')
})

test('a shell knows letters beyond ASCII, also where Orvane was started without a locale', async () => {
  const extraEnv = { LANG: undefined, LC_ALL: undefined, LC_CTYPE: undefined }
  // `${#line}` counts characters only under a UTF-8 locale. In the plain C locale the two letters
  // would count as their 4 bytes.
  const { session, shows } = openSession({ ...bash('read line; echo "${#line} letters"'), extraEnv })
  await session.start()
  session.write('äé\r')
  expect(await shows('letters')).toContain('2 letters')
})

test('on Windows a program gets one search path, however its name is written', () => {
  const environment = { Path: 'C:\\Windows', Temp: 'C:\\t', HOME: 'C:\\h' }
  // `PATH` replaces `Path` despite the different case, and the undefined `TEMP` removes `Temp`.
  const extraEnv = { PATH: 'C:\\agent;C:\\Windows', TEMP: undefined }
  const { env } = buildTerminalLaunch('agent.exe', [], extraEnv, { environment, flatpak: false, platform: 'win32' })
  expect(Object.entries(env).filter(([name]) => /^(path|temp|home)$/i.test(name))).toEqual([
    ['PATH', 'C:\\agent;C:\\Windows'],
    ['HOME', 'C:\\h'],
  ])
})

test.each(['ComSpec', 'COMSPEC'])('on Windows, commands run in the interpreter that %s names', (name) => {
  expect(defaultShellPath({ [name]: 'C:\\cmd.exe' }, 'win32')).toBe('C:\\cmd.exe')
})

test('a stop reaches what left the process group, and kills what ignores it', async () => {
  // `setsid` puts the child in a session of its own, out of reach of a signal to the shell's
  // group. Both loops ignore SIGTERM, and both print only after their trap is set.
  const script = `trap '' TERM; setsid sh -c 'trap "" TERM; echo "child $$"; while :; do sleep 0.1; done' & echo shell $$; while :; do sleep 0.1; done`
  const { session, shows, hasExited } = openSession(bash(script), { escalationMs: 300 })
  await session.start()
  await shows('shell')
  const child = Number(/child (\d+)/.exec(await shows('child'))![1])
  session.kill()
  expect(session.toRecord()).toMatchObject({ closing: true, exited: false })
  await hasExited()
  expect(session.toRecord()).toMatchObject({ exitCode: null, exitSignal: 'SIGKILL' })
  // The session reports only the shell's exit, so the child's end has to be polled for.
  await vi.waitFor(async () => expect(await isProcessAlive(child)).toBe(false))
})

test.each([
  {
    name: 'a shell ends like one whose window was closed',
    stop: (session: PtySession) => session.closeGracefully(),
    signal: 'SIGHUP',
  },
  {
    name: 'at the end of the back end, a kill waits for nothing',
    stop: (session: PtySession) => session.kill('SIGKILL', true),
    signal: 'SIGKILL',
  },
])('$name', async ({ stop, signal }) => {
  const { session, shows, hasExited } = openSession(bash('echo ready; sleep 60'))
  await session.start()
  await shows('ready')
  stop(session)
  await hasExited()
  expect(session.exitSignal).toBe(signal)
})

test('programs that ask their terminal are answered, by the back end alone while no view is attached', async () => {
  // `read` stops at the last character of the expected answer and drops it, so `ESC [2;3R` is
  // printed as `\E[2;3`. A timeout leaves the answer empty, which `%q` prints as `''`.
  const ask = (query: string, end: string, seconds = 30) =>
    `printf '${query}'; IFS= read -rs -d '${end}' -t ${seconds} answer; printf '%q;' "$answer"; `
  // Where a view is attached, nobody answers the first question.
  const script = (viewAttached: boolean) =>
    `stty raw -echo; printf 'ab\\r\\ncd'; ${ask('\\e[6n', 'R', viewAttached ? 1 : 30)}${ask('\\e[c', 'c')}${ask('\\e]7501;?\\a', '\\')}echo end`
  const open = async (viewAttached: boolean) => {
    const { session, shows } = openSession(bash(script(viewAttached)))
    session.viewAttached = viewAttached
    await session.start()
    return shows('end')
  }
  const [alone, attached] = await Promise.all([open(false), open(true)])
  expect(alone).toContain(String.raw`$'\E[2;3'`)
  expect(attached).toContain("'';")
  for (const output of [alone, attached]) {
    expect(output).toContain(String.raw`$'\E[?1;2'`)
    expect(output).toContain(String.raw`$'\E]7501;?\E'`)
  }
})
