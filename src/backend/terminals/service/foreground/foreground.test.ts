/*
 * Checks how the program in front of a shell is found and what closing its terminal would end. The
 * first tests feed the readers and the watch made-up files, tables and readings, with faked timers
 * where spacing matters. The others mostly start a real bash on Linux, type into it and poll until
 * the service reports the expected state. Two of the tests imitate a Mac, one with a written `ps`
 * table and one by changing `process.platform` for a moment.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { killProcessTreeByPid } from '#backend/foundation/processes/kill.ts'
import { parsePsTable } from '#backend/foundation/processes/process-table.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createTestTerminals } from '../testing/test-service.ts'
import { createJobLookup } from './busy-probe.ts'
import { foregroundJobOf, type ForegroundReading } from './foreground-job.ts'
import { batchedForegroundReader, parseForegroundTable, type ForegroundLookup } from './process-table-reader.ts'
import { watchShellReturn } from './shell-return.ts'

// Also runs after a failure, so that a test which faked the clock can't leave the next one with
// timers that stand still.
afterEach(() => void vi.useRealTimers())

/**
 * The name contains spaces and brackets, so fields can only be counted after the last `)`. From
 * there `S` is field 0, `pgrp` field 2 and `tpgid` field 5, the one that `parseTerminalGroups`
 * takes as the foreground group.
 */
const statOf = (pgrp: number, tpgid: number) => `7 (a (shell) x) S 1 ${pgrp} 7 34816 ${tpgid} 4194304 0`

// In the case whose first process has ended, group 9 is in front but `/proc/9/cmdline` is missing.
// The children 8 and 10 are then tried in order: 8 is in group 8 and is passed over, 10 is in
// group 9 and gives `less`.
test.each<[string, Record<string, string>, ForegroundReading]>([
  ['the shell is in front', { '/proc/7/stat': statOf(7, 7) }, 'shell'],
  [
    'a job is in front',
    { '/proc/7/stat': statOf(7, 9), '/proc/9/cmdline': 'npm\0run\0dev\0' },
    { kind: 'job', pgid: 9, argv: ['npm', 'run', 'dev'] },
  ],
  [
    'the first of a job has ended',
    {
      '/proc/7/stat': statOf(7, 9),
      '/proc/7/task/7/children': '8 10',
      '/proc/8/stat': statOf(8, 9),
      '/proc/10/stat': statOf(9, 9),
      '/proc/10/cmdline': 'less\0',
    },
    { kind: 'job', pgid: 9, argv: ['less'] },
  ],
  [
    'a job hides its arguments',
    { '/proc/7/stat': statOf(7, 9), '/proc/9/cmdline': '', '/proc/9/comm': 'daemon\n' },
    { kind: 'job', pgid: 9, argv: ['daemon'] },
  ],
  ['the shell is gone', {}, 'unknown'],
])('when %s, that is what is read', async (_, files, expected) => {
  // A path that isn't listed rejects, as a missing file does. For the shell's own `stat` that
  // makes the reading 'unknown'; for `cmdline` or `children` the reader goes on to its next
  // source.
  const read = foregroundJobOf(async (path) => files[path] ?? Promise.reject(new Error('ENOENT')))
  expect(await read(7)).toEqual(expected)
})

test('one look at all processes answers everybody who waits for it', async () => {
  // Must come before the reader is created, because its default `now` takes hold of `Date.now` at
  // that moment.
  vi.useFakeTimers()
  // The columns are pid, own group, group in front and arguments. Shell 7 is in front itself, 8
  // has group 20 in front, whose leader is `vim a b` and not `cat`, and 9 has no group in front.
  // 10 has no row.
  const table = parseForegroundTable(
    '  7   7   7 -zsh\n  8   8  20 -zsh\n 20  20  20 vim a b\n 21  20  20 cat\n  9   9  -1 zsh\n',
  )
  const readTable = vi.fn<() => Promise<ForegroundLookup>>().mockResolvedValue(table)
  const read = batchedForegroundReader({ readTable })
  const first = read(7)
  // The read for 7 has already taken its batch, so these three wait for the next one, 2000 ms
  // after the first began.
  const rest = Promise.all([8, 9, 10].map(read))
  expect(await first).toBe('shell')
  await vi.advanceTimersByTimeAsync(1990)
  expect(readTable).toHaveBeenCalledTimes(1)
  // An error in the lookup for 10 must become 'unknown' for 10 alone and not keep 8 and 9 from
  // their answers.
  readTable.mockResolvedValue((pid) => {
    if (pid === 10) throw new Error('no row')
    return table(pid)
  })
  await vi.advanceTimersByTimeAsync(20)
  expect(await rest).toEqual([{ kind: 'job', pgid: 20, commandLine: 'vim a b' }, 'unknown', 'unknown'])
  readTable.mockRejectedValue(new Error('ps failed'))
  // Asked at 2010 ms, while the last read began at 2000. The third read therefore starts at 4000,
  // within the 2000 ms that pass below.
  const failed = read(7)
  await vi.advanceTimersByTimeAsync(2000)
  expect([await failed, readTable.mock.calls.length]).toEqual(['unknown', 3])
})

