/** The back end's port, for as long as there is one. */
export class Upstream {
  #port: number | null = null
  #waiting = new Set<(port: number) => void>()

  set(port: number | null): void {
    this.#port = port
    if (port === null) return
    for (const go of this.#waiting) go(port)
    this.#waiting.clear()
  }

  /** Nobody listens there any more. */
  lose(port: number): void {
    if (this.#port === port) this.#port = null
  }

  /** Waits as long as it takes, or until the signal. */
  get(signal: AbortSignal): Promise<number> {
    if (this.#port !== null) return Promise.resolve(this.#port)
    return new Promise((resolve, reject) => {
      this.#waiting.add(resolve)
      signal.addEventListener('abort', () => {
        this.#waiting.delete(resolve)
        reject(signal.reason as Error)
      })
    })
  }
}
