import { StringDecoder } from 'node:string_decoder'
import type { OutputChunk, PtyExit, PtySnapshotReport } from '#common/orbiter/frames.ts'
import type { ScreenModel } from '#common/orbiter/screens.ts'
import { TerminalQueryResponder, type QueryResponderOptions } from '../pty/query-responder.ts'
import type { EmulatorSize } from '../screens/emulator.ts'
import { enterAlternateScreen, EvictedStateTracker } from '../screens/evicted-state.ts'
import { filterReplay } from '../views/replay-filter.ts'
import type { HostedTerminal } from './hosted-terminal.ts'

/** Resets the terminals that show the former output. */
const resetPrefix = '\x1bc'
/** A long replay is cut into slices of this length, so that its readers can keep up. */
const replaySliceUnits = 65_536

export interface HostedOutputOptions {
  colours?: QueryResponderOptions['colours']
  /** Called when the program had ended already when the output was shown. */
  noteExit: (exit: PtyExit, screen: ScreenModel | undefined) => void
  /**
   * Called when a drawn screen was shown that lacks what only the program knows, so that the program must draw anew.
   */
  oweRepaint: () => void
}

export interface SnapshotOrigin {
  /** Whether the snapshot came in the middle of live output. */
  isLive?: boolean
  /** Whether the program runs since before this back end, which has seen none of its output. */
  isRestored?: boolean
}

/** Reads the output of a hosted terminal, each piece once and in order, and passes it on as text. */
export class HostedOutput {
  /** The number of the last output that was read. */
  lastOutputSeq = 0
  /** The first output that went into the screen which was shown last. */
  knownSinceSeq = 1
  /** Up to this output, programs have got the answers to their questions. */
  #answeredOutputSeq = 0
  #decoder = new StringDecoder('utf8')
  readonly #terminal: HostedTerminal
  readonly #responder: TerminalQueryResponder
  readonly #options: HostedOutputOptions

