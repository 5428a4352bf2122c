/*
 * Runs shells in a test installation and checks what is left of a terminal when its back end lets
 * go, its connection breaks or one of its processes is killed. Each test makes its own rig, which
 * is disposed of at the end, and creates terminals on it. A second terminal with the same id and
 * `attachExisting` plays the next back end, which has to find the running Orbiter. The tests wait
 * for output with `prints` and for reported events with `tells`, while `seen` keeps both for later
 * checks.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { TerminalActionReceipt } from '#common/terminal/actions.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { createTestInstallation } from '../orbiter-host/testing/test-installation.ts'
import { createTestTerminal } from './testing/test-terminal.ts'

test('a shell goes on while nobody is connected, is taken up where it is, and leaves its last screen', async () => {
  await using rig = createTestInstallation()
  const { terminal, prints } = createTestTerminal(rig, { shell: 'sh' })
  await terminal.start()
  // The shell works out the product, so `<42>` can't come from the echo of the typed line. `A`
  // lives only in this shell's memory, which is used further down.
  terminal.write('A=$((6 * 7)); echo "<$A>"\n')
  await prints('<42>')
  terminal.resize(100, 30)
  await waitUntil(() => terminal.cols === 100, { what: 'the size' })
  await terminal.requestClose('detach')

  const { id } = terminal
  expect(rig.db.getOrbiterSession(id)?.recovery.state).toMatchObject({ terminalId: id, cols: 100, rows: 30 })
  // No program is planned for this terminal. It has to take up the shell that the first one left.
  const next = createTestTerminal(rig, { shell: 'sh', id, cols: 100, rows: 30, attachExisting: true })
  expect(next.terminal.toRecord()).toMatchObject({ reconnecting: true, exited: false })
  await next.terminal.start()
  // This was printed before the detach, so it can only come from output that the Orbiter kept.
  await next.prints('<42>')
  // `stty size` prints rows before columns, hence `30 100`. That `$A` is still 42 proves that it
  // is the same shell.
  next.terminal.write('stty size; echo "[$A]"; exit 3\n')
  await next.tells('exit 3 null')
  expect(next.seen.text).toContain('30 100\r\n[42]')
  expect(next.terminal.exitScreen?.lines?.lines).toContain('[42]')
  expect(next.terminal.toRecord()).toMatchObject({ exited: true, exitCode: 3, reconnecting: false, closing: false })
  expect(rig.db.getOrbiterSession(id)?.recovery.state).toMatchObject({ lifecycle: 'stopped' })
})

test('a shell that ended while nobody was connected shows the time of its end', async () => {
  await using rig = createTestInstallation()
  const { terminal } = createTestTerminal(rig, { shell: 'sh' })
  await terminal.start()
  const pid = rig.db.getOrbiterSession(terminal.id)!.agent!.pid
  await terminal.requestClose('detach')
  process.kill(pid, 'SIGKILL')
  await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'the end of the shell' })

  const anHourLater = Date.now() + 3_600_000
  // Only `Date` is moved, so timers run on as usual. An exit stamped when it was found would be an
  // hour late and fail the comparison below.
  vi.useFakeTimers({ toFake: ['Date'], now: anHourLater, shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const next = createTestTerminal(rig, { shell: 'sh', id: terminal.id, attachExisting: true })
  await next.terminal.start()
  await next.tells('exit null "SIGKILL"')
  expect(Date.parse(next.terminal.toRecord().exitedAt!)).toBeLessThan(anHourLater)
})

test('what is typed arrives once and in order, though the connection to the Orbiter breaks three times', async () => {
  await using rig = createTestInstallation()
  const { terminal, seen } = createTestTerminal(rig, { shell: 'sh' })
  await terminal.start()
  const file = join(rig.runtime.folder.path, 'typed')
  // `cat` copies what arrives into a file, where a lost, doubled or swapped line would show.
  terminal.write(`cat > ${file}\n`)
  const receipts: TerminalActionReceipt[] = []
  const lines = Array.from({ length: 3000 }, (_, index) => `line ${index}`)
  for (const [index, line] of lines.entries()) {
    // By turns as a view's and as the terminal's own.
    if (index % 2 === 0) terminal.write(`${line}\n`)
    else {
      const action = { kind: 'input', data: `${line}\n` } as const
      const request = { terminalId: terminal.id, incarnation: terminal.incarnation, producerId: 'view', seq: index }
      terminal.applyOrderedAction(
        { ...request, digest: '', lease: '', action },
        (receipt) => void receipts.push(receipt),
      )
    }
    // Keeps the lead of the typing small: at index 299, 150 actions were sent, and more than 89.5
    // receipts must be there before it goes on.
    if (index % 100 === 99) await waitUntil(() => receipts.length > index / 2 - 60, { what: 'receipts' })
    // True at the indexes 899, 1799 and 2699, which makes the three breaks.
    if (index % 900 === 899) terminal.connection!.close()
  }
  await waitUntil(() => receipts.length === lines.length / 2, { what: 'all receipts' })
  terminal.write('\x04')
  const typed = () => readFileSync(file, 'utf8')
  // The joined lines lack the final line break, so the file is longer only once that has arrived
  // too.
  await waitUntil(() => typed().length > lines.join('\n').length, { what: 'the last line' })
  expect(typed()).toBe(`${lines.join('\n')}\n`)
  expect(new Set(receipts.map(({ status }) => status))).toEqual(new Set(['applied']))
  // Each of the three breaks is told twice, once when the Orbiter goes out of reach and once when
  // it is back.
  expect(seen.events.filter((event) => event.startsWith('connection'))).toHaveLength(6)
})

test('a text is found on the screen, also when the connection breaks while it is waited for', async () => {
  await using rig = createTestInstallation()
  const { terminal, prints } = createTestTerminal(rig, { shell: 'sh' })
  await terminal.start()
  terminal.write('echo begin\n')
  await prints('begin\r\n')
  const events: string[] = []
  terminal.watchScreen('ready 42', undefined, ({ kind }) => void events.push(kind))
  await expect.poll(() => events).toEqual(['sent'])
  // Comes after the look at where the screen ended when the wait began.
  await terminal.readScreenLines(2)
  // The echoed command holds the unsolved sum, so only its result matches. The pause lets the
  // connection close before the text appears.
  terminal.write('sleep 0.3; echo "ready $((6 * 7))"\n')
  terminal.connection!.close()
  await expect.poll(() => events, { timeout: 20_000 }).toEqual(['sent', 'dropped', 'sent', 'matched'])
  expect((await terminal.readScreenLines(3))?.lines).toContain('ready 42')
  expect(await terminal.readScreen(true)).toMatchObject({ screen: { cols: 80, rows: 24 } })
  const processes = await terminal.readProcesses()
  expect(processes?.[0]?.pid).toBe(terminal.getPid())
})

test.each([
  { name: 'let go first', intents: ['detach', 'stop'] },
  { name: 'stopped first', intents: ['stop', 'detach'] },
] as const)('a terminal that is both let go and stopped ends, $name', async ({ intents }) => {
  await using rig = createTestInstallation()
  const { terminal, seen } = createTestTerminal(rig, { shell: 'sh' })
  await terminal.start()
  const pid = terminal.getPid()!
  // Both requests are made before either has completed, and the stop must win in both orders.
  await Promise.all(intents.map((intent) => terminal.requestClose(intent)))
  expect(await isProcessAlive(pid)).toBe(false)
  expect(seen.events.filter((event) => event.startsWith('exit'))).toHaveLength(1)
})

test('a terminal whose Orbiter dies says that it is lost', async () => {
  await using rig = createTestInstallation()
  const { terminal, tells } = createTestTerminal(rig, { shell: 'sh' })
  await terminal.start()
  // This ends the Orbiter and not the shell, so nobody is left to report an exit code.
  process.kill(rig.db.getOrbiterSession(terminal.id)!.orbiter.pid, 'SIGKILL')
  await tells('lost "orbiter-dead"')
  expect(terminal.toRecord()).toMatchObject({ exited: true, exitCode: null, reconnecting: false })
})

test('a program that can not be started leaves no terminal behind', async () => {
  await using rig = createTestInstallation()
  const { terminal, seen } = createTestTerminal(rig, { shell: 'sh', worktreePath: '/no/such/folder' })
  // The error keeps its own code, because `start` wraps only `spawn-unknown`.
  await expect(terminal.start()).rejects.toMatchObject({ code: 'spawn-failed' })
  expect([seen.events, rig.leases()]).toEqual([[], []])
})
