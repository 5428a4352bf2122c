import type { ScreenHeader } from '#common/orbiter/screens.ts'
import type { RecentChunks } from '../recent-chunks.ts'
import type { TerminalModes } from './modes.ts'
import type { Screen, Size } from './screen.ts'

/** So much output may wait to be drawn until somebody looks. */
const maxUndrawnBytes = 256 * 1024
/** Drawing unseen output may take one part in so many of the time, so that a flood reaches its reader undisturbed. */
const drawingShare = 10

/** What a reader sees: the screen, and how much of the output is on it. */
export type Look<T> = (screen: Screen, header: ScreenHeader) => T

/**
 * Knows what a terminal shows, but draws it only when somebody looks, or before the output is forgotten. When output is
 * forgotten undrawn, the screen begins anew with what is left, in the modes that were set until then.
 */
export class ScreenKeeper {
  readonly #output: RecentChunks
  readonly #forgottenModes: TerminalModes
  /** Sizes by the output after which they came. */
  #sizes: ({ after: number } & Size)[]
  #screen: Screen | null = null
  #lastEpoch = 0
  #through = 0
  #since = 1
  #undrawnBytes = 0
  #nextTurn = 0
  #work: Promise<unknown> = Promise.resolve()

  constructor(output: RecentChunks, forgottenModes: TerminalModes, size: Size) {
    this.#output = output
    this.#forgottenModes = forgottenModes
    this.#sizes = [{ after: 0, ...size }]
  }

  resize(size: Size): void {
    this.#sizes.push({ after: this.#output.last, ...size })
  }

  /** To be told of all output, once it is kept. */
  note(bytes: number): void {
    this.#undrawnBytes += bytes
    if (this.#undrawnBytes < maxUndrawnBytes || performance.now() < this.#nextTurn) return
    this.#nextTurn = Infinity
    const startedAt = performance.now()
    void this.read(() => {
      const now = performance.now()
      this.#nextTurn = now + (now - startedAt) * (drawingShare - 1)
    })
  }

  /** Shows the screen with all output up to now. Looks come one after another, and nothing changes during one. */
  read<T>(look: Look<T>): Promise<T> {
    const result = this.#work.then(async () => {
      const screen = await this.#draw(this.#output.last)
      return look(screen, { throughSeq: this.#through, sinceSeq: this.#since, alternate: screen.isAlternate })
    })
    // A screen that failed can't be trusted with what follows.
    this.#work = result.catch(() => this.#drop())
    return result
  }

  async #draw(through: number): Promise<Screen> {
    this.#undrawnBytes = 0
    let screen = this.#screen
    for (;;) {
      if (!screen || this.#through + 1 < this.#output.first) screen = await this.#begin()
      this.#fit(screen)
      const next = this.#through < through ? this.#output.get(this.#through + 1) : undefined
      if (!next) return screen
      await screen.write(next)
      this.#through += 1
    }
  }

  async #begin(): Promise<Screen> {
    // Few programs are ever looked at while their output is at hand, and an emulator takes its memory.
    const { Screen } = await import('./screen.ts')
    this.#drop()
    this.#since = this.#output.first
    this.#through = this.#since - 1
    const screen = new Screen(this.#sizeAfter(this.#through), this.#lastEpoch + 1)
    this.#screen = screen
    await screen.write(Buffer.from(this.#forgottenModes.restore()))
    return screen
  }

  #drop(): void {
    this.#lastEpoch = this.#screen?.epoch ?? this.#lastEpoch
    this.#screen?.dispose()
    this.#screen = null
  }

  /** Gives the screen the size that the program knew when it wrote what comes next. */
  #fit(screen: Screen): void {
    const { cols, rows } = this.#sizeAfter(this.#through)
    if (cols !== screen.size.cols || rows !== screen.size.rows) screen.resize({ cols, rows })
  }

  #sizeAfter(seq: number): Size {
    while (this.#sizes.length > 1 && this.#sizes[1]!.after <= seq) this.#sizes.shift()
    return this.#sizes[0]!
  }
}