  constructor(terminal: HostedTerminal, options: HostedOutputOptions) {
    this.#terminal = terminal
    this.#options = options
    this.#responder = new TerminalQueryResponder({
      size: () => ({ cols: terminal.cols, rows: terminal.rows }),
      answersProgramStatus: true,
      colours: options.colours,
    })
  }

  get isAltScreen(): boolean {
    return this.#responder.isAltScreen
  }

  /** Passes on a piece of live output. One that is shown again is added to `replayed` instead. */
  acceptChunk({ seq, b64 }: OutputChunk, replayed?: string[]): void {
    const terminal = this.#terminal
    if (terminal.agentGone || seq <= this.lastOutputSeq) return
    if (seq !== this.lastOutputSeq + 1) throw new Error('Terminal output sequence gap')
    this.lastOutputSeq = seq
    const text = this.#decoder.write(Buffer.from(b64, 'base64'))
    if (text === '') return
    terminal.lastActiveAt = new Date().toISOString()
    // A view is shown old output without its questions.
    const answer = this.#responder.scan(text, terminal.viewAttached && !replayed)
    if (replayed) replayed.push(text)
    else terminal.callbacks.onData(terminal.id, text, { throughSeq: seq, single: true })
    this.#answer(seq, answer)
  }

  /** Shows the part of a snapshot that wasn't read yet. */
  async acceptSnapshot(snapshot: PtySnapshotReport, { isLive = false, isRestored = false }: SnapshotOrigin = {}) {
    const { output, outputHwm, screen, covered, exit } = snapshot
    const first = output[0]?.seq ?? outputHwm + 1
    const reached = this.lastOutputSeq
    // An earlier back end has answered what was asked before.
    if (isRestored) this.#answeredOutputSeq = snapshot.inputSeenOutputSeq ?? outputHwm

    if (screen && (covered || first > reached + 1)) {
      const modes = this.#beginAt(covered ? reached + 1 : first, snapshot)
      const cover = covered && this.acceptLeanCover(covered, screen, reached)
      const [before, after]: [string[], string[]] = [[], []]
      for (const chunk of output) this.acceptChunk(chunk, chunk.seq <= screen.throughSeq ? before : after)
      this.lastOutputSeq = outputHwm
      const replaced = covered ? cover : before.join('')
      modes.scan(replaced ?? '')
      return this.emitScreenReplay(screen, { modes, replaced, after, snapshot, isResync: reached > 0, isLive })
    }

    const isReset = isRestored || first > reached + 1
    if (isReset) this.#beginAt(first, snapshot)
    const texts: string[] = []
    for (const chunk of output) this.acceptChunk(chunk, texts)
    this.emitReplay(texts, { isReset, snapshot })
    if (exit) this.#options.noteExit(exit, screen)
  }

  /**
   * Reads output that a drawn screen replaces, and of which only some pieces were kept. Answers its text, unless the
   * screen is older than what was read before.
   */
  acceptLeanCover(covered: readonly OutputChunk[], screen: ScreenModel, reached: number): string | undefined {
    const texts: string[] = []
    const read = (seq: number, text: string) => {
      this.lastOutputSeq = seq
      texts.push(text)
      this.#answer(seq, this.#responder.scan(text, false))
    }
    const decoder = new StringDecoder('utf8')
    for (const { seq, b64 } of covered) read(seq, decoder.write(Buffer.from(b64, 'base64')))
    // The first half of a character at its end belongs to the next piece.
    this.#decoder = new StringDecoder('utf8')
    read(screen.throughSeq, this.#decoder.write(Buffer.from(screen.continuationB64, 'base64')))
    if (screen.throughSeq < reached) return undefined
    this.#terminal.lastActiveAt = new Date().toISOString()
    return texts.join('')
  }

  /**
   * Shows output again as it was printed. After a reset it begins in the middle, with the state that the terminal had
   * there.
   */
  emitReplay(
    replayed: readonly string[],
    { isReset, snapshot, geometry }: { isReset: boolean; snapshot: PtySnapshotReport; geometry?: EmulatorSize },
  ): void {
    const { id, callbacks } = this.#terminal
    const { altAtBufferStart = false, restoreAtBufferStart, outputHwm, statusReport = [] } = snapshot
    const text = filterReplay(replayed.join(''))
    const superseded = statusReport.join('')
    let restorePrefix = ''
    if (isReset) {
      callbacks.onOutputReset(id, altAtBufferStart, false, geometry)
      restorePrefix = restoreAtBufferStart ?? (altAtBufferStart ? enterAlternateScreen : '')
    }
    if (text === '' && restorePrefix === '') {
      if (superseded) callbacks.onSupersededOutput(id, superseded)
      return
    }
    const leadIn = isReset ? resetPrefix + restorePrefix : ''
    const marker = { throughSeq: outputHwm, single: false }
    if (superseded && text) {
      callbacks.onData(id, leadIn)
      callbacks.onSupersededOutput(id, superseded)
      callbacks.onData(id, text, marker)
    } else {
      callbacks.onData(id, leadIn + text, marker)
      if (superseded) callbacks.onSupersededOutput(id, superseded)
    }
  }

  /** Shows a drawn screen in place of the output that led to it, and then the output after it. */
  async emitScreenReplay(
    screen: ScreenModel,
    {
      modes,
      replaced,
      after,
      snapshot,
      isResync,
      isLive,
    }: {
      /** What the replaced output did to the terminal apart from its text, such as switching modes. */
      modes: EvictedStateTracker
      replaced?: string | undefined
      after: readonly string[]
      snapshot: PtySnapshotReport
      isResync: boolean
      isLive: boolean
    },
  ): Promise<void> {
    const terminal = this.#terminal
    const { id, callbacks } = terminal
    const { cols, rows, rendered, sinceSeq } = screen
    const { outputHwm, statusReport = [], exit } = snapshot
    // What follows brings the rest of a character at its end.
    const continuation = new StringDecoder('utf8').write(Buffer.from(screen.continuationB64, 'base64'))
    const texts = after.join('')

    callbacks.onOutputReset(id, false, isResync, isResync ? { cols, rows } : undefined)
    callbacks.onData(id, resetPrefix, undefined, true)
    if (statusReport.length > 0) callbacks.onSupersededOutput(id, statusReport.join(''))
    const superseded = (replaced ?? continuation) + texts
    if (superseded) callbacks.onSupersededOutput(id, superseded)

    const shown = rendered + modes.screenRestore() + filterReplay(continuation + texts)
    this.knownSinceSeq = sinceSeq
    let isWhole = true
    for (let from = 0; from < shown.length || from === 0;) {
      if (from > 0) {
        await callbacks.whenOutputParsed(id)
        isWhole = !terminal.closing && !terminal.agentGone
        if (!isWhole) break
      }
      const to = endOfSlice(shown, from)
      const isLast = to >= shown.length
      callbacks.onData(id, shown.slice(from, to), isLast ? { throughSeq: outputHwm, single: false } : undefined, true)
      from = to
    }
    if (isResync) callbacks.onOutputResynced(id)
    if (exit) this.#options.noteExit(exit, screen.throughSeq === outputHwm ? screen : undefined)
    else if (isWhole && (isLive || sinceSeq > 1)) this.#options.oweRepaint()
  }

  /**
   * Begins the output at a number, because everything before it is lost. Answers what is known of the terminal's state
   * there.
   */
  #beginAt(seq: number, { restoreAtBufferStart = '' }: PtySnapshotReport): EvictedStateTracker {
    this.lastOutputSeq = Math.max(this.lastOutputSeq, seq - 1)
    this.knownSinceSeq = Math.max(this.knownSinceSeq, seq)
    this.#decoder = new StringDecoder('utf8')
    this.#responder.scan(resetPrefix + restoreAtBufferStart, false)
    const modes = new EvictedStateTracker()
    modes.scan(restoreAtBufferStart)
    return modes
  }

  /** Answers a program's question, unless it was answered when the output was read first. */
  #answer(seq: number, answer: string): void {
    if (!answer || seq <= this.#answeredOutputSeq) return
    this.#answeredOutputSeq = seq
    this.#terminal.write(answer)
  }
}

/** The end of a slice, which never lies between the two halves of a character. */
function endOfSlice(text: string, from: number): number {
  const to = from + replaySliceUnits
  const isHalf = to < text.length && /[\uD800-\uDBFF]/.test(text[to - 1]!)
  return isHalf ? to - 1 : to
}
