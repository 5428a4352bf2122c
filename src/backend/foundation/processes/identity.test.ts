/*
 * Checks how a recorded process is told apart from a later one with the same pid, and how a whole
 * process tree is ended. One group of tests starts real `sh` and `sleep` programs and waits for
 * output, a polled table row or an exit event before relying on their state. The table-driven
 * tests replace file reads, commands and pauses through the probe options, so answers of several
 * platforms are covered without running on them. The module under test remembers our own identity,
 * and that state is shared between the tests here.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test, vi } from 'vitest'
import { checkProcessLiveness, probeProcessIdentity, readOwnIdentity } from './identity.ts'
import type { ProbeOptions, ProcessIdentity } from './identity.ts'
import { killProcessTree, killProcessTreeByPid } from './kill.ts'
import { listDescendants, listDescendantsSync, ownPidNamespace, readProcessTable } from './process-table.ts'
import type { ExecResult } from './run-program.ts'

/**
 * Throws on "dead" and "unknown" alike, so a test can't go on with an identity that was never
 * read.
 */
async function identify(pid: number): Promise<ProcessIdentity> {
  const answer = await probeProcessIdentity(pid)
  if (answer.status !== 'found') throw new Error(`process ${pid} is ${answer.status}`)
  return answer.identity
}

test('a recorded process is alive while it runs, and dead once its pid is free, a zombie, or another process', async () => {
  const child = spawn('sleep', ['30'])
  const recorded = await identify(child.pid!)
  expect(recorded).toEqual(await identify(child.pid!))
  expect(await checkProcessLiveness(recorded)).toEqual({ liveness: 'alive' })
  // An empty start identity counts as dead before any probe, even though this pid is running.
  expect(await checkProcessLiveness({ ...recorded, startIdentity: '' })).toEqual({ liveness: 'dead' })

  // The pid was given to a later process.
  const earlier = { ...recorded, startIdentity: recorded.startIdentity.replace(/\d+$/, '1') }
  // Only the last digits differ, as in `linux:<boot id>:5321` becoming `linux:<boot id>:1`, so the
  // pid matches but the start does not.
  expect(await checkProcessLiveness(earlier)).toEqual({ liveness: 'dead' })
  expect(await checkProcessLiveness({ ...recorded, pidNamespace: ownPidNamespace() })).toEqual({ liveness: 'alive' })
  // A foreign namespace is answered without probing, because the same number may belong to an
  // unrelated process here.
  expect(await checkProcessLiveness({ ...recorded, pidNamespace: '1' })).toEqual({
    liveness: 'unknown',
    reason: 'recorded in another PID namespace',
  })

  child.kill()
  await once(child, 'close')
  expect(await checkProcessLiveness(recorded)).toEqual({ liveness: 'dead' })
})

test.runIf(process.platform === 'linux')('a zombie is dead although it still has a pid', async () => {
  // The shell becomes a program that never takes note of its child's end.
  const parent = spawn('sh', ['-c', 'sleep 600 & echo $!; exec sleep 600'])
  try {
    const pid = parseInt(String((await once(parent.stdout, 'data'))[0]))
    // The identity has to be read before the kill: a zombie probes as dead, and `identify` would
    // throw.
    const recorded = await identify(pid)
    const rowOf = async (wanted?: number) => (await readProcessTable()).find((row) => row.pid === wanted)
    // The shell would collect its child; the program that replaces it doesn't.
    await expect.poll(() => rowOf(parent.pid)).toMatchObject({ args: 'sleep 600' })
    process.kill(pid, 'SIGKILL')
    await expect.poll(() => rowOf(pid)).toMatchObject({ stat: 'Z', ppid: parent.pid })
    expect(await checkProcessLiveness(recorded)).toEqual({ liveness: 'dead' })
  } finally {
    parent.kill()
  }
})

test('our own identity needs no second probe', async () => {
  const own = await readOwnIdentity()
  expect(own).toEqual(await identify(process.pid))
  // On Linux this reader would turn any probe into "unknown", so "alive" shows that the identity
  // remembered by `readOwnIdentity` was used. That call must come first.
  const unreadable = { readTextFile: () => Promise.reject(new Error('no')), sleep: async () => {} }
  expect(await checkProcessLiveness(own!, unreadable)).toEqual({ liveness: 'alive' })
})

