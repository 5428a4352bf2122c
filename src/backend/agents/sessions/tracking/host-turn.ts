/** How long a session waits for its agent's host to take over after a turn. */
const handOffMs = 5000

/**
 * Lets a session follow turns that its agent begins by itself, for example when background work has ended. The host's
 * reports count only once it has answered after a first prompt: until then they tell of its start.
 */
export class HostTurnHold {
  #follow: 'off' | 'pending' | 'on' = 'off'
  #busySinceMs: number | null = null
  #busyInTurn = false
  #heldEndedInTurn = false
  #handOff: NodeJS.Timeout | undefined

  /** Whether a turn of the host's own goes on, or may begin at any moment. */
  holds(): boolean {
    return this.#busySinceMs !== null || this.#handOff !== undefined
  }

  busySince(): number | null {
    return this.#busySinceMs
  }

  /** Notes that a prompt was sent. */
  noteDispatch(): void {
    if (this.#follow === 'off') this.#follow = 'pending'
    this.#busyInTurn = false
    this.#heldEndedInTurn = false
    this.disarm()
  }

  /** Notes that work which held the running turn has ended, so that the agent will want to go on. */
  noteHeldWorkEndedInTurn(): void {
    this.#heldEndedInTurn = true
  }

  /** Ends a turn. Answers whether the host goes on at once with one of its own. */
  holdThroughTurnEnd(now: number): boolean {
    const goesOn = this.#follow === 'on' && this.#heldEndedInTurn && this.#busyInTurn
    this.#busyInTurn = false
    this.#heldEndedInTurn = false
    if (goesOn) this.#holdFrom(now)
    return goesOn
  }

  /** Notes that the host is busy. Answers whether the session has to follow. `outsideTurn`: no prompt is in flight. */
  noteBusy(outsideTurn: boolean, now: number): boolean {
    this.#noteReport()
    if (!outsideTurn) {
      this.#busyInTurn = true
      return false
    }
    if (this.#follow !== 'on') return false
    this.#holdFrom(now)
    return true
  }

  /** Notes that the host is idle. Answers whether a turn that the session followed has ended. */
  noteIdle(): boolean {
    this.#noteReport()
    this.#busyInTurn = false
    const wasHeld = this.#busySinceMs !== null
    this.#busySinceMs = null
    return wasHeld
  }

  /** Holds the session for a moment, in which the host may begin a turn. False when the host isn't followed. */
  arm(onExpired: () => void): boolean {
    if (this.#follow !== 'on') return false
    this.disarm()
    this.#handOff = setTimeout(() => {
      this.#handOff = undefined
      onExpired()
    }, handOffMs).unref()
    return true
  }

  disarm(): void {
    clearTimeout(this.#handOff)
    this.#handOff = undefined
  }

  release(): void {
    this.#busySinceMs = null
    this.disarm()
  }

  stopFollowing(): void {
    this.release()
    this.#follow = 'off'
  }

  #noteReport(): void {
    if (this.#follow === 'pending') this.#follow = 'on'
  }

  #holdFrom(now: number): void {
    this.#busySinceMs ??= now
    this.disarm()
  }
}
