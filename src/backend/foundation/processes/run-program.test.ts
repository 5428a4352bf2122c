/*
 * Runs real shell scripts and system programs through the three runners, so the expectations rest
 * on actual exit codes, signals and pipes. `runExecFile` reports an abnormal end through
 * `timedOut` and `noExitStatus`, while `spawnCapture` and `spawnWithInput` put it in the error
 * text and can therefore share a table. Two tests also probe a child's process id, since a settled
 * promise alone does not show that the child is gone.
 */
import { expect, test, vi } from 'vitest'
import { runExecFile, spawnCapture, spawnWithInput } from './run-program.ts'

const shell = (script: string) => ['-c', script]
/** Long enough for a program to start on a busy machine. */
const shortMs = 2000
/**
 * The empty trap makes the shell ignore SIGTERM, and its `sleep` children inherit that. `started`
 * is printed after the trap is set, so output containing it proves that the trap was in place.
 */
const ignoresRequests = `trap '' TERM; echo started; while :; do sleep 0.05; done`

test.each([
  {
    name: 'a program that answers no keeps its code',
    script: 'echo out; echo err >&2; exit 3',
    expected: { stdout: 'out\n', stderr: 'err\n', exitCode: 3 },
  },
  {
    name: 'a program ended by a signal has no exit status',
    script: 'kill -9 $$',
    expected: { stdout: '', stderr: '', exitCode: 1, noExitStatus: true },
  },
  {
    name: 'a program that overruns its limit timed out',
    script: 'echo begun; exec sleep 20',
    expected: { stdout: 'begun\n', stderr: '', exitCode: 1, timedOut: true, noExitStatus: true },
  },
  {
    name: 'a program that ends with success when asked to end has timed out all the same',
    script: `trap 'exit 0' TERM; while :; do sleep 0.02; done`,
    expected: { stdout: '', stderr: '', exitCode: 1, timedOut: true, noExitStatus: true },
  },
  {
    name: 'a finished program whose background child holds its output open keeps its answer',
    script: 'echo done; sleep 3 & exit 0',
    expected: { stdout: 'done\n', stderr: '', exitCode: 0 },
  },
])('runExecFile: $name', async ({ script, expected }) => {
  // `toEqual` rejects extra defined keys, so the row with exit code 3 also proves that neither
  // flag is set. The script that traps TERM exits with 0 but is expected to give 1, because a code
  // is discarded once `endedBy` is set.
  expect(await runExecFile('/bin/sh', shell(script), shortMs)).toEqual(expected)
})

test('runExecFile: a missing program and one that cannot be tried have no exit status', async () => {
  expect(await runExecFile('/no/such/program', [])).toEqual({
    stdout: '',
    stderr: '',
    exitCode: 1,
    noExitStatus: true,
  })
  // Node refuses an argument with a NUL byte before any process exists, and the message of that
  // error becomes `stderr`. The missing program above leaves `stderr` empty.
  const refused = await runExecFile('/bin/echo', ['a\0b'])
  expect(refused).toMatchObject({ stdout: '', exitCode: 1, noExitStatus: true })
  expect(refused.stderr).toContain('null bytes')
})

test.each([
  { name: 'that comes without end', script: 'exec yes' },
  // The last piece that fits fills the cap exactly, and the program goes on after it.
  { name: 'in pieces that fill the cap', script: 'head -c 16777216 /dev/zero; sleep 0.5; echo more; exec sleep 20' },
])('runExecFile: too much output $name ends the program without calling it a time-out', async ({ script }) => {
  const result = await runExecFile('/bin/sh', shell(script))
  expect(result).toMatchObject({ exitCode: 1, noExitStatus: true })
  expect(result.timedOut).toBeUndefined()
  // Both scripts write one-byte characters, so the decoded length equals the cap in bytes: 16 *
  // 1024 * 1024 = 16777216, the number that `head` is given.
  expect(result.stdout.length).toBe(16 * 1024 * 1024)
})

test('runExecFile: a program that ignores the request to end is forced two seconds later', async () => {
  const started = performance.now()
  const result = await runExecFile('/bin/sh', shell(ignoresRequests), shortMs)
  expect(result).toMatchObject({ stdout: 'started\n', exitCode: 1, timedOut: true, noExitStatus: true })
  // The 2000 ms limit plus almost the whole two-second grace makes 3900 ms, which leaves 100 ms of
  // slack for timers.
  expect(performance.now() - started).toBeGreaterThan(shortMs + 1900)
})