test('a shell is back when it was seen in front twice in a row', async () => {
  vi.useFakeTimers()
  const readings: ForegroundReading[] = ['shell', 'unknown', 'shell', 'shell', 'shell', 'shell']
  const onShellReturned = vi.fn<() => void>()
  const watch = watchShellReturn({ readForeground: async () => readings.shift() ?? 'unknown', onShellReturned })
  watch.sync(true, true)
  // Three readings: shell counts 1, unknown sets it back to 0, shell counts 1 again. Only the
  // fourth reaches 2.
  await vi.advanceTimersByTimeAsync(3 * 2000)
  expect(onShellReturned).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2000)
  expect(onShellReturned).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(2000)
  // What was seen before says nothing of the program that begins now.
  watch.sync(true, true)
  // The reading at 10 s had counted 1. The restart sets that to 0, so this one makes 1 again;
  // without the reset it would be 2 and call back a second time.
  await vi.advanceTimersByTimeAsync(2000)
  expect(onShellReturned).toHaveBeenCalledTimes(1)
  watch.stop()
  // Once stopped, the watch ignores `sync` and sets no timer.
  watch.sync(true, true)
  expect(vi.getTimerCount()).toBe(0)
})

test.runIf(process.platform === 'linux')(
  'a terminal is named after what runs in it, and says that closing it would end that',
  async () => {
    await using terminals = createTestTerminals()
    const { service, events } = terminals
    const names: (string | null)[] = []
    events.on('terminal-foreground-changed', ({ foreground }) => void names.push(foreground))
    const { terminalId } = await service.startTerminal({
      command: 'bash',
      args: ['--norc'],
      extraEnv: { HISTFILE: undefined },
    })
    expect(await service.probeBusy(terminalId)).toEqual({ busy: false, reason: null, command: null })
    service.sendInput(terminalId, 'sleep 2\n')
    await vi.waitFor(() => expect(names).toEqual(['sleep']), 5000)
    expect(await service.probeBusy(terminalId)).toEqual({ busy: true, reason: 'foreground-job', command: 'sleep 2' })
    expect(service.listTerminals()).toMatchObject([{ foreground: 'sleep' }])
    // When `sleep` ends, bash prints its prompt. That output leads to another look, which finds
    // the shell in front and takes the name away.
    await vi.waitFor(() => expect(names).toEqual(['sleep', null]), 5000)
    // Bash's own `printf` switches to the alternate screen, so no job is left to find and
    // `probeBusy` gets as far as its last check.
    service.sendInput(terminalId, 'printf "\\033[?1049h"\n')
    await vi.waitFor(
      async () => expect(await service.probeBusy(terminalId)).toMatchObject({ reason: 'alt-screen' }),
      5000,
    )
  },
)

