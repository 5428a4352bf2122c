/** Runs a session's writes one at a time, and drops the pages that a newer state has superseded. */
export class GraphSessionWriteQueue {
  #tail: Promise<unknown> = Promise.resolve()
  #generation = 0
  #tainted = false

  get generation(): number {
    return this.#generation
  }

  get tainted(): boolean {
    return this.#tainted
  }

  run<Result>(write: () => Promise<Result>): Promise<Result> {
    const result = this.#tail.then(write, write)
    this.#tail = result
    return result
  }

  runPage<Result>(write: () => Promise<Result>): Promise<Result | 'superseded'> {
    const generation = this.#generation
    return this.run(async () => (this.#tainted || this.#generation !== generation ? 'superseded' : write()))
  }

  /** Pages that wait are superseded; later ones run. */
  invalidate(): void {
    this.#generation++
    this.#tainted = false
  }

  /** Every page is superseded until the next `invalidate`. */
  taint(): void {
    this.#generation++
    this.#tainted = true
  }
}
