import type { TerminalOutputFrame, TerminalReplay } from '#common/terminal/views.ts'

/** The last output that a view's widget was given. */
export interface TerminalViewCursor {
  /** Missing when the widget comes from the pool: it belongs to whatever ran then. */
  incarnation?: string
  epoch: string
  throughSeq: number
}

export interface SequencerCallbacks {
  /**
   * `text` is all that is to be written, with the output that came before the answer to the attach. `parsed` is to be
   * called when the widget has taken it in.
   */
  snapshot(replay: TerminalReplay, text: string, parsed: () => void): void
  live(data: string, parsed: () => void): void
  /** What follows is missing, or more than the widget can take: the view attaches again from the cursor. */
  failed(reason: 'gap' | 'overflow'): void
}

/** As a program clears its terminal. */
const resetSequence = '\x1bc'

/** Frames that wait are joined up to this length, which takes a widget a few milliseconds. */
const pieceUnits = 32 * 1024

/**
 * Puts the output of one attach in order: first the replay, then every live frame once. It ends with the first frame that
 * does not follow, and when the widget is too far behind; a new one then goes on from its cursor.
 *
 * What the widget was given can't be taken back, so it gets the next piece when it is through with the last. Whatever
 * waits is dropped at the end: a slow page then shows the newest output, and not first all that came before.
 */
export class TerminalOutputSequencer {
  readonly #terminalId: string
  readonly #maxBufferedBytes: number
  readonly #callbacks: SequencerCallbacks
  /** Frames that came before the replay. */
  #early: TerminalOutputFrame[] = []
  #earlyUnits = 0
  /** The last output that the widget was given. */
  #cursor: Required<TerminalViewCursor> | undefined
  #waiting: TerminalOutputFrame[] = []
  #waitingUnits = 0
  #isWidgetBusy = false
  #isOver = false

  constructor(terminalId: string, maxBufferedBytes: number, callbacks: SequencerCallbacks) {
    this.#terminalId = terminalId
    this.#maxBufferedBytes = maxBufferedBytes
    this.#callbacks = callbacks
  }

  get cursor(): Required<TerminalViewCursor> | undefined {
    return this.#cursor
  }

  accept(replay: TerminalReplay): void {
    if (this.#isOver || this.#cursor) return
    const { incarnation, epoch, throughSeq, reset, restorePrefix, data } = replay
    this.#cursor = { incarnation, epoch, throughSeq }
    const early = this.#early
    this.#early = []
    const texts = [reset ? resetSequence : '', restorePrefix, data]
    let isWhole = true
    for (const frame of early) {
      if (!this.#isNew(frame)) continue
      isWhole = this.#follows(frame)
      if (!isWhole) break
      this.#cursor = cursorAfter(frame)
      texts.push(frame.data)
    }
    this.#isWidgetBusy = true
    this.#callbacks.snapshot(replay, texts.join(''), this.#parsed)
    if (!isWhole) this.#fail('gap')
  }

  receive(frame: TerminalOutputFrame): void {
    if (this.#isOver || frame.terminalId !== this.#terminalId) return
    if (!this.#cursor) return this.#keepEarly(frame)
    if (!this.#isNew(frame)) return
    if (!this.#follows(frame)) return this.#fail('gap')
    const { length } = frame.data
    if (this.#waitingUnits + length > this.#maxBufferedBytes && this.#waitingUnits > 0) return this.#fail('overflow')
    this.#waiting.push(frame)
    this.#waitingUnits += length
    if (!this.#isWidgetBusy) this.#giveNext()
  }

  /** Too many are left out, which shows as a gap behind the replay. */
  #keepEarly(frame: TerminalOutputFrame): void {
    this.#earlyUnits += frame.data.length
    if (this.#earlyUnits > this.#maxBufferedBytes) this.#early = []
    else this.#early.push(frame)
  }

  dispose(): void {
    this.#isOver = true
    this.#early = []
    this.#waiting = []
  }

  #parsed = () => {
    this.#isWidgetBusy = false
    this.#giveNext()
  }

  #giveNext(): void {
    if (this.#waiting.length === 0) return
    let count = 0
    let units = 0
    do units += this.#waiting[count++]!.data.length
    while (count < this.#waiting.length && units + this.#waiting[count]!.data.length <= pieceUnits)
    const piece = this.#waiting.splice(0, count)
    this.#waitingUnits -= units
    this.#cursor = cursorAfter(piece.at(-1)!)
    this.#isWidgetBusy = true
    this.#callbacks.live(piece.map(({ data }) => data).join(''), this.#parsed)
  }

  /** The last output that has arrived. */
  get #reached(): Required<TerminalViewCursor> {
    const last = this.#waiting.at(-1)
    return last ? cursorAfter(last) : this.#cursor!
  }

  /** The numbers of a process rise from one epoch to the next, so they alone tell what was shown. */
  #isNew({ incarnation, throughSeq }: TerminalOutputFrame): boolean {
    return incarnation === this.#reached.incarnation && throughSeq > this.#reached.throughSeq
  }

  #follows({ fromSeq }: TerminalOutputFrame): boolean {
    return fromSeq === this.#reached.throughSeq + 1
  }

  #fail(reason: 'gap' | 'overflow'): void {
    this.dispose()
    this.#callbacks.failed(reason)
  }
}

const cursorAfter = ({ incarnation, epoch, throughSeq }: TerminalOutputFrame) => ({ incarnation, epoch, throughSeq })
