/*
 * Feeds a terminal's output to an emulator and answers from it with a drawing, text or numbered
 * lines. Output goes through `write`, which holds back a character whose bytes are incomplete.
 * Lines are read through `look`, which turns the emulator's count of erasures into an epoch.
 * Drawings, texts and lines tell which outputs they cover.
 */
import { createScreenMirror, type LineSelector } from '#backend/terminals/screens/screen-mirror.ts'
import { wireLimits } from '#common/orbiter/frames.ts'
import type { ScreenLines, ScreenMark, ScreenModel, ScreenText } from '#common/orbiter/screens.ts'
import { unfinishedCharacterFrom } from './unfinished-character.ts'

export interface Size {
  cols: number
  rows: number
}

export interface ScreenOptions extends Size {
  /** The last output before the first that is written. */
  through: number
  /** Escape text that brings a fresh terminal to the state in which the output begins. */
  seed: string
  epoch: number
}

/** What a terminal shows of its output, up to a number. */
export class Screen {
  through: number
  readonly #since: number
  readonly #firstEpoch: number
  readonly #mirror
  #unfinished: Buffer = Buffer.alloc(0)

  constructor({ through, seed, epoch, cols, rows }: ScreenOptions) {
    this.through = through
    // The seed stands for everything up to `through`, so the first output written here is the one
    // after it.
    this.#since = through + 1
    this.#firstEpoch = epoch
    this.#mirror = createScreenMirror({ cols, rows, seed, startSeq: through })
  }

  get epoch(): number {
    return this.look(() => ({ from: 0, to: 0 })).epoch
  }

  async write(output: Uint8Array): Promise<void> {
    const bytes = Buffer.concat([this.#unfinished, output])
    const end = unfinishedCharacterFrom(bytes)
    // When é comes in two outputs, its first byte waits here and is written with the second.
    // `concat` made a copy, so the caller's buffer isn't held.
    this.#unfinished = bytes.subarray(end)
    // Goes up even when no whole character came, because it counts outputs.
    this.through += 1
    this.#mirror.write(this.through, bytes.toString('utf8', 0, end))
    await this.#mirror.whenParsed()
    if (this.#mirror.stale) throw new Error('The emulator could not follow the output')
  }

  resize({ cols, rows }: Size): void {
    this.#mirror.resize(cols, rows)
  }

  dispose(): void {
    this.#mirror.dispose()
  }

  draw(): ScreenModel {
    const shown = this.#mirror.snapshot()
    if (!shown) throw new Error('The emulator could not draw its screen')
    const { screen: rendered, pendingEscape, alternate, cols, rows } = shown
    // In the order of arrival: a half title may itself end in half a character.
    const continuation = Buffer.concat([Buffer.from(pendingEscape), this.#unfinished])
    return { ...this.#reach, alternate, cols, rows, rendered, continuationB64: continuation.toString('base64') }
  }

  /** Numbers of lines hold within one epoch, which ends when the screen is erased. */
  look(select: LineSelector) {
    const { eraseSeq, ...seen } = this.#mirror.readMirrorLines(select)
    return { ...seen, epoch: this.#firstEpoch + eraseSeq }
  }

  readText(rows: number): ScreenText {
    const { alternate, lines } = this.readLines(rows)
    return { ...this.#reach, alternate, text: lines.join('\n') }
  }

  /** The last lines, or those from a mark on. */
  readLines(rows: number, after?: ScreenMark): ScreenLines {
    let wanted = 0
    // `end` is known only inside the look, so the selector leaves its choice in `wanted` for the
    // checks below. With `end` 100 and 20 rows it is 80.
    const seen = this.look(({ end }) => {
      wanted = after && after.line <= end ? after.line : Math.max(0, end - rows)
      return { from: wanted, to: wanted + rows }
    })
    const { epoch, first, end, mutableFrom, open } = seen
    const isMarkLost = after !== undefined && (after.epoch !== epoch || after.line > end)
    // The second call has no mark, so it can't come back here.
    if (after && isMarkLost) return { ...this.readLines(rows), truncated: true }

    const numbers = { ...this.#reach, epoch, first, end, mutableFrom, open }
    if (seen.screen === 'alternate') {
      const lines = newestThatFit(seen.alternate.slice(-rows))
      return { ...numbers, alternate: true, from: end, truncated: false, lines }
    }
    const lines = newestThatFit(seen.lines)
    const cut = seen.lines.length - lines.length
    // With `first` 30, a mark at 10 has lost 20 lines. Lines cut for their size move `from` up, so
    // that it still numbers the first one returned.
    return { ...numbers, alternate: false, from: seen.from + cut, truncated: wanted < first || cut > 0, lines }
  }

  get #reach() {
    return { throughSeq: this.through, sinceSeq: this.#since }
  }
}

function newestThatFit(lines: string[]): string[] {
  let bytes = 0
  // Counts back from the newest line; if that one alone is over the limit, nothing is left.
  const tooMany = lines.findLastIndex((line) => (bytes += Buffer.byteLength(line)) > wireLimits.maxScreenLines)
  return lines.slice(tooMany + 1)
}
