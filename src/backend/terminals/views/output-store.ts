import { randomUUID } from 'node:crypto'
import type { TerminalLinesRequest, TerminalLinesResult } from '#common/terminal/lines.ts'
import type { ReplayCursor, TerminalOutputFrame, TerminalReplay } from '#common/terminal/views.ts'
import type { EmulatorSize } from '../screens/emulator.ts'
import { openSequenceOf } from '../screens/escape-sequences.ts'
import { EvictedStateTracker } from '../screens/evicted-state.ts'
import { mirrorLinesResult, selectLines } from '../screens/line-results.ts'
import type { MirrorLines, ScreenMirror, ScreenMirrorFactory, ScreenSnapshot } from '../screens/screen-mirror.ts'
import type { OutputSource } from './protocol-state.ts'
import { filterReplay, questionsToView } from './replay-filter.ts'
import type { HostExitScreen, HostScreen } from './terminal.ts'

interface OutputChunk {
  seq: number
  data: string
  bytes: number
  source?: OutputSource
  /** The view that was to answer the questions in this piece. */
  answeringViewId?: string
  /** Whether a fresh terminal may begin with the piece that follows. */
  isBoundary: boolean
}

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

/** After a reset, output that draws the screen anew doesn't replace older output, up to this many bytes. */
const maxRepaintBytes = 4_194_304
/**
 * How many pieces are kept. Each costs memory and time beside its bytes, and a spinner writes a few bytes at a time for
 * hours.
 */
const maxPieces = 32_768
/** Pieces that belong together are separated when they are longer than this. */
const maxGroupUnits = 1_048_576
const textMirrorIdleMs = 30_000
const textMirrorAllowanceUnits = 8 * 1024 * 1024

/**
 * The recent output of one terminal, in numbered pieces, and its last screen. A view that attaches gets what it has
 * missed, or the whole screen when that is no longer stored.
 */
export class TerminalOutputStore {
  readonly #terminalId: string
  readonly #incarnation: string
  readonly #capacityBytes: number
  readonly #mirrors: MirrorConfig | undefined

  #chunks: OutputChunk[] = []
  /** The index of the oldest piece. */
  #head = 0
  #bytes = 0
  #throughSeq = 0
  #epoch = randomUUID()
  #epochStartSeq = 0
  #openSequence = ''
  #isHeldBack = false
  #groupUnits = 0