test('runExecFile: the limit stands still while its hold is open', async () => {
  let open = true
  const listeners = new Set<() => void>()
  const timeoutHold = {
    isOpen: () => open,
    watch: (listener: () => void) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  const run = (script: string) => runExecFile('/bin/sh', shell(script), 250, { timeoutHold })
  expect(await run('sleep 0.5; echo answered')).toMatchObject({ stdout: 'answered\n', exitCode: 0 })

  const overrunning = run('exec sleep 20')
  // Closing the hold before the run has subscribed would leave the loop below with no listener to
  // tell.
  await expect.poll(() => listeners.size).toBe(1)
  open = false
  for (const listener of listeners) listener()
  expect(await overrunning).toMatchObject({ timedOut: true })
  expect(listeners.size).toBe(0)
})

test('an abort ends the child and fails with its reason', async () => {
  const reason = new Error('closed by the user')
  const running = async (run: (signal: AbortSignal) => Promise<unknown>) => {
    const controller = new AbortController()
    setTimeout(() => controller.abort(reason), 100)
    return await run(controller.signal)
  }
  let pid = 0
  const onSpawn = (child: { pid?: number | undefined }) => void (pid = child.pid ?? 0)
  await expect(running((signal) => runExecFile('sleep', ['20'], 0, { signal, onSpawn }))).rejects.toBe(reason)
  await expect(running((signal) => spawnWithInput('sleep', ['20'], '', 0, signal))).rejects.toBe(reason)
  await expect(runExecFile('sleep', ['20'], 0, { signal: AbortSignal.abort(reason) })).rejects.toBe(reason)
  expect(await running((signal) => spawnCapture('sleep', ['20'], 0, { signal }))).toMatchObject({
    kind: 'result',
    result: { exitCode: 1 },
  })
  // Signal 0 only asks whether the process exists. Had `onSpawn` never run, `pid` would still be
  // 0, which addresses the test's own process group, so nothing would be thrown and the test would
  // fail.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH')
})

test.each([
  { name: 'a code is answered as it is', script: 'echo é; exit 4', expected: ['é\n', '', 4] },
  { name: 'a signal is named', script: 'kill -9 $$', expected: ['', 'terminated by SIGKILL', 1] },
  {
    name: "a signal leaves the program's own error text",
    script: 'echo why >&2; kill -9 $$',
    expected: ['', 'why\n', 1],
  },
  {
    name: 'a time-out is added to the error text',
    script: 'echo slow >&2; exec sleep 20',
    timeoutMs: shortMs,
    expected: ['', 'slow\n\n/bin/sh timed out after 2000ms', 1],
  },
])('captured output: $name', async ({ script, timeoutMs = 60_000, expected: [stdout, stderr, exitCode] }) => {
  const result = { stdout, stderr, exitCode }
  // In the time-out row, `describeRun` joins the script's own `slow` line, a newline and the
  // message, hence the blank line in the expected text.
  expect(await spawnCapture('/bin/sh', shell(script), timeoutMs)).toEqual({ kind: 'result', result })
  expect(await spawnWithInput('/bin/sh', shell(script), 'ignored', timeoutMs)).toEqual(result)
})

test('spawnCapture answers a time-out at once and still forces the program to end', async () => {
  const outcome = await spawnCapture('/bin/sh', shell(`echo $$; ${ignoresRequests}`), shortMs)
  if (outcome.kind !== 'result') throw outcome.spawnError
  const pid = parseInt(outcome.result.stdout)
  expect(process.kill(pid, 0)).toBe(true)
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'))
})

test('spawnCapture tells a missing program and one that may not be executed', async () => {
  expect(await spawnCapture('/no/such/program', [])).toMatchObject({ kind: 'enoent', spawnError: { code: 'ENOENT' } })
  // This file exists but has no execute permission. EACCES shares the kind `enoent`, so only
  // `spawnError.code` tells the two cases apart.
  expect(await spawnCapture('/etc/passwd', [])).toMatchObject({ kind: 'enoent', spawnError: { code: 'EACCES' } })
})

test('spawnWithInput hands over its input whole, and survives a program that does not read it', async () => {
  // Each `ü` takes two bytes in UTF-8, which makes 6,000,000 bytes, more than a pipe holds at
  // once, so writing must go on while `cat` already answers. `true` exits without reading any of
  // it.
  const input = 'ü'.repeat(3_000_000)
  expect((await spawnWithInput('cat', [], input)).stdout).toBe(input)
  expect(await spawnWithInput('true', [], input)).toEqual({ stdout: '', stderr: '', exitCode: 0 })
  const decode = (bytes: Buffer) => bytes.toString('utf16le')
  expect((await spawnWithInput('cat', [], Buffer.from('wide', 'utf16le'), 0, undefined, decode)).stdout).toBe('wide')
})
