import { log } from '../log.ts'
import type { RecentChunks } from '../recent-chunks.ts'
import type { ForgottenState } from './forgotten-state.ts'
import type { Screen, Size } from './screen.ts'

/** How much output may wait to be drawn until somebody looks. */
const maxUndrawnBytes = 256 * 1024
/**
 * As much output again in this time is a flood, which is forgotten faster than it is drawn: what is left of it is drawn
 * after it.
 */
const floodMs = 100
/** Drawing unseen output may take one part in so many of the time, so that a flood reaches its reader undisturbed. */
const drawingShare = 25

/**
 * Knows what a terminal shows, but draws it only when somebody looks, or before the output is forgotten. When output is
 * forgotten undrawn, the screen begins anew with what is left, in the state that the terminal was in by then.
 */
export class ScreenKeeper {
  readonly #output: RecentChunks
  readonly #forgotten: ForgottenState
  /** Sizes by the output after which they came. */
  #sizes: ({ after: number } & Size)[]
  #screen: Screen | null = null
  #nextEpoch = 1
  #undrawnBytes = 0
  #isTurnAwaited = false
  #work: Promise<unknown> = Promise.resolve()

  constructor(output: RecentChunks, forgotten: ForgottenState, size: Size) {
    this.#output = output
    this.#forgotten = forgotten
    this.#sizes = [{ after: 0, ...size }]
  }

  resize(size: Size): void {
    this.#sizes.push({ after: this.#output.last, ...size })
  }

  /** Notes new output. Call it for all output, once that is kept. */
  note(bytes: number): void {
    this.#undrawnBytes += bytes
    if (this.#undrawnBytes >= maxUndrawnBytes && !this.#isTurnAwaited) this.#awaitTurn()
  }

  #awaitTurn(): void {
    this.#isTurnAwaited = true
    const bytesBefore = this.#undrawnBytes
    setTimeout(() => {
      const isFlood = this.#undrawnBytes - bytesBefore >= maxUndrawnBytes
      if (isFlood) this.#awaitTurn()
      else void this.#drawUnseen()
    }, floodMs)
  }

  async #drawUnseen(): Promise<void> {
    const startedAt = performance.now()
    await this.read(() => {}).catch((err: unknown) => log('could not draw the screen', err))
    const rest = (performance.now() - startedAt) * (drawingShare - 1)
    setTimeout(() => {
      this.#isTurnAwaited = false
      this.note(0)
    }, rest)
  }

  /** Shows the screen with all output up to now. Looks come one after another, and nothing changes during one. */
  read<T>(look: (screen: Screen) => T): Promise<T> {
    const result = this.#work.then(async () => look(await this.#draw(this.#output.last)))
    // A screen that failed can't be trusted with what follows.
    this.#work = result.catch(() => this.#drop())
    return result
  }

  async #draw(through: number): Promise<Screen> {
    this.#undrawnBytes = 0
    for (;;) {
      const isCut = this.#screen && this.#screen.through + 1 < this.#output.first
      if (isCut) this.#drop()
      const screen = (this.#screen ??= await this.#begin())
      screen.resize(this.#sizeAfter(screen.through))
      const next = screen.through < through ? this.#output.get(screen.through + 1) : undefined
      if (!next) return screen
      await screen.write(next)
    }
  }

  async #begin(): Promise<Screen> {
    // Many a program ends before anybody looks, and an emulator takes its memory.
    const { Screen } = await import('./screen.ts')
    const through = this.#output.first - 1
    return new Screen({ ...this.#sizeAfter(through), through, seed: this.#forgotten.restore(), epoch: this.#nextEpoch })
  }

  #drop(): void {
    this.#nextEpoch = this.#screen ? this.#screen.epoch + 1 : this.#nextEpoch
    this.#screen?.dispose()
    this.#screen = null
  }

  /** The size that the program knew when it wrote what comes next. */
  #sizeAfter(seq: number): Size {
    while (this.#sizes.length > 1 && this.#sizes[1]!.after <= seq) this.#sizes.shift()
    return this.#sizes[0]!
  }
}