  #repaint: { bytes: number; throughSeq: number } | undefined
  #paintedAt: EmulatorSize | undefined
  #headSourceSeq: number | undefined
  #evicted = new EvictedStateTracker()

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
    this.#capacityBytes = capacityBytes
    this.#mirrors = mirrors
    this.#followScreen()
  }

  get #first(): number {
    return this.#chunks[this.#head]?.seq ?? this.#throughSeq + 1
  }

  append(data: string, source?: OutputSource, answeringViewId?: string): TerminalOutputFrame | undefined {
    if (data === '') return undefined
    const seq = ++this.#throughSeq
    const bytes = Buffer.byteLength(data)
    const isBoundary = this.#endsWhole(data)
    this.#chunks.push({
      seq,
      data,
      bytes,
      isBoundary,
      ...(source && { source }),
      ...(answeringViewId && { answeringViewId }),
    })
    this.#bytes += bytes
    if (this.#repaint) {
      this.#repaint.bytes += bytes
      this.#repaint.throughSeq = seq
      if (this.#repaint.bytes > maxRepaintBytes) this.#repaint = undefined
    }
    this.#trim()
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
    this.#chunks = []
    this.#head = 0
    this.#bytes = 0
    this.#repaint = paintedAt && { bytes: 0, throughSeq: this.#throughSeq }
    this.#paintedAt = paintedAt && { ...paintedAt }
    this.#epoch = randomUUID()
    this.#epochStartSeq = this.#throughSeq
    this.#headSourceSeq = undefined
    this.#openSequence = ''
    this.#isHeldBack = false
    this.#evicted = new EvictedStateTracker()
    this.#evicted.scan(startState)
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
      ...this.#frame({ fromSeq: this.#first, data: replay.data }),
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

    const from = isReset ? this.#head : this.#head + (afterSeq! + 1 - this.#first)
    const cut = options.tailBytes === undefined ? undefined : this.#tailCut(from, options.tailBytes)
    if (cut) {
      return answer({
        fromSeq: this.#chunks[cut.from]!.seq,
        data: this.#textFrom(cut.from),
        restorePrefix: cut.restorePrefix,
        truncated: afterSeq !== undefined,
        ...(options.hold && { tail: true }),
      })
    }
    if (isReset && !this.servesWholeEpoch(geometry)) options.onRingReset?.(this.#first > this.#epochStartSeq + 1)
    return answer({
      fromSeq: this.#chunks[from]?.seq ?? this.#throughSeq + 1,
      data: this.#textFrom(from),
      restorePrefix: isReset ? this.#evicted.restoreSequence() : '',
      reset: isReset,
      truncated: missesBefore(this.#first - 1),
    })
  }

  /** Whether all output after the cursor is stored. */
  isCurrent({ epoch, afterSeq }: ReplayCursor): boolean {
    return (
      epoch === this.#epoch && afterSeq !== undefined && afterSeq >= this.#first - 1 && afterSeq <= this.#throughSeq
    )
  }

  /** Whether the kept output began with a whole screen of this size, so that it also draws every later one. */
  servesWholeEpoch({ cols, rows }: EmulatorSize): boolean {
    const isWhole = this.#first === this.#epochStartSeq + 1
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
        throughSeq: this.#throughSeq,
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
      while (!mirror.stale && mirror.parsedThroughSeq < this.#throughSeq && this.#isFollowing(mirror))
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
    this.#chunks = []
    this.#head = 0
  }

  #frame({ fromSeq, data }: { fromSeq: number; data: string }): TerminalOutputFrame {
    return {
      terminalId: this.#terminalId,
      incarnation: this.#incarnation,
      epoch: this.#epoch,
      fromSeq,
      throughSeq: this.#throughSeq,
      data,
    }
  }

  /**
   * Adds the questions that a view has never read, because it was behind or its connection broke. Their programs still
   * wait for an answer.
   */
  #ask(data: string, afterSeq: number | undefined, viewId: string | undefined): string {
    if (afterSeq === undefined || viewId === undefined) return data
    const unread = this.#chunks
      .slice(this.#head)
      .filter((chunk) => chunk.seq > afterSeq && chunk.answeringViewId === viewId)
    const questions = questionsToView(textOf(unread))
    if (!questions) return data
    // They can't stand within the sequence that the output ends in.
    const end = data.endsWith(this.#openSequence) ? data.length - this.#openSequence.length : 0
    return data.slice(0, end) + questions + data.slice(end)
  }

  #textFrom(index: number): string {
    return filterReplay(textOf(this.#chunks.slice(index)))
  }

  /** Whether the output so far ends between two sequences, and not within a screen that is drawn at once. */
  #endsWhole(data: string): boolean {
    const text = this.#openSequence + data
    this.#openSequence = openSequenceOf(text)
    const [held, shown] = [text.lastIndexOf('\x1b[?2026h'), text.lastIndexOf('\x1b[?2026l')]
    if (held !== shown) this.#isHeldBack = held > shown
    this.#groupUnits += data.length
    const isWhole = (this.#openSequence === '' && !this.#isHeldBack) || this.#groupUnits > maxGroupUnits
    if (isWhole) this.#groupUnits = 0
    return isWhole
  }

  /** The index after the next pieces that can't be separated; undefined when the newest piece is one of them. */
  #cleanGroupEnd(from: number): number | undefined {
    const newest = this.#chunks.length - 1
    for (let index = from; index < newest; index++) if (this.#chunks[index]!.isBoundary) return index + 1
    return undefined
  }

  get #isOverfull(): boolean {
    const bytes = this.#bytes - (this.#repaint?.bytes ?? 0)
    return bytes > this.#capacityBytes || this.#chunks.length - this.#head > maxPieces
  }

  #trim(): void {
    while (this.#isOverfull) {
      const end = this.#cleanGroupEnd(this.#head)
      if (end === undefined) break
      for (const { seq, data, bytes, source } of this.#chunks.slice(this.#head, end)) {
        this.#bytes -= bytes
        if (this.#repaint && seq <= this.#repaint.throughSeq) this.#repaint.bytes -= bytes
        this.#evicted.scan(data)
        this.#headSourceSeq = source?.throughSeq ?? this.#headSourceSeq
      }
      this.#head = end
    }
    if (this.#head > this.#chunks.length / 2) {
      this.#chunks = this.#chunks.slice(this.#head)
      this.#head = 0
    }
  }

  /** Finds where to begin so that the rest fits, unless a program draws a whole screen there. */
  #tailCut(from: number, tailBytes: number): { from: number; restorePrefix: string } | undefined {
    const asked = this.#chunks.slice(from).reduce((sum, { bytes }) => sum + bytes, 0)
    if (asked <= tailBytes) return undefined
    const state = this.#evicted.fork()
    let rest = this.#bytes
    let cut = this.#head
    while (rest > tailBytes) {
      const end = this.#cleanGroupEnd(cut)
      if (end === undefined) break
      for (const { data, bytes } of this.#chunks.slice(cut, end)) {
        state.scan(data)
        rest -= bytes
      }
      cut = end
    }
    if (cut <= from || state.holdsInteractiveInput()) return undefined
    return { from: cut, restorePrefix: state.restoreSequence() }
  }

  #mirroredReplay(geometry: EmulatorSize): { data: string; startSeq: number } | undefined {
    const snapshot = this.#frozen ?? this.#liveSnapshot()
    if (!snapshot || snapshot.cols !== geometry.cols || snapshot.rows !== geometry.rows) return undefined
    const { throughSeq, screen, pendingEscape } = snapshot
    if (throughSeq < Math.max(this.#epochStartSeq, this.#first - 1)) return undefined
    const after = this.#chunks.slice(this.#head + (throughSeq + 1 - this.#first))
    return {
      data: screen + filterReplay(pendingEscape + textOf(after)),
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
    const kept = this.#chunks.slice(this.#head)
    // A piece without a position belongs to the next one that has it.
    const last = kept.findLastIndex(({ source }) => source !== undefined && source.throughSeq <= screen.throughSeq)
    const shown = last === -1 ? this.#headSourceSeq : kept[last]!.source!.throughSeq
    if (shown !== screen.throughSeq) return undefined
    const state = this.#evicted.fork()
    for (const { data } of kept.slice(0, last + 1)) state.scan(data)
    return screen.rendered + state.screenRestore() + filterReplay(screen.continuation + textOf(kept.slice(last + 1)))
  }

  /** Starts a mirror that has read all stored output. */
  #mirrorOfKept(firstLine: number, maxBacklogUnits?: number): ScreenMirror | undefined {
    if (!this.#mirrors) return undefined
    const mirror = this.#mirrors.factory({
      ...this.#mirrors.geometry(),
      startSeq: this.#first - 1,
      seed: this.#evicted.restoreSequence(),
      firstLine,
      ...(maxBacklogUnits !== undefined && { maxBacklogUnits }),
    })
    for (const { seq, data } of this.#chunks.slice(this.#head)) mirror.write(seq, data)
    return mirror
  }

  #followScreen(): void {
    this.#endScreenMirror()
    if (this.#isRetired || !this.#mirrors?.followsScreen()) return
    const mirror = this.#mirrorOfKept(this.#firstLine)
    if (mirror) this.#screen = { mirror, startSeq: this.#first - 1 }
  }

  #startTextMirror(): void {
    if (this.#isRetired || (this.#text && !this.#text.mirror.stale)) return
    this.#endTextMirror()
    const startSeq = this.#first - 1
    const served = this.#servedText
    // Built from the same output again, lines get the numbers that readers know; else they come after what was served.
    const firstLine = served?.startSeq === startSeq ? served.firstLine : Math.max(served?.end ?? 0, this.#firstLine)
    const keptUnits = this.#chunks.slice(this.#head).reduce((sum, { data }) => sum + data.length, 0)
    const mirror = this.#mirrorOfKept(firstLine, keptUnits + textMirrorAllowanceUnits)
    if (mirror) this.#text = { mirror, startSeq, firstLine }
  }

  /** The number of the first line. 1 tells readers that earlier lines are missing. */
  get #firstLine(): number {
    return this.#first > this.#epochStartSeq + 1 ? 1 : 0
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

const textOf = (chunks: readonly OutputChunk[]) => chunks.map(({ data }) => data).join('')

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
