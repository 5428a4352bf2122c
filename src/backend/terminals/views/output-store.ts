import { randomUUID } from 'node:crypto'
import type { TerminalLinesRequest, TerminalLinesResult } from '#common/terminal/lines.ts'
import type { ReplayCursor, TerminalOutputFrame, TerminalReplay } from '#common/terminal/views.ts'
import type { EmulatorSize } from '../screens/emulator.ts'
import { mirrorLinesResult, selectLines } from '../screens/line-results.ts'
import type { MirrorLines, ScreenMirror, ScreenMirrorFactory, ScreenSnapshot } from '../screens/screen-mirror.ts'
import type { OutputSource } from './protocol-state.ts'
import { filterReplay, questionsToView } from './replay-filter.ts'
import { StoredOutput, textOf } from './stored-output.ts'
import type { HostExitScreen, HostScreen } from './terminal.ts'

export interface MirrorConfig {
  factory: ScreenMirrorFactory
  geometry: () => EmulatorSize
  /** Whether to follow the screen all the time, and not only while someone reads the terminal's text. */
  followsScreen: () => boolean
}

export interface ReplayGeometry extends EmulatorSize {
  controlViewId?: string
}

export interface ReplayOptions {
  /** The most output to serve, when the view can fetch the rest later. */
  tailBytes?: number
  hold?: boolean
  screen?: HostScreen
  onRingReset?: (truncated: boolean) => void
  viewId?: string
}

type Snapshot = Pick<ScreenSnapshot, 'throughSeq' | 'cols' | 'rows' | 'screen' | 'pendingEscape'>

const textMirrorIdleMs = 30_000
const textMirrorAllowanceUnits = 8 * 1024 * 1024

/**
 * The recent output of one terminal, in numbered pieces, and its last screen. A view that attaches gets what it has
 * missed, or the whole screen when that is no longer stored.
 */
export class TerminalOutputStore {
  readonly #terminalId: string
  readonly #incarnation: string
  readonly #output: StoredOutput
  readonly #mirrors: MirrorConfig | undefined

  #epoch = randomUUID()
  #epochStartSeq = 0
  /** The size of the screen that the epoch began by drawing. */
  #paintedAt: EmulatorSize | undefined

  #screen: { mirror: ScreenMirror; startSeq: number } | undefined
  #text: { mirror: ScreenMirror; startSeq: number; firstLine: number; idle?: NodeJS.Timeout } | undefined
  #textHolders = 0
  /** The numbers of the lines that the last text mirror had served, so that readers' marks outlive it. */
  #servedText: { startSeq: number; firstLine: number; end: number } | undefined
  #isRetired = false
  #frozen: (Snapshot & { isFromHost: boolean }) | undefined
  #frozenText: MirrorLines | undefined

  constructor({
    terminalId,
    incarnation,
    capacityBytes,
    mirrors,
  }: {
    terminalId: string
    incarnation: string
    capacityBytes: number
    mirrors?: MirrorConfig
  }) {
    this.#terminalId = terminalId
    this.#incarnation = incarnation
    this.#output = new StoredOutput(capacityBytes)
    this.#mirrors = mirrors
    this.#followScreen()
  }

  append(data: string, source?: OutputSource, answeringViewId?: string): TerminalOutputFrame | undefined {
    if (data === '') return undefined
    const seq = this.#output.append(data, source, answeringViewId)
    this.#frozen = undefined
    this.#frozenText = undefined
    this.#screen?.mirror.write(seq, data)
    if (this.#text) {
      this.#fit(this.#text.mirror)
      this.#text.mirror.write(seq, data)
    }
    return this.#frame({ fromSeq: seq, data })
  }

  /** Begins a new epoch, whose output starts in the given state. */
  reset(startState = '', paintedAt?: EmulatorSize): void {
    this.#output.clear(startState, { repaints: paintedAt !== undefined })
    this.#paintedAt = paintedAt && { ...paintedAt }
    this.#epoch = randomUUID()
    this.#epochStartSeq = this.#output.throughSeq
    this.#frozen = undefined
    this.#frozenText = undefined
    this.#endTextMirror()
    this.#followScreen()
  }

