import { StringDecoder } from 'node:string_decoder'
import { EvictedStateTracker } from '#backend/terminals/screens/evicted-state.ts'

/** What the output that is no longer kept did to the terminal. */
export class ForgottenState {
  readonly #tracker = new EvictedStateTracker()
  readonly #decoder = new StringDecoder('utf8')

  get isAlternate(): boolean {
    return this.#tracker.alternate
  }

  scan(output: Buffer): void {
    this.#tracker.scan(this.#decoder.write(output))
  }

  /** Brings a fresh terminal to the state in which the kept output begins. */
  restore(): string {
    return this.#tracker.restoreSequence() + this.#tracker.openSequence
  }
}
