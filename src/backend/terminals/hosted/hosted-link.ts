import type { PtyExit } from '#common/orbiter/frames.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { asError } from '../orbiter-link/errors.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import { OrbiterHostError } from '../orbiter-host/errors.ts'
import type { OrbiterBinding, OrbiterLaunch } from '../orbiter-host/orbiter-lifecycle.ts'
import type { OrbiterFactory } from './hosted-terminal.ts'

/** `detach`: the program runs on. `stop`: it ends, and its Orbiter with it. */
export type CloseIntent = 'detach' | 'stop'

/** Reads the frames of one connection. */
export interface Pump {
  binding: OrbiterBinding
  ended: Promise<void>
}

/** The terminal that the link is for. */
export interface LinkedTerminal {
  readonly id: string
  readonly logger: ScopedLogger
  readonly exited: boolean
  closing: boolean
}

export interface HostedLinkOptions {
  orbiters: OrbiterFactory
  /** The key by which the factory knows the terminal's Orbiter. */
  orbiterKey: string
  reconnectDelayMs?: number
  /** Starts the program in a new Orbiter; without a launch, finds the one that runs it. */
  openBinding: (launch?: OrbiterLaunch) => Promise<OrbiterBinding>
  /** Shows what the terminal has printed so far. */
  attach: (binding: OrbiterBinding) => Promise<void>
  /** Reads and handles the terminal's next frame. An exit of its program becomes `pendingExit`. */
  takeFrame: (connection: OrbiterConnection) => Promise<void>
  onPumpBegan: (pump: Pump) => void
  onPumpEnded: (pump: Pump) => void
  /** Called when the Orbiter goes out of reach or comes back. */
  onConnectionChanged: () => void
  beforeDetach: (binding: OrbiterBinding) => Promise<void>
  /** Stores how the program ended. */
  keepExit: (exit: PtyExit) => Promise<void>
  /** Called when the program has ended, as far as anybody can tell. */
  onEnded: (exit: Pick<PtyExit, 'code' | 'signal'>) => void
  onSupervisorLost: (reason: string) => void
  /** Called when nobody will learn any more what became of actions without an answer. */
  onProofLost: () => void
  onDisposition: (status: 'stopped' | 'unresolved') => void
}

const defaultReconnectDelayMs = 100
const maxReconnectDelayMs = 10_000
const unknownExit = { code: null, signal: null }

/**
 * Keeps a terminal connected to its Orbiter for as long as both live. In the end it detaches from the Orbiter or ends
 * it.
 */
export class HostedLink {
  binding: OrbiterBinding | null = null
  /** The program's exit; null again once the Orbiter that reported it is gone, too. */
  pendingExit: PtyExit | null = null
  readonly #terminal: LinkedTerminal
  readonly #options: HostedLinkOptions

  #activePump: Pump | null = null
  #startup: Promise<void> | undefined
  #startupCompleted = false
  #disconnected = false
  #reconnecting = false
  /** Set while the connection is closed on purpose, so that its end is no reason to reconnect. */
  #abandoningConnection = false
  #closeIntent: CloseIntent | null = null
  #detachRequested = false
  #closeLifecycle: Promise<void> | undefined
  #reconnectLifecycle: Promise<void> | undefined
  #wakeReconnect = () => {}

  constructor(terminal: LinkedTerminal, options: HostedLinkOptions) {
    this.#terminal = terminal
    this.#options = options
  }

  /** The connection, while it is live and all earlier output was read. */
  get connection(): OrbiterConnection | undefined {
    const connection = this.#activePump?.binding.connection
    return connection?.phase === 'live' ? connection : undefined
  }

  get startupCompleted(): boolean {
    return this.#startupCompleted
  }

  get isReconnecting(): boolean {
    return this.#disconnected || this.#reconnecting
  }

  /** Completes when the terminal is live, or was found to have ended. */
  start(launch?: OrbiterLaunch): Promise<void> {
    this.#startup ??= this.#start(launch)
    return this.#startup
  }

