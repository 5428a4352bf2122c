import { openSequenceOf } from '../screens/escape-sequences.ts'
import { EvictedStateTracker } from '../screens/evicted-state.ts'
import type { OutputSource } from './protocol-state.ts'

/** A piece of a terminal's output, as it arrived. The numbers of pieces have no gaps. */
export interface OutputChunk {
  seq: number
  data: string
  bytes: number
  source?: OutputSource
  /** The view that was to answer the questions in this piece. */
  answeringViewId?: string
  /** Whether a fresh terminal may begin with the piece that follows. */
  isBoundary: boolean
}

/** After a reset, output that draws the screen anew doesn't replace older output, up to this many bytes. */
const maxRepaintBytes = 4_194_304
/**
 * How many pieces are kept. Each costs memory and time beside its bytes, and a spinner writes a few bytes at a time for
 * hours.
 */
const maxPieces = 32_768
/** Pieces that belong together are separated when they are longer than this. */
const maxGroupUnits = 1_048_576

/** Finds out which pieces of output belong together. */
class ChunkGroups {
  /** The beginning of an escape sequence in which the output ends; usually empty. */
  openSequence = ''
  /** Whether the program is drawing a screen that is to be shown at once. */
  #isHeldBack = false
  #units = 0

  /** Whether the output so far ends between two sequences, and not within a screen that is drawn at once. */
  endsWith(data: string): boolean {
    const text = this.openSequence + data
    this.openSequence = openSequenceOf(text)
    const [held, shown] = [text.lastIndexOf('\x1b[?2026h'), text.lastIndexOf('\x1b[?2026l')]
    if (held !== shown) this.#isHeldBack = held > shown
    this.#units += data.length
    const isWhole = (this.openSequence === '' && !this.#isHeldBack) || this.#units > maxGroupUnits
    if (isWhole) this.#units = 0
    return isWhole
  }
}

/** The recent output of a terminal in numbered pieces, and what the older output did to the terminal's state. */
export class StoredOutput {
  readonly #capacityBytes: number
  #chunks: OutputChunk[] = []
  /** The index of the oldest piece. */
  #head = 0
  #bytes = 0
  #throughSeq = 0
  #groups = new ChunkGroups()
  /** The output that draws the screen anew after a reset. */
  #repaint: { bytes: number; throughSeq: number } | undefined
  #evicted = new EvictedStateTracker()
  #evictedSourceSeq: number | undefined

  constructor(capacityBytes: number) {
    this.#capacityBytes = capacityBytes
  }

  /** The number of the oldest piece, or of the next one when none is stored. */
  get first(): number {
    return this.#chunks[this.#head]?.seq ?? this.#throughSeq + 1
  }

  /** The number of the newest piece. */
  get throughSeq(): number {
    return this.#throughSeq
  }

  /** The beginning of an escape sequence in which the output ends; usually empty. */
  get openSequence(): string {
    return this.#groups.openSequence
  }

  /** The position of the last piece that is no longer stored, as its source counts. */
  get evictedSourceSeq(): number | undefined {
    return this.#evictedSourceSeq
  }

  /** Adds a piece, and answers its number. */
  append(data: string, source?: OutputSource, answeringViewId?: string): number {
    const seq = ++this.#throughSeq
    const bytes = Buffer.byteLength(data)
    this.#chunks.push({
      seq,
      data,
      bytes,
      isBoundary: this.#groups.endsWith(data),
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
    return seq
  }

  /** Forgets all pieces. The next ones begin in the given state, and with `repaints` they draw the screen anew. */
  clear(startState: string, { repaints }: { repaints: boolean }): void {
    this.#chunks = []
    this.#head = 0
    this.#bytes = 0
    this.#groups = new ChunkGroups()
    this.#repaint = repaints ? { bytes: 0, throughSeq: this.#throughSeq } : undefined
    this.#evicted = new EvictedStateTracker()
    this.#evicted.scan(startState)
    this.#evictedSourceSeq = undefined
  }

  /** The stored pieces after the one with this number, which must not be older than the last one that is gone. */
  after(seq: number): readonly OutputChunk[] {
    return this.#chunks.slice(this.#head + (seq + 1 - this.first))
  }

  all(): readonly OutputChunk[] {
    return this.#chunks.slice(this.#head)
  }

  /** The state in which the oldest piece begins. */
  startState(): EvictedStateTracker {
    return this.#evicted.fork()
  }

  /** The output that brings a fresh terminal into the state in which the oldest piece begins. */
  restoreSequence(): string {
    return this.#evicted.restoreSequence()
  }

  /**
   * Finds a later beginning for the pieces after `seq`, so that the rest fits. Undefined when all of them fit, or when
   * a program draws a whole screen there.
   */
  tailCut(seq: number, tailBytes: number): { after: number; restorePrefix: string } | undefined {
    const asked = this.after(seq).reduce((sum, { bytes }) => sum + bytes, 0)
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
    const after = this.#chunks[cut]!.seq - 1
    if (after <= seq || state.holdsInteractiveInput()) return undefined
    return { after, restorePrefix: state.restoreSequence() }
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
        this.#evictedSourceSeq = source?.throughSeq ?? this.#evictedSourceSeq
      }
      this.#head = end
    }
    if (this.#head > this.#chunks.length / 2) {
      this.#chunks = this.#chunks.slice(this.#head)
      this.#head = 0
    }
  }
}

export const textOf = (chunks: readonly OutputChunk[]) => chunks.map(({ data }) => data).join('')
