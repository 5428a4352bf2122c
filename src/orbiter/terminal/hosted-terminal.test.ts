/*
 * Drives terminals in a real orbiter process through the back end's own connection, and checks
 * what arrives of their output, screen, input results and end. A test starts an orbiter, spawns a
 * program in a terminal of 80 by 24 and attaches with `watch`, which joins the output of the first
 * snapshot and of later frames into one text. After that, frames are read one at a time by
 * `until`, which passes over other kinds, so a test has to wait for reports in the order in which
 * they come.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createHash } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { OrbiterConnection, type PtyReport } from '#backend/terminals/orbiter-link/connection.ts'
import { actionText } from '#common/orbiter/action-text.ts'
import type { HostedAction, PtyActionResult, PtySnapshotReport } from '#common/orbiter/frames.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { launchOf, startOrbiter } from '../testing/running-orbiter.ts'

const inTerminal = (...argv: string[]) => ({ ...launchOf(...argv), pty: { cols: 80, rows: 24 } })

const textOf = (b64: string) => Buffer.from(b64, 'base64').toString()

/** Attaches as a view does, and gathers the output from there on. */
async function watch(connection: OrbiterConnection, options: { screen?: boolean; heldThrough?: number } = {}) {
  const snapshots: PtySnapshotReport[] = []
  let text = ''
  const take = (output: { seq: number; b64: string }[]) => {
    text += output.map(({ b64 }) => textOf(b64)).join('')
  }
  await connection.attachPty(
    (snapshot) => {
      snapshots.push(snapshot)
      take(snapshot.output)
    },
    (output) => take([output]),
    options,
  )
  return {
    snapshot: snapshots[0]!,
    // A getter, because the text goes on growing as frames are read; a plain property would stay
    // at what the attach brought.
    get text() {
      return text
    },
    /** Reads on up to the first frame of this kind. */
    async until<Kind extends PtyReport['t']>(kind: Kind): Promise<Extract<PtyReport, { t: Kind }>> {
      // Output met on the way is added to the text, but other frames that are passed over are gone
      // for later calls.
      for (;;) {
        const frame = await connection.nextPtyFrame()
        if (frame.t === 'pty_output') take([frame])
        if (frame.t === kind) return frame as Extract<PtyReport, { t: Kind }>
      }
    },
    async shows(needle: string, from?: { epoch: number; line: number }) {
      // By default the search begins at the very first line, so a text that was printed before the
      // call is found too.
      connection.requestPtyWait(needle, from ?? { epoch: 1, line: 0 })
      return (await this.until('pty_wait_result')).outcome
    },
  }
}

test('a program that prints 20 KB in a terminal and ends at once loses nothing', async () => {
  await using orbiter = await startOrbiter()
  const connection = await orbiter.connect()
  await connection.spawn(inTerminal('sh', '-c', 'seq 1 4000; exit 7'))
  const terminal = await watch(connection)
  // The program may have ended before the attach. Its exit is then part of the snapshot, and no
  // `pty_exit` would follow to wait for.
  const exit = terminal.snapshot.exit ?? (await terminal.until('pty_exit'))
  expect(exit).toMatchObject({ code: 7, signal: null, text: { text: expect.stringMatching(/3999\n4000$/) as string } })
  // Lines count from 0, so 4000 lines have the numbers 0 to 3999 and `end` is one past the last.
  // The final newline leaves no open line.
  expect(exit.lines).toMatchObject({ first: 0, from: 0, end: 4000, open: false, truncated: false })
  // The terminal turns each newline into `\r\n`, and the last one leaves the empty string at the
  // end.
  expect(terminal.text.split('\r\n')).toEqual([...Array.from({ length: 4000 }, (_, index) => `${index + 1}`), ''])
})

