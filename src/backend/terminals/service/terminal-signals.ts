/** Listeners for events of single terminals. */
export class TerminalSignals<Payload> {
  readonly #listeners = new Map<string, Set<(payload: Payload) => void>>()

  on(terminalId: string, listener: (payload: Payload) => void): () => void {
    const listeners = this.#listeners.get(terminalId) ?? new Set()
    this.#listeners.set(terminalId, listeners.add(listener))
    return () => {
      listeners.delete(listener)
      if (listeners.size === 0 && this.#listeners.get(terminalId) === listeners) this.#listeners.delete(terminalId)
    }
  }

  tell(terminalId: string, payload: Payload): void {
    // A listener may end others, which then hear nothing more.
    const listeners = this.#listeners.get(terminalId)
    if (listeners) for (const listener of listeners) listener(payload)
  }
}
