import { randomUUID } from 'node:crypto'
import { drawScreen, packBuffer } from './draw-screen.ts'
import { createEmulator } from './emulator.ts'
import type { EmulatorSize } from './emulator.ts'
import { EvictedStateTracker } from './evicted-state.ts'
import { PastLineStore, lineStarts, textOf } from './past-lines.ts'

export interface ScreenMirrorOptions extends EmulatorSize {
  /** The number of the last output before the first that is written; 0 for a new terminal. */
  startSeq: number
  /** Escape text that brings a fresh terminal to the state in which the output begins. */
  seed?: string
  /** The number of the first line. */
  firstLine?: number
  /** How much output may wait to be parsed before the mirror gives up. */
  maxBacklogUnits?: number
}

export interface ScreenSnapshot extends EmulatorSize {
  /** The number of the last output that the screen shows. */
  throughSeq: number
  alternate: boolean
  /** Escape text that draws the screen and its scrollback on a cleared terminal, and sets the terminal's modes. */
  screen: string
  /** Output that isn't part of the screen yet: the beginning of an escape sequence, or the rest of a long piece. */
  pendingEscape: string
}

export interface MirrorRange {
  mirrorId: string
  /** Which screen is shown. */
  screen: 'alternate' | 'normal'
  /** The number of the oldest stored line. `end` is the number after the last one. */
  first: number
  end: number
  /** The number of the first line that can still change. */
  mutableFrom: number
}

export interface MirrorLines extends MirrorRange {
  /** The number of the first returned line. */
  from: number
  lines: string[]
  /** The lines of the alternate screen while that is shown. */
  alternate: string[]
  /** Whether the last line is still being written, because the cursor is in it. */
  open: boolean
  /** How often the screen was erased, and at which lines the latest times. Text that stands there now is new. */
  eraseSeq: number
  erasures: number[]
}

export type LineSelector = (range: MirrorRange) => { from: number; to: number }

/** How many lines stay in the emulator, so that a taller or wider terminal can show them again. */
const scrollbackLines = 1000
/** How many lines leave the emulator at once. Each time costs a walk over its buffer. */
const upkeepLines = 1000
/**
 * How many characters are parsed at once. They can't add more lines than the emulator has room for before the next
 * upkeep.
 */
const sliceUnits = 8192
const capacityLines = scrollbackLines + upkeepLines + sliceUnits
const maxPastLines = 9000
const maxPastWords = 3_000_000
const snapshotLines = 5000
const defaultBacklogUnits = 32 * 1024 * 1024
const keptErasures = 16
const turnMs = 10
/** How long a view that attaches waits for the newest screen. */
const snapshotMs = 50

export type ScreenMirrorFactory = (options: ScreenMirrorOptions) => ScreenMirror

export const createScreenMirror: ScreenMirrorFactory = (options) => new ScreenMirror(options)

interface Piece {
  seq: number
  data: string
  /** How much of the piece is parsed. */
  end: number
}

/** Follows a terminal's output in an emulator, to draw its screen again or to read its lines. */
export class ScreenMirror {
  readonly id = randomUUID()
  readonly #emulator
  readonly #past: PastLineStore
  readonly #modes = new EvictedStateTracker()
  readonly #maxBacklogUnits: number
  /** Output that waits to be parsed, and between it the changes of size. */
  #queue: (Piece | EmulatorSize)[] = []
  #turn: NodeJS.Immediate | undefined
  #backlogUnits = 0
  #parsed: Piece
  #size: EmulatorSize
  #erasures: number[] = []
  #eraseSeq = 0
  #isStale = false
  #isDisposed = false
  #waiting: (() => void)[] = []

  constructor({ cols, rows, startSeq, seed = '', firstLine = 0, maxBacklogUnits }: ScreenMirrorOptions) {
    this.#size = { cols, rows }
    this.#emulator = createEmulator({ cols, rows, scrollback: capacityLines })
    this.#past = new PastLineStore({ first: firstLine, maxLines: maxPastLines, maxWords: maxPastWords })
    this.#maxBacklogUnits = maxBacklogUnits ?? defaultBacklogUnits
    this.#parsed = { seq: startSeq, data: '', end: 0 }
    this.#watchErasures()
    if (seed) this.write(startSeq, seed)
  }

