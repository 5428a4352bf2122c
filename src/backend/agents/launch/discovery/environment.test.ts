import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createCapturedEnvironment } from './captured-environment.ts'
import { parseEnvDump } from './environment-dump.ts'
import { createLoginShell, type LoginShellOptions } from './login-shell.ts'

test.each([
  { name: 'ended values', dump: 'A=1\0B=x=y\nz\0\0', expected: { env: { A: '1', B: 'x=y\nz' } } },
  { name: 'ended values with noise', dump: 'A=1\0=C:\0a b=2\0', expected: { env: { A: '1' }, noisy: true } },
  { name: 'lines', dump: 'A=1\nB=\n', expected: { env: { A: '1', B: '' } } },
  {
    name: 'a value of several lines',
    dump: 'A=1\nB=x\ny\nC=2',
    expected: { env: { A: '1', C: '2' }, unreadable: ['B'] },
  },
  {
    name: 'a function, whose lines belong to nothing',
    dump: 'A=1\nBASH_FUNC_f%%=() {  x\n}\nC=2',
    expected: { env: { A: '1', C: '2' } },
  },
])('an environment is read from $name', ({ dump, expected }) => {
  expect(parseEnvDump(dump)).toEqual({ unreadable: [], noisy: false, ...expected })
})

test('what the shell changes reaches the process, except where somebody else changed it', () => {
  const env: NodeJS.ProcessEnv = { HELD: 'process', PATH: '/bin' }
  const environment = createCapturedEnvironment(env)
  const first = environment.apply({
    HELD: 'shell',
    PATH: '/x',
    A: '1',
    B: '1',
    LINES_OF: '1',
    GONE: '1',
    DISPLAY: ':0',
  })
  expect(first).toEqual({ added: ['A', 'B', 'LINES_OF', 'GONE', 'DISPLAY'], changed: [], removed: [] })
  env.B = 'user'
  expect(
    environment.apply(
      { HELD: 'shell', A: '2', B: '2', DISPLAY: ':1', NEW: '1' },
      { unreadable: ['LINES_OF'], noisy: true },
    ),
  ).toEqual({
    added: ['NEW'],
    changed: ['A'],
    removed: [],
  })
  expect(environment.snapshot()).toMatchObject({ LINES_OF: '1', DISPLAY: ':1' })
  expect(environment.apply({ A: '2', NEW: '1', GONE: '1' })).toEqual({ added: [], changed: [], removed: ['LINES_OF'] })
  expect(env).toEqual({ HELD: 'process', PATH: '/bin', A: '2', B: 'user', GONE: '1', DISPLAY: ':0', NEW: '1' })
})

test('the SSH agent that a shell names takes the place of the one that macOS gives to every program', () => {
  const held = (own: string) => {
    const env: NodeJS.ProcessEnv = { SSH_AUTH_SOCK: own }
    createCapturedEnvironment(env).apply({ SSH_AUTH_SOCK: '/of-shell' })
    return env.SSH_AUTH_SOCK
  }
  expect(held('/private/tmp/com.apple.launchd.aB1/Listeners')).toBe('/of-shell')
  expect(held('/of-login')).toBe('/of-login')
})

function openShell(
  script: string,
  env: NodeJS.ProcessEnv = { PATH: '/usr/bin:/bin' },
  own: Partial<LoginShellOptions> = {},
) {
  const folder = temporaryFolder({ shell: `#!/bin/sh\n${script}\n` })
  const shell = join(folder.path, 'shell')
  chmodSync(shell, 0o755)
  const onPath = vi.fn<(entries: readonly string[]) => void>()
  const { logger } = createRecordingLogger()
  const environment = createCapturedEnvironment(env)
  return {
    folder,
    env,
    onPath,
    login: createLoginShell({ logger, environment, env, shell, skip: false, onPath, ...own }),
  }
}
/** The end of a stand-in shell: runs the command as a shell does that was started with `-i -l -c COMMAND`. */
const runCommand = 'shift 3; eval "$1"'

test('the search path and the variables of the login shell are taken over, whatever its start-up files print', async () => {
  const { login, env, onPath } = openShell(
    `echo "Welcome! PATH=/fake"; export PATH="/opt/tools:$PATH" OF_SHELL="two\nlines"; ${runCommand}`,
  )
  expect(await login.captureLoginShellPath()).toEqual(['/opt/tools', '/usr/bin', '/bin'])
  await login.captureLoginShellPath()
  expect(onPath).toHaveBeenCalledOnce()
  expect(env).toEqual({ PATH: '/usr/bin:/bin', OF_SHELL: 'two\nlines' })
  expect(login.diagnostics().shell).toMatchObject({ exitStatus: 0, error: null, stderr: '' })
})

