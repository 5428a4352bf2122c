/*
 * Runs one program in a pseudo-terminal and serves a back end that may leave and come back. Output
 * is gathered into numbered chunks, which are kept up to a limit; what is dropped is scanned, so
 * that a snapshot can still tell the state at its start. An attach hands the link a feed that
 * gives one report per call, while other commands put their answers into a queue that this feed
 * empties. Chunk numbers hold it together: they decide what a snapshot covers, when an answer may
 * go out and whether output was missed.
 */
import {
  wireLimits,
  type HostedAction,
  type HostedLaunch,
  type HostedProcess,
  type OrbiterCommand,
  type OrbiterReport,
  type OutputChunk,
  type PtyAttachCommand,
  type PtyExit,
  type PtySnapshotReport,
} from '#common/orbiter/frames.ts'
import type { BackEndLink, Feed } from '../link.ts'
import { log } from '../log.ts'
import { endFamily, hangUp } from '../process-family.ts'
import type { HostedProgram } from '../program.ts'
import { RecentChunks } from '../recent-chunks.ts'
import { identityOfChild } from '../start-identity.ts'
import { ForgottenState } from './forgotten-state.ts'
import { OrderedActions } from './ordered-actions.ts'
import { Pace } from './pace.ts'
import { openPty, type Pty } from './pty.ts'
import { ScreenKeeper } from './screen-keeper.ts'
import type { Screen, Size } from './screen.ts'
import { TextWaits } from './text-waits.ts'

/** Terminals hand out small pieces. Those that follow each other closely get one number; the first goes out at once. */
const maxChunkBytes = 64 * 1024
const gatherMs = 4

/** A shell or an agent program in a terminal, with its newest output and what its screen shows. */
export class HostedTerminal implements HostedProgram {
  identity: HostedProcess | undefined
  readonly last = { rx: 0, tx: 0, stderr: 0 }
  readonly #forgotten = new ForgottenState()
  readonly #output = new RecentChunks(wireLimits.maxSnapshotBytes, (bytes) => this.#forgotten.scan(bytes))
  readonly #actions = new OrderedActions((action) => this.#apply(action))
  readonly #waits = new TextWaits()
  readonly #screen: ScreenKeeper
  readonly #pty: Pty
  readonly #pace: Pace
  #link: BackEndLink | null = null
  #gathered: Buffer[] = []
  #gatheredBytes = 0
  #gatherTimer: NodeJS.Timeout | undefined
  #lastNumberedAt = 0
  #exit: PtyExit | null = null
  #endsByHangup = false
  #isWatching = false
  /** Answers that tell of the output up to a number, which must be there before them. */
  #answers: { through: number; report: OrbiterReport }[] = []

  static async start(launch: HostedLaunch, size: Size): Promise<HostedTerminal> {
    const terminal = new HostedTerminal(launch, size)
    // Nothing may be awaited between the opening of the terminal and this call, or a program that
    // ends at once could be gone before it is identified.
    terminal.identity = await identityOfChild(terminal.pid)
    return terminal
  }

