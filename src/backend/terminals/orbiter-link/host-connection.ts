import {
  orbiterCapabilities as words,
  orbiterProtocol,
  type AgentPauseReason,
  type HostedLaunch,
  type McpUpstreamReport,
  type OrbiterCapability,
  type OrbiterCommand,
  type OrbiterReport,
  type ProcessListReport,
  type PtyActionReport,
  type PtyScreenReport,
  type PtyTextReport,
  type PtyWaitReport,
  type SpawnReport,
  type StoppingReport,
  type WelcomeReport,
} from '#common/orbiter/frames.ts'
import { asError, OrbiterProtocolError, OrbiterRejectedError, OrbiterSpawnError } from './errors.ts'
import type { FrameSocket } from './frame-socket.ts'
import { maxRequestsInFlight, maxWaitsInFlight, type ConnectionLimits } from './limits.ts'
import { isWelcome } from './reports.ts'

/** `ready`: after the handshake. `live`: after a replay. */
export type ConnectionPhase = 'opening' | 'ready' | 'replaying' | 'live' | 'closed'

/** Answers that come between other frames, to requests that are known by their id. */
type NumberedAnswer = ProcessListReport | PtyScreenReport | PtyTextReport | PtyWaitReport

const numberedRequests = {
  process_list_result: {
    limit: maxRequestsInFlight,
    full: 'Too many process list requests in flight',
    failure: 'Process list request failed',
  },
  pty_screen_result: {
    limit: maxRequestsInFlight,
    full: 'Too many terminal screen requests in flight',
    failure: 'Terminal screen request failed',
  },
  pty_text_result: {
    limit: maxRequestsInFlight,
    full: 'Too many terminal text requests in flight',
    failure: 'Terminal text request failed',
  },
  pty_wait_result: {
    limit: maxWaitsInFlight,
    full: 'Too many terminal waits in flight',
    failure: 'Terminal wait request failed',
  },
}