test.each([
  { name: 'open a multiplexer in each terminal', script: '[ -n "$TMUX" ] || exec false; export PATH="/late:$PATH"' },
  { name: 'leave out what a multiplexer has inherited', script: '[ -n "$TMUX" ] || export PATH="/late:$PATH"' },
])('start-up files that $name tell their variables, too', async ({ script }) => {
  const { login, env } = openShell(`${script}; export OF_SHELL=1; ${runCommand}`)
  expect(await login.captureLoginShellPath()).toContain('/late')
  expect([env.OF_SHELL, env.TMUX]).toEqual(['1', undefined])
})

test.each([
  { name: 'fails', script: 'echo "broken rc" >&2; exit 3', expected: { exitStatus: 3, stderr: 'broken rc\n' } },
  {
    name: 'hangs',
    script: 'exec sleep 30',
    expected: { exitStatus: null, error: expect.stringContaining('timed out') },
  },
])('a login shell that $name leaves the path as it is, and says so until its person does without', async (one) => {
  const { login, onPath } = openShell(one.script, { PATH: '/usr/bin:/bin' }, { timeoutMs: 500 })
  expect(await login.captureLoginShellPath()).toEqual(['/usr/bin', '/bin'])
  expect(onPath).not.toHaveBeenCalled()
  expect(login.diagnostics().shell).toMatchObject(one.expected)
  expect(login.environment()).toEqual({ is: 'failed', reason: expect.stringContaining('/shell ') })
  await login.settled()
  login.goOnWithout()
  expect(login.environment()).toEqual({ is: 'waived' })
})

test('a slow shell is waited for, but by those who must not wait, and its person may do without for good', async () => {
  const onSettled = vi.fn<() => void>()
  const slow = `sleep 1; export PATH="/late:$PATH" OF_SHELL=1; ${runCommand}`
  const { login, env } = openShell(slow, undefined, { patienceMs: 100, onSettled })
  const onTold = vi.fn<() => void>()
  void login.told.then(onTold)
  expect(await login.captureLoginShellPath()).toEqual(['/usr/bin', '/bin'])
  expect([login.environment(), onTold.mock.calls]).toEqual([{ is: 'pending' }, []])
  await login.settled()
  expect(onSettled).toHaveBeenCalledOnce()
  expect(login.environment()).toEqual({ is: 'told' })
  expect([login.searchPath(), env.OF_SHELL]).toEqual([['/late', '/usr/bin', '/bin'], '1'])
  expect(onTold).toHaveBeenCalled()

  let isGiven = true
  const waiver = { isGiven: () => isGiven, store: (given: boolean) => void (isGiven = given) }
  const later = openShell(slow, undefined, { patienceMs: 100, waiver }).login
  await later.captureLoginShellPath()
  await later.settled()
  expect(later.environment()).toEqual({ is: 'waived' })
  await later.told
  expect([later.environment(), isGiven]).toEqual([{ is: 'told' }, true])
  const quick = openShell(runCommand, undefined, { waiver }).login
  await quick.captureLoginShellPath()
  expect(isGiven).toBe(false)
})

test('a shell that answers no more keeps its earlier answer', async () => {
  const { login, folder } = openShell(
    `[ -e "$0.off" ] && exit 1; touch "$0.off"; export PATH="/first:$PATH"; ${runCommand}`,
  )
  const first = await login.captureLoginShellPath()
  const { shell } = login.diagnostics()
  expect(await login.captureLoginShellPath({ again: true })).toEqual(first)
  expect(login.diagnostics().shell).toBe(shell)
  expect(first[0]).toBe('/first')
  folder.remove()
})

test('the host of a sandbox is asked once for each shell', async () => {
  // `flatpak-spawn --host SHELL FLAG COMMAND` runs the rest of its arguments.
  const folder = temporaryFolder({
    'flatpak-spawn': '#!/bin/sh\nshift; echo run >>"$0.log"; PATH="/host:$PATH" exec "$@"\n',
  })
  chmodSync(join(folder.path, 'flatpak-spawn'), 0o755)
  const { login } = openShell('exit 1', { PATH: `${folder.path}:/usr/bin:/bin`, A: '1' })
  const captures = await Promise.all([login.captureHostShell('/bin/sh', '-c'), login.captureHostShell('/bin/sh', '-c')])
  expect(captures[0]).toBe(captures[1])
  expect(captures[0]).toMatchObject({ env: { A: '1' }, path: expect.arrayContaining(['/host']) })
  expect(await login.captureHostShell('/no/shell', '-c')).toEqual({ path: [], env: {} })
})