test('a shell goes on without a back end, and the next one sees its screen and gets what it missed', async () => {
  await using orbiter = await startOrbiter()
  const first = await orbiter.connect()
  const { agentPid } = await first.spawn(inTerminal('bash', '--norc'))
  const before = await watch(first)
  // The doubled backslashes leave it to `printf` in the shell to make the escape characters, so
  // the echo of the typed command isn't itself a report.
  const status = 'printf "\\033]7501;state=working\\007"'
  // The job runs in the background and sleeps first, which gives the first connection time to
  // close before the bulk of the output.
  first.sendPtyInput(
    `echo $$; (sleep 0.2; ${status}; seq 1 200000; echo "missed"; printf "\\033[?1049h\\033[Hmenu") & \r`,
  )
  expect(await before.shows(`\n${agentPid}`)).toBe('matched')
  first.close()

  // A snapshot shows one moment only, so each try connects and attaches anew, and a connection
  // that came too early is closed again.
  const findMenu = async () => {
    const connection = await orbiter.connect()
    const terminal = await watch(connection, { screen: true })
    if (terminal.snapshot.screen!.alternate) return [connection, terminal] as const
    connection.close()
    return undefined
  }
  const [second, after] = await waitUntil(findMenu, { what: 'the menu' })
  const { screen, output, outputStartSeq, statusReport } = after.snapshot
  // The 200,000 lines have pushed the report out of the kept output, so it has to come from what
  // was remembered of the dropped part.
  expect(statusReport).toEqual(['\x1b]7501;state=working\x07'])
  expect(screen).toMatchObject({ alternate: true, cols: 80, rows: 24, throughSeq: after.snapshot.outputHwm })
  // The drawing holds the normal screen as well as the menu on the alternate one; the `s` flag
  // lets the dot run across lines.
  expect(screen!.rendered).toMatch(/200000\x1b\[K\r\nmissed.*menu/s)
  expect(output[0]!.seq).toBe(outputStartSeq)
  expect(after.text).toMatch(/199999\r\n200000\r\nmissed\r\n/)
  second.sendPtyInput('exit\r')
  expect(await after.until('pty_exit')).toMatchObject({ code: 0 })
})

test('what is typed is applied once and in order, also when it is sent again', async () => {
  await using orbiter = await startOrbiter()
  const connection = await orbiter.connect()
  // Without echo, the text shows only what the program itself prints. `stty size` gives rows
  // before columns, hence `30 100` after the resize to 100 by 30.
  await connection.spawn(inTerminal('sh', '-c', 'stty -echo; while read -r line; do stty size; echo "got $line"; done'))
  const terminal = await watch(connection)
  const results: PtyActionResult[] = []
  connection.onOrderedPtyActionResult((result) => results.push(result))
  // The digest belongs to the action text by default; it's a parameter so that one call can send a
  // wrong one.
  const send = (
    seq: number,
    action: HostedAction,
    digest = createHash('sha256').update(actionText(action)).digest('hex'),
  ) => connection.sendOrderedPtyAction({ producerId: 'p', seq, digest, action, seenOutputSeq: 0 })
  const type = (text: string): HostedAction => ({ kind: 'input', b64: Buffer.from(text).toString('base64') })

  send(1, { kind: 'resize', cols: 100, rows: 30 })
  send(2, type('a\r'))
  // The same number with the same content gets the first answer again, with order 2, and isn't
  // typed a second time. The same number with `b` is a conflict.
  send(2, type('a\r'))
  send(2, type('b\r'))
  // Number 3 hasn't come yet, so 4 is refused as a gap. A refused action uses up no number: after
  // the wrong digest, 3 can still be applied with `d`.
  send(4, type('c\r'))
  send(3, type('c\r'), '0'.repeat(64))
  send(3, type('d\r'))
  expect(await terminal.shows('got d')).toBe('matched')
  expect(terminal.text.match(/30 100|got \w/g)).toEqual(['30 100', 'got a', '30 100', 'got d'])
  expect(results.map(({ seq, status, code, serverOrder }) => [seq, code ?? status, serverOrder])).toEqual([
    [1, 'applied', 1],
    [2, 'applied', 2],
    [2, 'applied', 2],
    [2, 'sequence-conflict', undefined],
    [4, 'sequence-gap', undefined],
    [3, 'invalid-action', undefined],
    [3, 'applied', 3],
  ])
})

test('where a program reads a plain line, Backspace takes a whole character', async () => {
  await using orbiter = await startOrbiter()
  const connection = await orbiter.connect()
  await connection.spawn(inTerminal('sh', '-c', 'read -r name; printf %s "$name" | od -An -tx1'))
  const terminal = await watch(connection)
  // The typed é is two bytes in UTF-8, c3 a9. If Backspace took just one, c3 would be left between
  // 42 (`B`) and 6e (`n`).
  connection.sendPtyInput('B\u00e9\x7fn\r')
  await terminal.until('pty_exit')
  expect(terminal.text).toMatch(/ 42 6e\r\n$/)
})

test('the screen can be read as text, as numbered lines and as a picture', async () => {
  await using orbiter = await startOrbiter()
  const connection = await orbiter.connect()
  await connection.spawn(inTerminal('sh', '-c', 'seq 1 5000; printf "name? "; read -r name; echo "hello $name"'))
  const terminal = await watch(connection)
  expect(await terminal.shows('name? ')).toBe('matched')

  connection.requestPtyText(2)
  expect((await terminal.until('pty_text_result')).text).toMatchObject({ text: '5000\nname? ' })
  connection.requestPtyLines(2)
  const { lines } = await terminal.until('pty_text_result')
  expect(lines).toMatchObject({ from: 4999, end: 5001, open: true, truncated: false, lines: ['5000', 'name? '] })
  const epoch = lines!.epoch
  connection.requestPtyLines(2, { epoch, line: 10 })
  const old = await terminal.until('pty_text_result')
  expect(old.lines).toMatchObject({ from: 10, truncated: false, lines: ['11', '12'] })
  // A position from another epoch can't be found, so the newest line comes instead, marked as
  // truncated.
  connection.requestPtyLines(1, { epoch: epoch + 1, line: 10 })
  const lost = await terminal.until('pty_text_result')
  expect(lost.lines).toMatchObject({ from: 5000, truncated: true, lines: ['name? '] })
  connection.requestPtyScreen()
  expect((await terminal.until('pty_screen_result')).screen).toMatchObject({
    rendered: expect.stringMatching(/name\? /) as string,
  })

  // The line after the prompt, where the greeting will appear. The second wait finds nothing and
  // is settled by the end of the program.
  const next = { epoch, line: 5001 }
  connection.requestPtyWait('hello you', next)
  connection.requestPtyWait('never', next)
  connection.sendPtyInput('you\r')
  const outcomes = [await terminal.until('pty_wait_result'), await terminal.until('pty_wait_result')]
  expect(outcomes.map(({ outcome }) => outcome)).toEqual(['matched', 'exited'])
})

test('a program is slowed down for a slow reader, but not held up by one that has stopped', async () => {
  await using orbiter = await startOrbiter()
  const connection = await OrbiterConnection.open({ ...orbiter.settings, pauseQueuedBytes: 1 })
  using folder = temporaryFolder()
  const done = join(folder.path, 'done')
  // Each `read` holds the program until the test lets it go on. The file tells that all was
  // printed without any frame being read, and the last `read` keeps the program from ending.
  const script = `read -r line; seq 1 30000; read -r line; seq 1 300000; echo done; touch ${done}; read -r line`
  await connection.spawn(inTerminal('sh', '-c', script))
  const terminal = await watch(connection, { screen: true })
  connection.sendPtyInput('go\r')
  const numbers = () => terminal.text.match(/\d+/g)!.length
  // Reads slowly, with a rest of 2 ms after each piece of output.
  while (!terminal.text.endsWith('\n30000\r\n')) {
    await terminal.until('pty_output')
    await sleep(2)
  }
  // A snapshot sent in place of missed output would be passed over by `until`, and numbers would
  // be lacking here.
  expect(numbers()).toBe(30_000)

  connection.sendPtyInput('go\r')
  // Nothing takes frames during this wait, yet the program must get to its end.
  await expect.poll(() => existsSync(done)).toBe(true)
  const resync = await terminal.until('pty_snapshot')
  expect(resync.screen!.rendered).toMatch(/300000\x1b\[K\r\ndone/)
  expect(resync.output.at(-1)!.seq).toBe(resync.outputHwm)
})

test('a long text that is pasted arrives whole, however late its program reads it, and holds up nothing', async () => {
  await using orbiter = await startOrbiter()
  const connection = await orbiter.connect()
  // Raw mode keeps the newlines as they are and echoes nothing, so the output can be compared
  // exactly. `cat` starts only after the first line was read, when the rest has already been sent.
  await connection.spawn(inTerminal('sh', '-c', 'stty raw -echo; echo ready; read -r _; exec cat'))
  const terminal = await watch(connection)
  await terminal.shows('ready')
  // That is 228,890 bytes, far more than a terminal holds as unread input.
  const pasted = Array.from({ length: 40_000 }, (_, number) => `${number}\n`).join('')
  connection.sendPtyInput(`go\n${pasted}`)
  while (!terminal.text.endsWith('39999\n')) await terminal.until('pty_output')
  expect(terminal.text).toBe(`ready\n${pasted}`)
})