  replay(cursor: ReplayCursor, geometry: ReplayGeometry, options: ReplayOptions = {}): TerminalReplay {
    const { afterSeq } = cursor
    const isReset = !this.isCurrent(cursor)
    const wasElsewhere = cursor.epoch !== undefined && cursor.epoch !== this.#epoch
    /** Whether the view has seen some output, but not all up to `start`. */
    const missesBefore = (start: number) => afterSeq !== undefined && (wasElsewhere || afterSeq < start)
    const answer = (replay: Pick<TerminalReplay, 'data'> & Partial<TerminalReplay>): TerminalReplay => ({
      ...this.#frame({ fromSeq: this.#output.first, data: replay.data }),
      restorePrefix: '',
      reset: true,
      truncated: false,
      ...geometry,
      ...replay,
      data: this.#ask(replay.data, afterSeq, options.viewId),
    })

    if (isReset) {
      const drawn = options.screen && this.#joinHostScreen(options.screen, geometry)
      const fits = options.tailBytes === undefined || (drawn && Buffer.byteLength(drawn) <= options.tailBytes)
      if (drawn && fits) return answer({ data: drawn, truncated: missesBefore(this.#epochStartSeq) })
      const mirrored = this.#mirroredReplay(geometry)
      if (mirrored) return answer({ data: mirrored.data, truncated: missesBefore(mirrored.startSeq) })
    }

    const after = isReset ? this.#output.first - 1 : afterSeq!
    const cut = options.tailBytes === undefined ? undefined : this.#output.tailCut(after, options.tailBytes)
    if (cut) {
      return answer({
        fromSeq: cut.after + 1,
        data: this.#textAfter(cut.after),
        restorePrefix: cut.restorePrefix,
        truncated: afterSeq !== undefined,
        ...(options.hold && { tail: true }),
      })
    }
    if (isReset && !this.servesWholeEpoch(geometry)) options.onRingReset?.(this.#output.first > this.#epochStartSeq + 1)
    return answer({
      fromSeq: after + 1,
      data: this.#textAfter(after),
      restorePrefix: isReset ? this.#output.restoreSequence() : '',
      reset: isReset,
      truncated: missesBefore(this.#output.first - 1),
    })
  }

  /** Whether all output after the cursor is stored. */
  isCurrent({ epoch, afterSeq }: ReplayCursor): boolean {
    return (
      epoch === this.#epoch &&
      afterSeq !== undefined &&
      afterSeq >= this.#output.first - 1 &&
      afterSeq <= this.#output.throughSeq
    )
  }

  /** Whether the kept output began with a whole screen of this size, so that it also draws every later one. */
  servesWholeEpoch({ cols, rows }: EmulatorSize): boolean {
    const isWhole = this.#output.first === this.#epochStartSeq + 1
    return isWhole && this.#paintedAt?.cols === cols && this.#paintedAt.rows === rows
  }

  /** Reads lines; undefined when no mirror follows the terminal's text and none may be started. */
  async readText(
    request: TerminalLinesRequest,
    { startMirror = false }: { startMirror?: boolean } = {},
  ): Promise<TerminalLinesResult | undefined> {
    if (this.#isRetired && (this.#frozenText || !this.#screen)) {
      return this.#frozenText && readFrozen(this.#frozenText, request)
    }
    const screen = this.#screen?.mirror.stale ? undefined : this.#screen?.mirror
    if (!screen && startMirror) this.#startTextMirror()
    const mirror = screen ?? this.#text?.mirror
    if (!mirror) return undefined
    this.#fit(mirror)
    await mirror.whenParsed()
    const isCurrent = mirror === this.#screen?.mirror || mirror === this.#text?.mirror
    if (!isCurrent || mirror.stale) return undefined
    const read = mirror.readMirrorLines(selectLines(request))
    if (this.#text?.mirror === mirror) {
      this.#servedText = { startSeq: this.#text.startSeq, firstLine: this.#text.firstLine, end: read.end }
      this.#awaitIdleText()
    }
    return mirrorLinesResult(read, request)
  }

  /** Keeps the text mirror running while nobody reads. Answers a function that ends this. */
  holdText(): () => void {
    this.#textHolders++
    clearTimeout(this.#text?.idle)
    let isHeld = true
    return () => {
      if (isHeld) this.#textHolders--
      isHeld = false
      this.#awaitIdleText()
    }
  }

  /** Stores the last screen and text of an exited terminal. No mirror runs afterwards. */
  async freezeMirror(exitScreen?: HostExitScreen, geometry?: EmulatorSize): Promise<void> {
    const wasRetired = this.#isRetired
    this.#isRetired = true
    const { screen, text } = exitScreen ?? {}
    if (screen && geometry && !wasRetired) {
      const { rendered, continuation } = screen
      this.#frozen = {
        throughSeq: this.#output.throughSeq,
        cols: geometry.cols,
        rows: geometry.rows,
        screen: rendered,
        pendingEscape: continuation,
        isFromHost: true,
      }
    }
    if (text && !this.#servedText && !this.#text) this.#frozenText ??= linesOfText(text)

    const mirror = this.#screen?.mirror ?? this.#text?.mirror
    if (mirror) {
      this.#fit(mirror)
      // Output may still arrive while the mirror catches up.
      do await mirror.whenParsed()
      while (!mirror.stale && mirror.parsedThroughSeq < this.#output.throughSeq && this.#isFollowing(mirror))
      if (!this.#isFollowing(mirror)) return
      const snapshot = this.#screen?.mirror === mirror ? mirror.snapshot() : undefined
      if (snapshot) this.#frozen ??= { ...snapshot, isFromHost: false }
      if (!mirror.stale) this.#frozenText ??= mirror.readMirrorLines(({ first, end }) => ({ from: first, to: end }))
    }
    this.#endTextMirror()
    this.#endScreenMirror()
  }

  dispose(): void {
    this.#isRetired = true
    this.#endTextMirror()
    this.#endScreenMirror()
    this.#output.clear('', { repaints: false })
  }

  #frame({ fromSeq, data }: { fromSeq: number; data: string }): TerminalOutputFrame {
    return {
      terminalId: this.#terminalId,
      incarnation: this.#incarnation,
      epoch: this.#epoch,
      fromSeq,
      throughSeq: this.#output.throughSeq,
      data,
    }
  }

  /**
   * Adds the questions that a view has never read, because it was behind or its connection broke. Their programs still
   * wait for an answer.
   */
  #ask(data: string, afterSeq: number | undefined, viewId: string | undefined): string {
    if (afterSeq === undefined || viewId === undefined) return data
    const unread = this.#output.all().filter((chunk) => chunk.seq > afterSeq && chunk.answeringViewId === viewId)
    const questions = questionsToView(textOf(unread))
    if (!questions) return data
    // They can't stand within the sequence that the output ends in.
    const { openSequence } = this.#output
    const end = data.endsWith(openSequence) ? data.length - openSequence.length : 0
    return data.slice(0, end) + questions + data.slice(end)
  }

  #textAfter(seq: number): string {
    return filterReplay(textOf(this.#output.after(seq)))
  }

  #mirroredReplay(geometry: EmulatorSize): { data: string; startSeq: number } | undefined {
    const snapshot = this.#frozen ?? this.#liveSnapshot()
    if (!snapshot || snapshot.cols !== geometry.cols || snapshot.rows !== geometry.rows) return undefined
    const { throughSeq, screen, pendingEscape } = snapshot
    if (throughSeq < Math.max(this.#epochStartSeq, this.#output.first - 1)) return undefined
    return {
      data: screen + filterReplay(pendingEscape + textOf(this.#output.after(throughSeq))),
      startSeq: this.#frozen?.isFromHost || !this.#screen ? this.#epochStartSeq : this.#screen.startSeq,
    }
  }

  #liveSnapshot(): Snapshot | undefined {
    if (!this.#screen) return undefined
    if (this.#screen.mirror.stale) {
      // Too late for this view; the next one gets a screen again.
      this.#followScreen()
      return undefined
    }
    this.#fit(this.#screen.mirror)
    return this.#screen.mirror.snapshot()
  }

  /** Joins the host's screen with the stored output after it. */
  #joinHostScreen(screen: HostScreen, { cols, rows }: EmulatorSize): string | undefined {
    if (screen.cols !== cols || screen.rows !== rows) return undefined
    const kept = this.#output.all()
    // A piece without a position belongs to the next one that has it.
    const last = kept.findLastIndex(({ source }) => source !== undefined && source.throughSeq <= screen.throughSeq)
    const shown = last === -1 ? this.#output.evictedSourceSeq : kept[last]!.source!.throughSeq
    if (shown !== screen.throughSeq) return undefined
    const state = this.#output.startState()
    for (const { data } of kept.slice(0, last + 1)) state.scan(data)
    return screen.rendered + state.screenRestore() + filterReplay(screen.continuation + textOf(kept.slice(last + 1)))
  }

  /** Starts a mirror that has read all stored output. */
  #mirrorOfKept(firstLine: number, maxBacklogUnits?: number): ScreenMirror | undefined {
    if (!this.#mirrors) return undefined
    const mirror = this.#mirrors.factory({
      ...this.#mirrors.geometry(),
      startSeq: this.#output.first - 1,
      seed: this.#output.restoreSequence(),
      firstLine,
      ...(maxBacklogUnits !== undefined && { maxBacklogUnits }),
    })
    for (const { seq, data } of this.#output.all()) mirror.write(seq, data)
    return mirror
  }

  #followScreen(): void {
    this.#endScreenMirror()
    if (this.#isRetired || !this.#mirrors?.followsScreen()) return
    const mirror = this.#mirrorOfKept(this.#firstLine)
    if (mirror) this.#screen = { mirror, startSeq: this.#output.first - 1 }
  }

  #startTextMirror(): void {
    if (this.#isRetired || (this.#text && !this.#text.mirror.stale)) return
    this.#endTextMirror()
    const startSeq = this.#output.first - 1
    const served = this.#servedText
    // Built from the same output again, lines get the numbers that readers know; else they come after what was served.
    const firstLine = served?.startSeq === startSeq ? served.firstLine : Math.max(served?.end ?? 0, this.#firstLine)
    const keptUnits = this.#output.all().reduce((sum, { data }) => sum + data.length, 0)
    const mirror = this.#mirrorOfKept(firstLine, keptUnits + textMirrorAllowanceUnits)
    if (mirror) this.#text = { mirror, startSeq, firstLine }
  }

  /** The number of the first line. 1 tells readers that earlier lines are missing. */
  get #firstLine(): number {
    return this.#output.first > this.#epochStartSeq + 1 ? 1 : 0
  }

  #awaitIdleText(): void {
    if (!this.#text) return
    clearTimeout(this.#text.idle)
    if (this.#textHolders === 0) this.#text.idle = setTimeout(() => this.#endTextMirror(), textMirrorIdleMs).unref()
  }

  #fit(mirror: ScreenMirror): void {
    const size = this.#mirrors?.geometry()
    if (size) mirror.resize(size.cols, size.rows)
  }

  #isFollowing(mirror: ScreenMirror): boolean {
    return mirror === this.#screen?.mirror || mirror === this.#text?.mirror
  }

  #endScreenMirror(): void {
    this.#screen?.mirror.dispose()
    this.#screen = undefined
  }

  #endTextMirror(): void {
    clearTimeout(this.#text?.idle)
    this.#text?.mirror.dispose()
    this.#text = undefined
  }
}

function readFrozen(frozen: MirrorLines, request: TerminalLinesRequest): TerminalLinesResult {
  const { from, to } = selectLines(request)(frozen)
  const start = Math.min(Math.max(from, frozen.first), frozen.end)
  const lines = frozen.lines.slice(start - frozen.first, Math.max(0, to - frozen.first))
  return mirrorLinesResult({ ...frozen, from: start, lines }, request)
}

function linesOfText({ text, truncated }: { text: string; truncated?: boolean }): MirrorLines {
  const lines = text.split('\n')
  const first = truncated ? 1 : 0
  const end = first + lines.length
  return {
    mirrorId: '',
    screen: 'normal',
    first,
    end,
    mutableFrom: end,
    from: first,
    lines,
    alternate: [],
    open: false,
    eraseSeq: 0,
    erasures: [],
  }
}