  async #start(launch: OrbiterLaunch | undefined): Promise<void> {
    const binding = await this.#options.openBinding(launch)
    this.binding = binding
    // Whoever closes the terminal meanwhile waits for this, and ends what was started.
    if (this.#closeIntent) return
    const failure = await this.#attach(binding).then(
      () => undefined,
      (err: unknown) => ({ err }),
    )
    this.#startupCompleted = true
    // The program runs, and is reached with the next connection.
    if (failure) this.#reconnect(binding, failure.err)
  }

  async #attach(binding: OrbiterBinding): Promise<void> {
    await this.#options.attach(binding)
    void this.pump(binding)
  }

  /** Reads the terminal's frames until it ends or the connection breaks. */
  async pump(binding: OrbiterBinding): Promise<void> {
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    const pump: Pump = { binding, ended }
    this.#activePump = pump
    this.#options.onPumpBegan(pump)
    let failure: { err: unknown } | undefined
    try {
      while (!this.#terminal.exited && !this.pendingExit) await this.#options.takeFrame(binding.connection)
    } catch (err) {
      failure = { err }
    }
    if (this.#activePump === pump) this.#activePump = null
    this.#options.onPumpEnded(pump)
    end()
    if (this.pendingExit && !this.#closeLifecycle) this.#stopAfterExit()
    else if (failure && !this.#abandoningConnection) this.#reconnect(binding, failure.err)
  }

  /** Ends the Orbiter after the exit of its program. */
  #stopAfterExit(): void {
    this.requestClose('stop', false).catch(() => {
      // `#handleFailedClose` has told of it.
    })
  }

  #end(exit: Pick<PtyExit, 'code' | 'signal'> = this.pendingExit ?? unknownExit): void {
    this.#disconnected = false
    this.#reconnecting = false
    this.#options.onEnded(exit)
  }

  // A broken connection

  #reconnect(binding: OrbiterBinding | null, cause: unknown): void {
    const { exited, logger, id: terminalId } = this.#terminal
    if (this.#reconnectLifecycle || exited || this.#closeIntent) return
    logger.debug('terminal connection lost', { err: cause, terminalId })
    this.#disconnected = true
    this.#options.onConnectionChanged()
    this.#reconnectLifecycle = this.#findAgain(binding)
      .catch((err: unknown) => logger.warn('terminal reconnect failed', { err, terminalId }))
      .finally(() => (this.#reconnectLifecycle = undefined))
  }

  async #findAgain(stale: OrbiterBinding | null): Promise<void> {
    if (stale && !(await this.releaseForReconnect(stale))) return
    this.#reconnecting = true
    for (let attempt = 0; !this.#closeIntent; attempt += 1) {
      await this.#pause(attempt)
      if (this.#closeIntent) break
      try {
        this.binding = await this.#options.openBinding()
        if (this.#closeIntent) return
        await this.#attach(this.binding)
        break
      } catch (err) {
        this.#terminal.logger.debug('terminal is still out of reach', { err, terminalId: this.#terminal.id })
        if (this.binding && !(await this.releaseForReconnect(this.binding))) return
        if (err instanceof OrbiterHostError && err.code === 'orbiter-dead') return this.#loseSupervisor('orbiter-dead')
      }
    }
    this.#disconnected = false
    this.#reconnecting = false
    if (!this.#terminal.exited) this.#options.onConnectionChanged()
  }

  /** Detaches from an Orbiter whose connection broke. False when there is nothing left to connect to. */
  async releaseForReconnect(binding: OrbiterBinding): Promise<boolean> {
    for (let attempt = 0; !this.#abandoningConnection && this.binding === binding; attempt += 1) {
      try {
        await binding.detach()
        this.#clearBinding(binding)
        return true
      } catch (err) {
        const fields = { err, terminalId: this.#terminal.id }
        this.#terminal.logger.warn('failed to detach stale terminal connection', fields)
        if (!this.#options.orbiters.getExisting(this.#options.orbiterKey)) {
          this.#clearBinding(binding)
          this.#loseSupervisor('orbiter-record-gone')
          return false
        }
        await this.#pause(attempt)
      }
    }
    return false
  }

  #loseSupervisor(reason: string): void {
    this.#options.onProofLost()
    this.#options.onSupervisorLost(reason)
    this.#end(unknownExit)
  }

  #clearBinding(binding: OrbiterBinding): void {
    if (this.binding === binding) this.binding = null
  }

  /** Waits before an attempt to reconnect, longer each time; a close ends the wait. */
  #pause(attempt: number): Promise<void> {
    const { reconnectDelayMs = defaultReconnectDelayMs } = this.#options
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, Math.min(reconnectDelayMs * 2 ** attempt, maxReconnectDelayMs))
      timer.unref()
      this.#wakeReconnect = () => {
        clearTimeout(timer)
        resolve()
      }
    })
  }

  // Close

  /**
   * Closes the terminal, or answers the close that is under way. Fails when the end of the program could not be
   * confirmed.
   */
  requestClose(intent: CloseIntent, marksClosing = true): Promise<void> {
    const before = this.#closeIntent
    if (intent === 'stop' || !before) this.#closeIntent = intent
    if (intent === 'detach') this.#detachRequested = true
    if (marksClosing) this.#terminal.closing = true

    if (this.#closeLifecycle) {
      if (intent === 'stop' && before === 'detach') {
        this.#closeLifecycle = this.#settleClose(this.#closeLifecycle.then(() => this.#endDetached()))
      }
      return this.#closeLifecycle
    }
    this.#wakeReconnect()
    this.#closeLifecycle = this.#settleClose(this.performClose())
    return this.#closeLifecycle
  }

  #settleClose(closing: Promise<void>): Promise<void> {
    const settled: Promise<void> = closing
      .finally(() => {
        this.#options.onProofLost()
        if (this.#closeLifecycle === settled) this.#closeLifecycle = undefined
      })
      .catch((err: unknown) => {
        this.#handleFailedClose(err)
        throw err
      })
    // Callers who wait for the close learn of its failure; it needs no other witness.
    settled.catch(() => {})
    return settled
  }

  async performClose(): Promise<void> {
    if (!this.binding) await this.#startup?.catch(() => {})
    if (!this.binding) await this.#reconnectLifecycle?.catch(() => {})
    const { binding } = this
    const intent = this.#closeIntent ?? 'detach'
    if (this.#terminal.exited) return
    if (!binding) return intent === 'stop' ? this.#endDetached() : undefined

    this.#abandoningConnection = true
    if (intent === 'detach') {
      await this.#options.beforeDetach(binding)
      await binding.detach()
      return this.#clearBinding(binding)
    }
    const pump = this.#activePump
    // The Orbiter alone knows of the exit: a back end that is killed before this is stored asks it again.
    if (this.pendingExit) await this.#options.keepExit(this.pendingExit)
    try {
      await binding.stop()
      this.#options.onDisposition('stopped')
    } catch (err) {
      this.#abandoningConnection = false
      if (this.pendingExit) await this.releaseForReconnect(binding)
      throw err
    }
    this.#clearBinding(binding)
    await pump?.ended
    // A program that the stop has ended says so only now.
    if (this.pendingExit) await this.#options.keepExit(this.pendingExit)
    this.#end()
  }

  async #endDetached(): Promise<void> {
    await this.stopDetachedOrbiter()
    this.#end()
  }

  /** Ends an Orbiter to which this terminal has no connection. */
  async stopDetachedOrbiter(): Promise<void> {
    const { orbiters, orbiterKey, openBinding, onDisposition } = this.#options
    if (!orbiters.getExisting(orbiterKey)) return onDisposition('unresolved')
    if (orbiters.stopExisting) {
      await orbiters.stopExisting(orbiterKey)
      return onDisposition('unresolved')
    }
    await (await openBinding()).stop()
    onDisposition('stopped')
  }

  #handleFailedClose(err: unknown): void {
    this.#terminal.logger.warn('closing a hosted terminal failed', { err, terminalId: this.#terminal.id })
    this.#terminal.closing = false
    this.#closeIntent = null
    this.#abandoningConnection = false
    // Its program has ended all the same; the next start of the back end finds the empty Orbiter.
    if (this.pendingExit) this.#end()
    else this.resumeAfterFailedClose(asError(err, 'Terminal close failed'))
  }

  /** Takes a failed close back: the program runs on, and so does the terminal. */
  resumeAfterFailedClose(cause: Error): void {
    const { exited, closing } = this.#terminal
    if (!this.#startupCompleted || exited || closing || this.#detachRequested) return
    if (this.#reconnectLifecycle) {
      void this.#reconnectLifecycle.then(() => this.resumeAfterFailedClose(cause))
      return
    }
    const { binding } = this
    const isLost = !binding || this.isReconnecting || binding.connection.phase !== 'live'
    if (isLost) this.#reconnect(binding, cause)
    else if (this.#activePump?.binding !== binding) void this.pump(binding)
  }
}