test('a process tree ends as a whole, by child or by pid; no tree of ours, of everyone or of a stranger does', async () => {
  // `detached` makes the shell lead its own group, which a signal to the negative pid reaches as a
  // whole. The `echo` tells that both children were started, and `wait` keeps the shell running as
  // their parent.
  const tree = () => spawn('sh', ['-c', 'sleep 30 & sleep 30 & echo; wait'], { detached: true })
  for (const kill of [
    killProcessTree,
    ({ pid }: { pid?: number | undefined }) => killProcessTreeByPid(pid!, 'SIGTERM'),
  ]) {
    const child = tree()
    await once(child.stdout, 'data')
    const sleeping = { args: 'sleep 30', ppid: child.pid, pgid: child.pid }
    // Polled because a freshly forked child may still be listed as `sh` until it becomes `sleep`.
    await expect.poll(() => listDescendants(child.pid!)).toMatchObject([sleeping, sleeping])
    expect(listDescendantsSync(child.pid!)).toMatchObject([sleeping, sleeping])
    kill(child, 'SIGTERM')
    // The pipes close when the last process that holds them has ended.
    expect(await once(child, 'close')).toEqual([null, 'SIGTERM'])
  }
  const stranger = tree()
  // Stands for a child that has exited and whose pid now belongs to the stranger;
  // `killProcessTree` must then send nothing.
  const ended = { pid: stranger.pid!, exitCode: 0, signalCode: null, kill: () => false }
  killProcessTree(ended, 'SIGKILL')
  expect(await identify(stranger.pid!)).toBeDefined()
  killProcessTree(stranger, 'SIGTERM')
  // Ending by SIGTERM also proves that the earlier SIGKILL never arrived.
  expect(await once(stranger, 'exit')).toEqual([null, 'SIGTERM'])

  // The mock keeps real signals from going out if a guard fails: -1 would reach every process of
  // the user, and 0 our own group.
  const kill = vi.spyOn(process, 'kill').mockReturnValue(true)
  for (const pid of [0, 1, -5, 2.5, NaN, process.pid]) killProcessTreeByPid(pid, 'SIGTERM')
  expect(kill).not.toHaveBeenCalled()
  kill.mockRestore()
})

const found = (startIdentity: string) => ({ status: 'found', identity: { pid: 7, startIdentity } })
/**
 * Upper case and the line break are deliberate: the probe trims and lowercases the boot id before
 * it checks and stores it.
 */
const bootId = '0F0E0D0C-0000-4000-8000-000000000001\n'
/**
 * Counted after the last parenthesis, the state is field 0, the 13 zeros fill fields 6 to 18, and
 * 4242 lands in field 19, where the start ticks are read.
 */
const stat = (command: string, state: string) => `7 (${command}) ${state} 1 7 7 0 -1 ${'0 '.repeat(13)}4242 0 0`

// In the first row, stopping at the first parenthesis would read the state as Z and report a
// running process as dead.
test.each([
  {
    name: 'a command name that looks like a state',
    line: stat('a) Z', 'S'),
    expected: found('linux:0f0e0d0c-0000-4000-8000-000000000001:4242'),
  },
  { name: 'a zombie', line: stat('a', 'Z'), expected: { status: 'dead' } },
  { name: 'a line that is cut short', line: '7 (a) S 1', expected: { reason: 'stat or boot id unparsable' } },
])('linux: $name', async ({ line, expected }) => {
  const readTextFile = async (path: string) => (path === '/proc/7/stat' ? line : bootId)
  expect(await probeProcessIdentity(7, { platform: 'linux', readTextFile, sleep: async () => {} })).toMatchObject(
    expected,
  )
})

const ran = (exitCode: number, stdout = '', stderr = ''): ExecResult => ({ exitCode, stdout, stderr })
/**
 * Has exit code 1 like a plain "no such process" from `ps`, but `noExitStatus` marks it as no real
 * answer, so the probe must say "unknown" instead of "dead".
 */
const failed = (stderr = ''): ExecResult => ({ ...ran(1, '', stderr), noExitStatus: true })

test.each([
  { platform: 'darwin', ps: ran(0, 'Mon Dec  1 09:05:07 2025\n'), expected: found('darwin:Mon Dec 1 09:05:07 2025') },
  { platform: 'darwin', ps: ran(1), expected: { status: 'dead' } },
  { platform: 'darwin', ps: failed(), expected: { status: 'unknown', reason: 'ps exit 1: ' } },
  { platform: 'darwin', ps: ran(0, 'lun. 1 déc.'), expected: { status: 'unknown', reason: 'ps exit 0: ' } },
  { platform: 'win32', powershell: ran(0, '639000000000000000'), expected: found('win32:639000000000000000') },
  { platform: 'win32', powershell: ran(3), expected: { status: 'dead' } },
  { platform: 'win32', orbiter: ran(0, 'win32:12\r\n'), expected: found('win32:12') },
  { platform: 'win32', orbiter: ran(43), expected: { status: 'dead' } },
  { platform: 'win32', orbiter: failed(), powershell: ran(0, '12'), expected: found('win32:12') },
  {
    platform: 'win32',
    orbiter: failed(),
    powershell: ran(1, '', 'denied\r\n'),
    expected: { status: 'unknown', reason: 'native identity probe exited 1; powershell exit 1: denied' },
  },
  { platform: 'aix', expected: { status: 'unknown', reason: 'unsupported platform aix' } },
] as const)('$platform: $expected', async ({ platform, expected, ...answers }) => {
  // Picks the row's answer by the program's file name, so `/bin/ps` gives `ps`. A program the row
  // doesn't list fails, which would show up as a different result if the probe asked it
  // needlessly.
  const runCommand: ProbeOptions['runCommand'] = async (program) => {
    const name = /(ps|powershell|orbiter)(\.exe)?$/.exec(program)?.[1]
    return { ...answers }[name as keyof typeof answers] ?? failed(`no answer for ${program}`)
  }
  // Without an identity command the Windows probe goes straight to PowerShell; with one,
  // PowerShell is asked only after a miss.
  const identityCommand = 'orbiter' in answers ? { identityCommand: 'C:\\orbiter.exe' } : {}
  // Unknown answers are tried three times, so the empty `sleep` saves the pauses between them.
  const options = { platform, runCommand, sleep: async () => {}, ...identityCommand }
  expect(await probeProcessIdentity(7, options)).toEqual(expected)
})
