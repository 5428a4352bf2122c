import type { TerminalOutputFrame, TerminalReplay } from '#common/terminal/views.ts'

/** The last output that a view has shown. */
export interface TerminalViewCursor {
  /** Missing when the widget comes from the pool: it belongs to whatever ran then. */
  incarnation?: string
  epoch: string
  throughSeq: number
}

export interface SequencerCallbacks {
  /** `text` is all that is to be written, with the output that came before the answer to the attach. */
  snapshot(replay: TerminalReplay, text: string): void
  /** `parsed` is to be called when the widget has shown it. */
  live(data: string, parsed: () => void): void
  /** What follows is missing, or more than the widget can take: the view attaches again from the cursor. */
  failed(reason: 'gap' | 'overflow'): void
}

/** As a program clears its terminal. */
const resetSequence = '\x1bc'

/**
 * Puts the output of one attach in order: first the replay, then every live frame once. It ends with the first frame that
 * does not follow, and when the widget is too far behind; a new one then goes on from its cursor.
 */
export class TerminalOutputSequencer {
  readonly #terminalId: string
  readonly #maxBufferedBytes: number
  readonly #callbacks: SequencerCallbacks
  /** Frames that came before the replay. */
  #early: TerminalOutputFrame[] = []
  #earlyUnits = 0
  #cursor: Required<TerminalViewCursor> | undefined
  #unparsed = 0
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
      isWhole = this.#advance(frame)
      if (!isWhole) break
      texts.push(frame.data)
    }
    this.#callbacks.snapshot(replay, texts.join(''))
    if (!isWhole) this.#fail('gap')
  }

  receive(frame: TerminalOutputFrame): void {
    if (this.#isOver || frame.terminalId !== this.#terminalId) return
    if (!this.#cursor) return this.#keepEarly(frame)
    if (!this.#isNew(frame)) return
    const { length } = frame.data
    if (this.#unparsed + length > this.#maxBufferedBytes && this.#unparsed > 0) return this.#fail('overflow')
    if (!this.#advance(frame)) return this.#fail('gap')
    this.#unparsed += length
    this.#callbacks.live(frame.data, () => (this.#unparsed -= length))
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
  }

  /** The numbers of a process rise from one epoch to the next, so they alone tell what was shown. */
  #isNew({ incarnation, throughSeq }: TerminalOutputFrame): boolean {
    return incarnation === this.#cursor!.incarnation && throughSeq > this.#cursor!.throughSeq
  }

  #advance({ incarnation, epoch, fromSeq, throughSeq }: TerminalOutputFrame): boolean {
    if (fromSeq !== this.#cursor!.throughSeq + 1) return false
    this.#cursor = { incarnation, epoch, throughSeq }
    return true
  }

  #fail(reason: 'gap' | 'overflow'): void {
    this.dispose()
    this.#callbacks.failed(reason)
  }
}
