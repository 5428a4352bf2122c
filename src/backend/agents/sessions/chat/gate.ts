/** Holds back whoever waits, until it opens. It opens once. */
export class Gate {
  readonly passed: Promise<void>
  isOpen = false
  readonly #settle: PromiseWithResolvers<void>

  constructor() {
    this.#settle = Promise.withResolvers<void>()
    this.passed = this.#settle.promise
    // Nobody has to wait, so a gate that fails is no failure of its own.
    this.passed.catch(() => {})
  }

  open(): void {
    this.isOpen = true
    this.#settle.resolve()
  }

  /** Fails for everybody who waits, because the gate will never open. */
  fail(error: Error): void {
    this.#settle.reject(error)
  }
}
