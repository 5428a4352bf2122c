/** What a chunk costs beside its bytes: a program that writes single characters must not fill the memory either. */
const chunkOverhead = 128

/** The newest output of a program in numbered chunks, from 1. Older ones are dropped when it gets too much. */
export class RecentChunks {
  readonly #limit: number
  readonly #onDrop: (bytes: Buffer) => void
  #chunks: Buffer[] = []
  #cost = 0
  #last = 0

  constructor(maxBytes: number, onDrop: (bytes: Buffer) => void = () => {}) {
    this.#limit = maxBytes
    this.#onDrop = onDrop
  }

  get last(): number {
    return this.#last
  }

  /** The oldest that is still held; the one after `last` when nothing is. */
  get first(): number {
    return this.#last - this.#chunks.length + 1
  }

  push(bytes: Buffer): number {
    this.#chunks.push(bytes)
    this.#cost += bytes.length + chunkOverhead
    this.#last += 1
    while (this.#cost > this.#limit && this.#chunks.length > 1) this.#drop()
    return this.#last
  }

  get(seq: number): Buffer | undefined {
    return this.#chunks[seq - this.first]
  }

  forgetThrough(seq: number): void {
    while (this.#chunks.length > 0 && this.first <= seq) this.#drop()
  }

  #drop(): void {
    const bytes = this.#chunks.shift()!
    this.#cost -= bytes.length + chunkOverhead
    this.#onDrop(bytes)
  }
}
