import type { TerminalOutputFrame, TerminalReplay } from '#common/terminal/views.ts'

/** The position of the last output that a view's widget has shown. */
export interface TerminalViewCursor {
  /** The process that wrote the output; missing for a parked widget, whose process isn't known. */
  incarnation?: string
  epoch: string
  throughSeq: number
}

export interface SequencerCallbacks {
  /**
   * Writes the first output after an attach. `text` is all of it, with the frames that came before the answer. Call
   * `parsed` when the widget has read it.
   */
  snapshot(replay: TerminalReplay, text: string, parsed: () => void): void
  live(data: string, parsed: () => void): void
  /** Output is missing, or there is more than the widget can take. The view has to attach again from its cursor. */
  failed(reason: 'gap' | 'overflow'): void
}

/** The escape sequence that resets a terminal. */
const resetSequence = '\x1bc'

/** Waiting frames are joined up to this length, which a widget reads in a few milliseconds. */
const pieceUnits = 32 * 1024

/**
 * Orders the output of one attach: first the replay, then each live frame once. It ends at the first gap, or when the
 * widget is too far behind; a new sequencer then continues from its cursor. What the widget has been given can't be
 * taken back, so it gets the next piece only when it has read the last one. What still waits at the end is dropped: a
 * slow page then shows the newest output instead of everything before it.
 */
export class TerminalOutputSequencer {
  readonly #terminalId: string
  readonly #maxBufferedBytes: number
  readonly #callbacks: SequencerCallbacks
  /** Frames that came before the replay. */
  #early: TerminalOutputFrame[] = []
  #earlyUnits = 0
  /** The position of the last output that the widget was given. */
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

  /**
   * Keeps a frame that came before the replay. When there are too many, the oldest are dropped, which is noticed as a
   * gap after the replay.
   */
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

  /** The position of the last output that has arrived. */
  get #reached(): Required<TerminalViewCursor> {
    const last = this.#waiting.at(-1)
    return last ? cursorAfter(last) : this.#cursor!
  }

  /** Whether a frame holds new output. The numbers of a process keep rising across epochs, so they alone decide. */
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