// `nohup` makes its job ignore signal 1, the lowest bit of `SigIgn`, so it isn't counted. With
// `coproc`, bash holds the other ends of the job's pipes, and the matching inode marks it as a
// helper.
test.runIf(process.platform === 'linux').each([
  { line: 'sleep 601 &', reason: 'background-job' },
  { line: 'sleep 602 > log.txt 2>&1 &', reason: 'background-job' },
  { line: 'nohup sleep 603 > log.txt 2>&1 &', reason: null },
  { line: 'sleep 604 2>&1 | cat > /dev/null &', reason: 'background-job' },
  { line: 'sleep 605 > /dev/null 2>&1 < /dev/null &', reason: 'background-job' },
  // As the helpers of shells do, it talks to the shell itself.
  { line: 'coproc sleep 606', reason: null },
])('after `$line`, closing the terminal would end $reason', async ({ line, reason }) => {
  await using terminals = createTestTerminals()
  const folder = temporaryFolder({})
  onTestFinished(() => folder.remove())
  const { service } = terminals
  const { terminalId } = await service.startTerminal({ command: 'bash', args: ['--norc'] })
  service.sendInput(terminalId, `cd '${folder.path}'; ${line}\n echo pid=$!\n`)
  const started = await vi.waitFor(() => {
    // Asks for digits and a line end, because the echoed input contains `pid=$!` as well.
    const [, pid] = /pid=(\d+)\r/.exec(service.getBuffer(terminalId)) ?? []
    expect(pid).toBeDefined()
    return Number(pid)
  }, 5000)
  // The job with `nohup` survives its terminal, so the test has to end it itself.
  onTestFinished(() => killProcessTreeByPid(started, 'SIGKILL'))
  await vi.waitFor(async () => expect(await service.probeBusy(terminalId)).toMatchObject({ reason }), 5000)
})

test.each([
  { name: 'a server in the background', rows: ' 902   900   902 S      node server.js', expected: 'background-job' },
  { name: 'a suspended editor', rows: ' 902   900   902 T      vim notes', expected: 'suspended-job' },
  {
    name: 'a fork of the shell, as helpers of its prompt are',
    rows: ' 902   900   902 SN     -zsh',
    expected: undefined,
  },
  { name: 'what has a terminal of its own', rows: ' 902   900   902 Ss+    ssh host', expected: undefined },
  { name: 'what has ended', rows: ' 902   900   902 Z      (node)', expected: undefined },
])('on a Mac, where `ps` shows $name, closing the terminal would end $expected', async ({ rows, expected }) => {
  // No process of this machine has such a number.
  const table = `    1     0     1 Ss     /sbin/launchd\n  900     1   900 Ss+    -zsh\n${rows}\n`.replaceAll(
    '900',
    '99999900',
  )
  // The reader says that the shell is in front, so each case reaches the process list. As `/proc`
  // has no folder for this pid, a helper is told by its arguments alone: `-zsh` equals the shell's
  // own and is no job.
  const findJob = createJobLookup(
    async () => 'shell',
    async () => parsePsTable(table),
  )
  expect((await findJob(99_999_900))?.reason).toBe(expected)
})

test.runIf(process.platform === 'linux')(
  'on a Mac, whoever closes a terminal is told at once what runs in it, also just after another look',
  async () => {
    const terminals = createTestTerminals()
    onTestFinished(() => terminals[Symbol.asyncDispose]())
    onTestFinished(() => void Object.defineProperty(process, 'platform', { value: 'linux' }))
    // `createForegroundReader` looks at the platform when it is called, so the change need only
    // last while the service is built again.
    Object.defineProperty(process, 'platform', { value: 'darwin' })
    const service = await terminals.restart()
    Object.defineProperty(process, 'platform', { value: 'linux' })
    const { terminalId } = await service.startTerminal({ command: 'bash', args: ['--norc'] })
    service.sendInput(terminalId, 'sleep 600\n')
    const running = { busy: true, reason: 'foreground-job', command: 'sleep 600' }
    await vi.waitFor(async () => expect(await service.probeBusy(terminalId)).toEqual(running), 5000)
    // A pause before the next look would never end.
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    expect(await service.probeBusy(terminalId)).toEqual(running)
  },
  30_000,
)

test.runIf(process.platform === 'linux')(
  "after a restart, a terminal's name is the one of now, also for a page that knew an earlier one",
  async () => {
    await using terminals = createTestTerminals()
    const { terminalId } = await terminals.service.startTerminal({
      command: 'bash',
      args: ['--norc'],
      extraEnv: { HISTFILE: undefined },
    })
    // Looks up `terminals.service` on each call, so that after the restart it asks the new
    // service.
    const listed = () => terminals.service.listTerminals()[0]!
    terminals.service.sendInput(terminalId, 'sleep 60\n')
    await vi.waitFor(() => expect(listed().foreground).toBe('sleep'), 5000)
    const { foregroundVersion: known } = listed()

    await terminals.restart()
    // Checked before the name is awaited: a version that began again below `known` could make a
    // page take the new name for an older one.
    expect(listed().foregroundVersion).toBeGreaterThan(known!)
    await vi.waitFor(() => expect(listed().foreground).toBe('sleep'), 5000)
  },
)