  private constructor(launch: HostedLaunch, size: Size) {
    this.#screen = new ScreenKeeper(this.#output, this.#forgotten, size)
    this.#pty = openPty(launch, size, {
      onOutput: (bytes) => this.#gather(bytes),
      onExit: (exit) => {
        // The last gathered bytes must have their number before the exit is set, since the feed
        // tells the exit as soon as it finds no further chunk.
        this.#numberOutput()
        this.#exit = { ...exit, at: Date.now() }
        // No output will come to start another search, so this one settles the waits that are
        // left.
        this.#watch()
        this.#link?.wake()
      },
    })
    this.#pace = new Pace(this.#pty)
  }

  get pid(): number {
    return this.#pty.pid
  }

  get hasExited(): boolean {
    return this.#exit !== null
  }

  take(command: OrbiterCommand, link: BackEndLink): boolean {
    switch (command.t) {
      case 'pty_attach':
        this.#link = link
        // Open waits and answers belong to the back end that asked before; the new one would get
        // reports that it never requested.
        this.#waits.clear()
        this.#answers = []
        link.follow(this.#replay(command))
        return true
      case 'pty_input':
        this.#apply({ kind: 'input', b64: command.b64 })
        return true
      case 'pty_resize':
        this.#apply({ kind: 'resize', cols: command.cols, rows: command.rows })
        return true
      case 'pty_action':
        // The result goes straight to the link and not through the queue of answers, so it doesn't
        // wait for output.
        link.send({ t: 'pty_action_result', ...this.#actions.take(command) })
        return true
      case 'pty_screen': {
        const { id } = command
        this.#look({ t: 'pty_screen_result', id, declined: 'unavailable' }, (screen) => {
          return { t: 'pty_screen_result', id, screen: screen.draw() }
        })
        return true
      }
      case 'pty_text': {
        const { id, rows, indexed, after } = command
        this.#look({ t: 'pty_text_result', id }, (screen) => {
          // A position alone is enough to ask for numbered lines, also without `indexed`.
          const isNumbered = indexed || after
          return {
            t: 'pty_text_result',
            id,
            ...(isNumbered ? { lines: screen.readLines(rows, after) } : { text: screen.readText(rows) }),
          }
        })
        return true
      }
      case 'pty_wait':
        this.#waits.add(command)
        this.#watch()
        return true
      case 'pty_hangup':
        // Only noted here; `end` acts on it.
        this.#endsByHangup = true
        return true
      default:
        return false
    }
  }

  async end(): Promise<void> {
    // Once the shell has ended, the jobs that it left behind no longer count as its own.
    if (this.#endsByHangup) await hangUp(this)
    await endFamily(this, 'SIGHUP')
  }

  #apply(action: HostedAction) {
    // A terminal that is gone is another one than the producer means.
    if (this.#exit) return { status: 'rejected', code: 'session-mismatch' } as const
    try {
      if (action.kind === 'input') this.#pty.write(Buffer.from(action.b64, 'base64'))
      else {
        // The terminal goes first: if it throws, the screen keeps its old size and the two still
        // agree.
        this.#pty.resize(action.cols, action.rows)
        this.#screen.resize(action)
      }
      return { status: 'applied' } as const
    } catch {
      return { status: 'rejected', code: 'write-failed' } as const
    }
  }

  #gather(bytes: Buffer): void {
    this.#gathered.push(bytes)
    this.#gatheredBytes += bytes.length
    // A piece that comes 4 ms or more after the last numbering goes out at once. One that comes 1
    // ms after it starts the timer, and those that follow join it without putting the timer off,
    // so the wait stays bounded.
    const isLate = performance.now() - this.#lastNumberedAt >= gatherMs
    if (isLate || this.#gatheredBytes >= maxChunkBytes) this.#numberOutput()
    else this.#gatherTimer ??= setTimeout(() => this.#numberOutput(), gatherMs)
  }

  #numberOutput(): void {
    clearTimeout(this.#gatherTimer)
    // Must be emptied, as `??=` would otherwise never start a timer again.
    this.#gatherTimer = undefined
    this.#lastNumberedAt = performance.now()
    if (this.#gatheredBytes === 0) return
    const bytes = Buffer.concat(this.#gathered)
    this.#gathered = []
    this.#gatheredBytes = 0
    // A gathered block can exceed the limit: 153,600 bytes become chunks of 65,536, 65,536 and
    // 22,528.
    for (let from = 0; from < bytes.length; from += maxChunkBytes) {
      this.#output.push(bytes.subarray(from, from + maxChunkBytes))
    }
    this.#screen.note(bytes.length)
    // Without an open link nobody would report these bytes as read, so they aren't counted against
    // the program.
    if (this.#link?.isOpen) this.#pace.wrote(bytes.length)
    this.#link?.wake()
    this.#watch()
  }

  /** Looks at the screen for the back end, which is told something else when there is nothing to see. */
  #look(otherwise: OrbiterReport, look: (screen: Screen) => OrbiterReport): void {
    // The answer carries the number that the screen has reached, so that the feed sends it only
    // after the output it tells of.
    const looked = this.#screen.read((screen) => this.#answer(screen.through, look(screen)))
    looked.catch((err: unknown) => {
      log('could not read the screen', err)
      // Number 0 is never ahead of the feed, so a failure is told without waiting for output.
      this.#answer(0, otherwise)
    })
  }

  #answer(through: number, report: OrbiterReport): void {
    this.#answers.push({ through, report })
    this.#link?.wake()
  }

  /** Searches the screen after every change for as long as somebody waits for a text. */
  #watch(): void {
    // One search at a time is enough, since a finished one starts the next if chunks came in
    // meanwhile.
    if (this.#isWatching || this.#waits.isEmpty) return
    this.#isWatching = true
    const searched = this.#screen.read((screen) => {
      this.#isWatching = false
      // Texts are looked for before the waits are ended, so one that the last output brought still
      // counts as matched.
      for (const report of this.#waits.settle(screen)) this.#answer(screen.through, report)
      if (this.#exit) for (const report of this.#waits.end()) this.#answer(screen.through, report)
      else if (screen.through < this.#output.last) this.#watch()
    })
    searched.catch((err: unknown) => {
      log('could not search the screen', err)
      // Without this, one failure would stop all later searches.
      this.#isWatching = false
    })
  }

  /** A snapshot, then the word that it is complete, then what happens; and again a snapshot when output was missed. */
  #replay(wanted: PtyAttachCommand): Feed {
    // The number of the last chunk that this back end has been given, or null before its first
    // snapshot.
    let seq: number | null = null
    let isLive = false
    let isExitTold = false

    const tellSnapshot = async (request: PtyAttachCommand) => {
      // From here on the program waits for this back end, also while the screen is drawn.
      this.#pace.start()
      const snapshot = await this.#snapshot(request)
      seq = snapshot.outputHwm
      isExitTold = snapshot.exit !== undefined
      // Output up to `seq` travels inside the snapshot and never passes through `#pace.read`, so
      // the pace starts anew from here.
      this.#pace.start()
      return snapshot
    }
    return () => {
      if (seq === null) return tellSnapshot(wanted)
      if (!isLive) {
        isLive = true
        return { t: 'live' }
      }
      // With `seq` at 10 and 12 as the oldest kept chunk, 11 is lost. A new snapshot then brings a
      // screen and the chunks after 10 that are still there.
      if (seq + 1 < this.#output.first) {
        if (!wanted.resync) throw new Error('it reads too slowly for the output of the terminal')
        return tellSnapshot({ ...wanted, screen: true, heldThrough: seq })
      }
      // Only the oldest answer is looked at, which keeps answers in the order they were queued. It
      // waits until all output that it covers has been sent.
      const [answer] = this.#answers
      if (answer && answer.through <= seq) return this.#answers.shift()!.report
      const bytes = this.#output.get(seq + 1)
      if (bytes) {
        seq += 1
        this.#pace.read(bytes.length)
        return { t: 'pty_output', seq, b64: bytes.toString('base64') }
      }
      // Undefined means that there is nothing to tell for now; `wake` is called when that may have
      // changed.
      if (!this.#exit || isExitTold) return undefined
      // Set before the screen is read, so the exit can't be told twice.
      isExitTold = true
      return this.#describeExit(this.#exit, wanted).then((exit) => ({ t: 'pty_exit', ...exit }))
    }
  }

  async #snapshot(wanted: PtyAttachCommand): Promise<PtySnapshotReport> {
    const { heldThrough = 0 } = wanted
    // Described up front, because `describe` has to run without a pause: its output, numbers and
    // reports must all be of one moment.
    const exit = this.#exit && (await this.#describeExit(this.#exit, wanted))
    const describe = (): PtySnapshotReport => ({
      t: 'pty_snapshot',
      ...this.#describeOutput(heldThrough),
      actionHwm: this.#actions.order,
      statusReport: this.#forgotten.reportsAfter(heldThrough),
      restoreAtBufferStart: this.#forgotten.restore(),
      altAtBufferStart: this.#forgotten.isAlternate,
      ...(exit && { exit }),
    })
    if (!wanted.screen) return describe()
    // Drawing and describing happen in one step, so no chunk can get in between the screen and the
    // output listed beside it.
    const look = (screen: Screen): PtySnapshotReport => ({ screen: screen.draw(), ...describe() })
    const snapshot = await this.#screen.read(look).catch((err: unknown) => {
      log('could not draw the screen', err)
      return describe()
    })
    // While the screen was drawn so much came that the output no longer follows on it.
    return snapshot.screen && snapshot.screen.throughSeq + 1 < this.#output.first ? this.#snapshot(wanted) : snapshot
  }

  #describeOutput(heldThrough: number): Pick<PtySnapshotReport, 'output' | 'outputHwm' | 'outputStartSeq'> {
    const { first, last } = this.#output
    const output: OutputChunk[] = []
    // With chunks 5 to 9 kept and 7 held by the back end, only 8 and 9 are sent. If it holds all
    // of them, the list is empty and the start is given as 10.
    for (let seq = Math.max(first, heldThrough + 1); seq <= last; seq += 1) {
      output.push({ seq, b64: this.#output.get(seq)!.toString('base64') })
    }
    return { output, outputHwm: last, outputStartSeq: output.length > 0 ? first : last + 1 }
  }

  async #describeExit(exit: PtyExit, { exitScreen }: PtyAttachCommand): Promise<PtyExit> {
    if (!exitScreen) return exit
    const describe = (screen: Screen): PtyExit => ({
      ...exit,
      screen: screen.draw(),
      text: screen.readText(Infinity),
      lines: screen.readLines(Infinity),
    })
    // If the screen can't be read, the exit is still told, with its code and signal but without
    // the last text.
    return this.#screen.read(describe).catch((err: unknown) => {
      log('could not draw the last screen', err)
      return exit
    })
  }
}