  get parsedThroughSeq(): number {
    const { seq, data, end } = this.#parsed
    return end === data.length ? seq : seq - 1
  }

  /** Whether the mirror has given up, because it fell too far behind or met output that it can't follow. */
  get stale(): boolean {
    return this.#isStale
  }

  write(seq: number, data: string): void {
    if (this.#isDisposed || this.#isStale || data === '') return
    this.#backlogUnits += data.length
    if (this.#backlogUnits > this.#maxBacklogUnits) return this.#giveUp()
    this.#enqueue({ seq, data, end: 0 })
  }

  resize(cols: number, rows: number): void {
    if (this.#isDisposed || this.#isStale || (cols === this.#size.cols && rows === this.#size.rows)) return
    this.#size = { cols, rows }
    // What was written before belongs to the old size.
    if (this.#queue.length === 0) this.#applySize({ cols, rows })
    else this.#enqueue({ cols, rows })
  }

  /** Resolves when everything written so far is parsed, or the mirror has ended. */
  whenParsed(): Promise<void> {
    if (this.#queue.length === 0) return Promise.resolve()
    return new Promise((resolve) => this.#waiting.push(resolve))
  }

  #enqueue(next: Piece | EmulatorSize): void {
    this.#queue.push(next)
    this.#turn ??= setImmediate(() => this.#parse(turnMs))
  }

  /** Parses output in slices, so that a flood of it leaves time for everything else. */
  #parse(budgetMs: number): void {
    clearImmediate(this.#turn)
    this.#turn = undefined
    const until = performance.now() + budgetMs
    try {
      while (this.#queue.length > 0 && performance.now() < until) this.#parseNext(this.#queue[0]!)
    } catch {
      // No output may bring down whoever follows it.
      return this.#giveUp()
    }
    if (this.#queue.length > 0) this.#turn = setImmediate(() => this.#parse(turnMs))
    else this.#settle()
  }

  #parseNext(next: Piece | EmulatorSize): void {
    if ('cols' in next) {
      this.#applySize(next)
      this.#queue.shift()
      return
    }
    const slice = next.data.slice(next.end, next.end + sliceUnits)
    this.#emulator.core.writeSync(slice)
    this.#modes.scan(slice)
    next.end += slice.length
    this.#backlogUnits -= slice.length
    this.#parsed = next
    if (next.end === next.data.length) this.#queue.shift()
    this.#moveToPast(scrollbackLines, upkeepLines)
  }

  #applySize({ cols, rows }: EmulatorSize): void {
    const { terminal, core } = this.#emulator
    // Narrower rows are more rows, and what doesn't fit would be gone.
    const growth = Math.ceil(terminal.cols / cols)
    const lines = core.buffers.normal.lines.length * growth
    if (lines > capacityLines) this.#moveToPast(Math.max(0, Math.floor(capacityLines / growth) - terminal.rows), 0)
    terminal.resize(cols, rows)
  }

  /** The screen; undefined when the mirror doesn't know it, or hasn't reached its latest size. */
  snapshot(): ScreenSnapshot | undefined {
    if (this.#queue.length > 0) this.#parse(snapshotMs)
    const { terminal, core } = this.#emulator
    const { cols, rows } = terminal
    if (this.#isDisposed || this.#isStale || cols !== this.#size.cols || rows !== this.#size.rows) return undefined
    const { seq, data, end } = this.#parsed
    const screen = drawScreen({
      core,
      cols,
      rows,
      modes: this.#modes,
      scrollbackLines: snapshotLines,
      renderPast: (count) => this.#past.render(count),
    })
    return {
      throughSeq: seq,
      cols,
      rows,
      alternate: this.#modes.alternate,
      screen: screen + this.#modes.screenRestore(),
      pendingEscape: this.#modes.openSequence + data.slice(end),
    }
  }

  readMirrorLines(select: LineSelector): MirrorLines {
    const { terminal, core } = this.#emulator
    const { normal, alt, active } = core.buffers
    const block = packBuffer(core, normal, terminal.cols)
    const starts = lineStarts(block)
    const lineAt = (row: number) => starts.findLastIndex((start) => start <= row)
    const live = textOf(block)
    const liveFirst = this.#liveFirst

    const lastWritten = live.findLastIndex((text) => text !== '')
    const cursorLine = lineAt(normal.ybase + normal.y)
    const range: MirrorRange = {
      mirrorId: this.id,
      screen: active === alt ? 'alternate' : 'normal',
      first: this.#past.first,
      end: liveFirst + Math.max(lastWritten + 1, cursorLine),
      mutableFrom: liveFirst + lineAt(normal.ybase),
    }
    const clamp = (line: number) => Math.min(Math.max(line, range.first), range.end)
    const selected = select(range)
    const from = clamp(selected.from)
    const to = Math.max(from, clamp(selected.to))
    const alternate = active === alt ? textOf(packBuffer(core, alt, terminal.cols)) : []
    return {
      ...range,
      from,
      lines: [...this.#past.read(from, to), ...live.slice(Math.max(0, from - liveFirst), Math.max(0, to - liveFirst))],
      alternate: alternate.slice(0, alternate.findLastIndex((text) => text.trim() !== '') + 1),
      open: lastWritten === cursorLine && lastWritten !== -1,
      eraseSeq: this.#eraseSeq,
      erasures: [...this.#erasures],
    }
  }

  dispose(): void {
    if (this.#isDisposed) return
    this.#isDisposed = true
    this.#release()
  }

  /** The number of the first line in the emulator. */
  get #liveFirst(): number {
    return this.#past.first + this.#past.closed
  }

  #giveUp(): void {
    this.#isStale = true
    this.#release()
  }

  #release(): void {
    clearImmediate(this.#turn)
    this.#queue = []
    this.#past.clear(0)
    this.#emulator.terminal.dispose()
    this.#settle()
  }

  #settle(): void {
    for (const resolve of this.#waiting.splice(0)) resolve()
  }

  /** Moves the oldest whole lines out of the emulator, as soon as there are `tolerated` more rows than `keptRows`. */
  #moveToPast(keptRows: number, tolerated: number): void {
    const { terminal, core } = this.#emulator
    const { normal } = core.buffers
    const excess = normal.lines.length - terminal.rows - keptRows
    if (excess <= tolerated) return
    const isWrapped = (row: number) => normal.lines.get(row)?.isWrapped
    let rows = excess
    while (rows < normal.ybase && isWrapped(rows)) rows++
    while (rows > 0 && isWrapped(rows)) rows--
    // One line fills it all: it is cut, since it has to leave in pieces.
    if (rows === 0) rows = excess
    this.#past.push(packBuffer(core, normal, terminal.cols, rows))
    normal.lines.trimStart(rows)
    normal.ybase -= rows
    normal.ydisp = normal.ybase
    normal.savedY = Math.max(0, normal.savedY - rows)
  }

  /** Watches for sequences that erase lines, and notes the lines just before the emulator erases them. */
  #watchErasures(): void {
    const { terminal, core } = this.#emulator
    const linesBefore = (row: number) => {
      const { normal } = core.buffers
      let count = 0
      for (let each = 0; each < row; each++) if (each === 0 || !normal.lines.get(each)!.isWrapped) count++
      return row < normal.lines.length && row > 0 && normal.lines.get(row)!.isWrapped ? count - 1 : count
    }
    const noteErasure = () => {
      this.#eraseSeq++
      this.#erasures.push(this.#liveFirst + linesBefore(core.buffers.normal.ybase))
      this.#erasures = this.#erasures.slice(-keptErasures)
    }
    terminal.parser.registerCsiHandler({ final: 'J' }, ([what = 0]) => {
      const { normal, active } = core.buffers
      if (active !== normal) return false
      if (what === 2 || (what === 0 && normal.x === 0 && normal.y === 0)) noteErasure()
      if (what === 3) this.#past.clear(this.#liveFirst + linesBefore(normal.ybase))
      return false
    })
    terminal.parser.registerEscHandler({ final: 'c' }, () => {
      noteErasure()
      this.#past.clear(this.#liveFirst + linesBefore(core.buffers.normal.ybase))
      return false
    })
  }
}
