/** The abort signal of an operation that several callers wait for: it fires when the last of them has given up. */
export class AbortAggregate {
  readonly #controller = new AbortController()
  readonly #cleanups = new Set<() => void>()
  #activeCount = 0

  get signal(): AbortSignal {
    return this.#controller.signal
  }

  /**
   * Answers the member's release. A member with a signal that releases has got its result and keeps its count; a member
   * without one gives up by releasing.
   */
  add(signal?: AbortSignal): () => void {
    this.#activeCount++
    if (!signal) return () => this.#leave()
    if (signal.aborted) {
      this.#leave()
      return () => {}
    }
    const cleanup = () => {
      this.#cleanups.delete(cleanup)
      signal.removeEventListener('abort', onAbort)
    }
    const onAbort = () => {
      cleanup()
      this.#leave()
    }
    signal.addEventListener('abort', onAbort, { once: true })
    this.#cleanups.add(cleanup)
    return cleanup
  }

  /** Stops listening to the members; the shared signal stays as it is. */
  dispose(): void {
    for (const cleanup of this.#cleanups) cleanup()
  }

  #leave() {
    if (--this.#activeCount <= 0) this.#controller.abort()
  }
}
