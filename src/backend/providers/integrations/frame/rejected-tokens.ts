/** The refusal of a connection's token. `armed` and `spent` are used when the refused token isn't known. */
type Rejection = 'armed' | 'spent' | { accessToken: string; claimed: boolean }

/** Allows one refresh for each refusal of a connection's token. */
export class RejectedTokenTracker {
  readonly #rejections = new Map<string, Rejection>()

  get empty(): boolean {
    return this.#rejections.size === 0
  }

  /** Notes a refusal. False when there is one already. */
  recordRejection(connectionId: string, accessToken?: string): boolean {
    if (this.#rejections.has(connectionId)) return false
    this.#rejections.set(connectionId, accessToken === undefined ? 'armed' : { accessToken, claimed: false })
    return true
  }

  /** Whether to refresh the token. True: yes. A function: only if it says that the stored token is the refused one. */
  claimRefresh(connectionId: string): boolean | ((accessToken: string) => boolean) {
    const rejection = this.#rejections.get(connectionId)
    if (rejection === 'armed') this.#rejections.set(connectionId, 'spent')
    if (typeof rejection !== 'object') return rejection === 'armed'
    if (rejection.claimed) return false
    rejection.claimed = true
    return (accessToken) => {
      if (this.#rejections.get(connectionId) !== rejection) return false
      if (accessToken !== rejection.accessToken) this.forget(connectionId)
      return accessToken === rejection.accessToken
    }
  }

  forget(connectionId: string): void {
    this.#rejections.delete(connectionId)
  }

  clear(): void {
    this.#rejections.clear()
  }
}
