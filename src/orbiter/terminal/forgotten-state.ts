import { StringDecoder } from 'node:string_decoder'
import { readProgramStatus } from '#backend/terminals/pty/program-status/scan.ts'
import { EvictedStateTracker } from '#backend/terminals/screens/evicted-state.ts'

const maxReports = 16

/** What the output that is no longer kept did to the terminal, and said of the programs in it. */
export class ForgottenState {
  readonly #tracker = new EvictedStateTracker()
  readonly #decoder = new StringDecoder('utf8')
  #lastSeq = 0
  /** The newest report of each program, the latest last. */
  readonly #reports = new Map<string, { seq: number; text: string }>()

  get isAlternate(): boolean {
    return this.#tracker.alternate
  }

  /** Takes each piece of output as it is let go of, from the first on. */
  scan(output: Buffer): void {
    this.#lastSeq += 1
    for (const sequence of this.#tracker.scan(this.#decoder.write(output))) {
      const event = readProgramStatus(sequence)
      if (!event) continue
      const source =
        event.kind === 'prompt' ? 'prompt' : `status ${event.kind === 'status' ? event.status.id : event.id}`
      this.#reports.delete(source)
      this.#reports.set(source, { seq: this.#lastSeq, text: sequence.text })
      if (this.#reports.size > maxReports) this.#reports.delete(this.#reports.keys().next().value!)
    }
  }

  /** The latest reports of programs after a number, as they were written. */
  reportsAfter(seq: number): string[] {
    return [...this.#reports.values()].filter((report) => report.seq > seq).map(({ text }) => text)
  }

  /** Brings a fresh terminal to the state in which the kept output begins. */
  restore(): string {
    return this.#tracker.restoreSequence() + this.#tracker.openSequence
  }
}