/** The part of a connection that doesn't depend on what the Orbiter hosts. */
export abstract class HostConnection {
  protected readonly limits: ConnectionLimits
  protected readonly wire: FrameSocket
  #phase: Exclude<ConnectionPhase, 'closed'> = 'opening'
  #welcome: WelcomeReport | null = null
  #isSpawning = false
  #isMovingMcp = false
  readonly #statusListeners = new Set<(reason: AgentPauseReason | null) => void>()
  readonly #requests = {
    process_list_result: { lastId: 0, open: new Set<number>() },
    pty_screen_result: { lastId: 0, open: new Set<number>() },
    pty_text_result: { lastId: 0, open: new Set<number>() },
    pty_wait_result: { lastId: 0, open: new Set<number>() },
  }

  constructor(limits: ConnectionLimits, openWire: (isNews: (frame: OrbiterReport) => boolean) => FrameSocket) {
    this.limits = limits
    this.wire = openWire((frame) => this.#takeNews(frame))
  }

  get phase(): ConnectionPhase {
    return this.wire.failure ? 'closed' : this.#phase
  }

  /** Completes with the reason when the connection has closed. */
  get closed(): Promise<Error> {
    return this.wire.closed
  }

  get welcome(): WelcomeReport {
    if (!this.#welcome) throw new Error('The Orbiter refused this connection, which can only stop it')
    return this.#welcome
  }

  supports(capability: OrbiterCapability): boolean {
    return this.#welcome?.capabilities.includes(capability) ?? false
  }

  get keepsMcpPairsAcrossHandover(): boolean {
    return this.supports(words.mcpHandover)
  }

  get supportsProcessList(): boolean {
    return this.supports(words.processList)
  }

  /** Starts the hosted program. A refusal is an `OrbiterSpawnError`; after any other failure it may be running. */
  async spawn(launch: HostedLaunch): Promise<Exclude<SpawnReport, { error: string }>> {
    this.require('ready')
    if (this.#isSpawning) throw new Error('Orbiter already starts a program')
    this.#isSpawning = true
    try {
      const isAnswer = (frame: OrbiterReport): frame is SpawnReport => frame.t === 'spawn_result'
      const result = await this.wire.request({ t: 'spawn', launch }, isAnswer, this.limits.spawnTimeoutMs)
      if ('error' in result) throw new OrbiterSpawnError(result.error, result.code)
      return result
    } finally {
      this.#isSpawning = false
    }
  }

  /** Completes when the Orbiter has begun to end itself and all that it hosts. Works on a refused connection too. */
  async stop(): Promise<void> {
    await this.wire.request({ t: 'stop' }, (frame): frame is StoppingReport => frame.t === 'stopping')
  }

  /** Connects the agent's MCP forwarder with a port of this back end; null holds its requests back. */
  async setMcpUpstream(port: number | null): Promise<void> {
    this.require('ready', 'live')
    if (!this.supports(words.mcpForwarder)) throw new Error('Orbiter does not support stable MCP')
    if (port !== null && !(Number.isInteger(port) && port >= 1 && port <= 65_535)) {
      throw new Error('Invalid MCP upstream port')
    }
    if (this.#isMovingMcp) throw new Error('MCP handover already in progress')
    this.#isMovingMcp = true
    try {
      const isAnswer = (frame: OrbiterReport): frame is McpUpstreamReport => frame.t === 'mcp_upstream_result'
      const { error } = await this.wire.request({ t: 'mcp_upstream', port }, isAnswer)
      if (error !== undefined) throw new Error(`Orbiter could not move its MCP forwarder: ${error}`)
    } finally {
      this.#isMovingMcp = false
    }
  }

  /** Asks for the hosted program with all that it has started. Answers the id of the frame that will bring the list. */
  requestProcessList(): number {
    this.require('live')
    if (!this.supportsProcessList) throw new Error('Orbiter does not list its processes')
    return this.ask('process_list_result', (id) => ({ t: 'process_list', id }))
  }

  /** Calls the listener with the reason why the agent is held back, or null when it goes on. */
  onStatusChanged(listener: (reason: AgentPauseReason | null) => void): () => void {
    return subscribe(this.#statusListeners, listener)
  }

  /** Detaches from the Orbiter, which goes on with its program. */
  close(error = new Error('Orbiter detached')): void {
    this.wire.close(error)
  }

  protected abstract takeActionResult(result: PtyActionReport): void

  protected async shakeHands(token: string, { probe, lenient }: { probe: boolean; lenient: boolean }): Promise<void> {
    const hello = { t: 'hello', proto: orbiterProtocol, token, ...(probe && !lenient && { probe }) } as const
    await this.wire.write(hello)
    const frame = await this.wire.deadline(this.wire.read(), this.limits.timeoutMs)
    if (frame.t !== 'reject') {
      const isSpoken = isWelcome(frame) && (frame.proto === orbiterProtocol || lenient)
      if (!isSpoken) throw new OrbiterProtocolError('Unsupported orbiter welcome')
      this.#welcome = frame
    } else if (!lenient || frame.reason === 'auth') throw new OrbiterRejectedError(frame.reason)
    this.#phase = 'ready'
  }

  protected require(...phases: ConnectionPhase[]): void {
    if (this.wire.failure) throw this.wire.failure
    if (!phases.includes(this.#phase))
      throw new Error(`Orbiter connection is ${this.#phase}, not ${phases.join(' or ')}`)
  }

  /** Hands every frame to `take` until it answers "complete"; from then on the connection is live. */
  protected async replay(
    begin: OrbiterCommand,
    take: (frame: OrbiterReport) => Promise<'complete' | void>,
    failure: string,
  ): Promise<void> {
    this.#phase = 'replaying'
    const run = async () => {
      await this.wire.write(begin)
      while ((await take(await this.wire.read())) !== 'complete') this.require('replaying')
      this.#phase = 'live'
    }
    await this.closingOnFailure(() => this.wire.deadline(run(), this.limits.replayTimeoutMs), failure)
  }

  /**
   * Closes the connection when a step fails. The Orbiter's words can't be trusted then, and the next connection begins
   * with a replay.
   */
  protected async closingOnFailure<T>(step: () => T | Promise<T>, failure: string): Promise<T> {
    try {
      return await step()
    } catch (err) {
      this.close(asError(err, failure))
      throw err
    }
  }

  protected ask(kind: NumberedAnswer['t'], command: (id: number) => OrbiterCommand): number {
    const requests = this.#requests[kind]
    const { limit, full, failure } = numberedRequests[kind]
    if (requests.open.size >= limit) throw new Error(full)
    requests.lastId += 1
    requests.open.add(requests.lastId)
    void this.writeInBackground(command(requests.lastId), failure)
    return requests.lastId
  }

  protected forgetRequests(kind: NumberedAnswer['t']): void {
    this.#requests[kind].open.clear()
  }

  /** Whether a frame answers an open request. True once for each request. */
  protected isAnswer(frame: OrbiterReport): frame is NumberedAnswer {
    return isNumberedAnswer(frame) && this.#requests[frame.t].open.delete(frame.id)
  }

  protected async writeInBackground(command: OrbiterCommand, failure: string): Promise<void> {
    await this.wire.write(command).catch((err: unknown) => this.close(asError(err, failure)))
  }

  #takeNews(frame: OrbiterReport): boolean {
    if (frame.t === 'status') for (const listener of this.#statusListeners) listener(frame.reason)
    else if (frame.t === 'pty_action_result') this.takeActionResult(frame)
    else return false
    return true
  }
}

const isNumberedAnswer = (frame: OrbiterReport): frame is NumberedAnswer => frame.t in numberedRequests

export function subscribe<T>(listeners: Set<(value: T) => void>, listener: (value: T) => void): () => void {
  // The same function may listen twice, and each time it stops on its own.
  const own = (value: T) => listener(value)
  listeners.add(own)
  return () => void listeners.delete(own)
}
