import type { Readable, Writable } from 'node:stream'
import { isCount } from '#common/json/checks.ts'
import { isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'
import {
  encodeSpawnFrame,
  encodeSpawnRequest,
  maxSpawnFrameBytes,
  SpawnFrameDecoder,
  spawnProtocol,
  spawnStreams,
  type SpawnFrame,
  type SpawnFrameType,
} from '#common/orbiter/spawn-frames.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import {
  RemoteSpawnError,
  SpawnServerUnavailableError,
  SpawnSessionEndedError,
  type SessionEndKind,
} from './session-errors.ts'

export type SpawnStream = keyof typeof spawnStreams

/** Receives what happens to one process. */
export interface SpawnSink {
  readonly spawnargs: readonly string[]
  onData(stream: SpawnStream, bytes: Uint8Array): void
  onSpawnFailed(error: Error): void
  /** Called after all output. */
  onExit(code: number | null, signal: NodeJS.Signals | null): void
  /** Called when the session has ended and it is unknown what became of the process. */
  onLost(error: Error): void
}

export interface SpawnControls {
  /** Writes to the process. `done` is called once the session takes more. */
  writeStdin(bytes: Uint8Array, done: () => void): void
  endStdin(): void
  kill(signal: NodeJS.Signals): void
  pause(stream: SpawnStream): void
  resume(stream: SpawnStream): void
  closeStream(stream: SpawnStream): void
}

export interface SpawnMarkers {
  spawnReady: string
  spawnUnavailable: string
}

export interface SpawnSessionOptions {
  markers: SpawnMarkers
  log: Pick<ScopedLogger, 'warn'>
  /** Milliseconds to the host and back; a slow network gets more time. */
  roundTripMs?: number
  /** The server counts as gone when it hasn't answered a ping for this long. */
  staleAfterMs?: number
  /** How long to wait for the marker with which the server begins. */
  syncTimeoutMs?: number
}

const times = { staleFloor: 15_000, readyFloor: 10_000, sync: 30_000, ping: 5_000 }
const roundTripFactor = 20
const maxScannedBytes = 1_048_576
const stdinChunkBytes = 65_536
const maxPing = 4_294_967_295
const lineFeed = 0x0a

/**
 * Starts processes on a host through one SSH session, for clients that can't share a connection. `server` is the other end
 * of that session: its input and output carry the frames, after whatever the host's shell printed first.
 */
export class RemoteSpawnSession {
  /** Settles with the reason when the session has ended. Never fails. */
  readonly ended: Promise<string>
  readonly #input: Writable
  readonly #output: Readable
  readonly #markers: SpawnMarkers
  readonly #log: Pick<ScopedLogger, 'warn'>
  readonly #staleAfterMs: number
  readonly #readyTimeoutMs: number
  readonly #syncTimeoutMs: number
  readonly #ready = Promise.withResolvers<void>()
  readonly #end = Promise.withResolvers<string>()
  readonly #processes = new Map<number, SpawnSink>()
  readonly #decoder = new SpawnFrameDecoder()
  #state: 'starting' | 'ready' | 'ended' = 'starting'
  /** Whether the marker was seen: frames begin behind it. */
  #isFramed = false
  #scannedBytes = 0
  #partialLine = Buffer.alloc(0)
  #lastId = 0
  #nextPing = 1
  #pingSentAt: number | undefined
  #stdinWrittenAt = -Infinity
  #waitingForDrain: (() => void)[] = []
  #startTimer: NodeJS.Timeout | undefined
  #pingTimer: NodeJS.Timeout | undefined

  private constructor(input: Writable, output: Readable, options: SpawnSessionOptions) {
    const slow = (options.roundTripMs ?? 0) * roundTripFactor
    this.#input = input
    this.#output = output
    this.#markers = options.markers
    this.#log = options.log
    this.#staleAfterMs = options.staleAfterMs ?? Math.max(times.staleFloor, slow)
    this.#readyTimeoutMs = Math.max(times.readyFloor, slow)
    this.#syncTimeoutMs = options.syncTimeoutMs ?? times.sync
    this.ended = this.#end.promise

    input.on('error', (err) => this.terminate(`the session's input failed: ${err.message}`, 'ended'))
    input.on('drain', () => this.#releaseWriters())
    output.on('error', (err) => this.terminate(`the session's output failed: ${err.message}`, 'ended'))
    output.on('end', () => this.terminate("the session's output ended", 'ended'))
    output.on('close', () => this.terminate("the session's output closed", 'ended'))
    output.on('data', this.#take)
    this.#limitStart(this.#syncTimeoutMs, 'the session showed no spawn server')
  }

  /** Waits for the server on the other end, and answers a session once that takes requests. */
  static async connect(input: Writable, output: Readable, options: SpawnSessionOptions): Promise<RemoteSpawnSession> {
    const session = new RemoteSpawnSession(input, output, options)
    await session.#ready.promise
    return session
  }

  get isEnded(): boolean {
    return this.#state === 'ended'
  }

  open(
    sink: SpawnSink,
    file: string,
    args: readonly string[],
    { cwd, stdinPiped }: { cwd?: string; stdinPiped: boolean },
  ): SpawnControls {
    this.#lastId += 1
    const id = this.#lastId
    const request = encodeSpawnRequest({ file, args: [...args], stdinPiped, ...(cwd !== undefined && { cwd }) })
    const isOpen = () => this.#processes.get(id) === sink
    if (this.isEnded) {
      queueMicrotask(() => sink.onSpawnFailed(new SpawnSessionEndedError('the session has ended')))
    } else if (request.length + frameHeaderBytes > maxSpawnFrameBytes) {
      process.nextTick(() => sink.onSpawnFailed(new RemoteSpawnError('E2BIG', '', file, args)))
    } else {
      this.#processes.set(id, sink)
      this.#send('spawn', id, request)
      this.#pingTimer ??= setInterval(() => this.ping(), times.ping).unref()
    }

    let isStdinOpen = stdinPiped
    const about = (type: 'pause' | 'resume' | 'closeStream') => (stream: SpawnStream) => {
      if (isOpen()) this.#send(type, id, Uint8Array.of(spawnStreams[stream]))
    }
    return {
      writeStdin: (bytes, done) => {
        if (bytes.length === 0 || !isStdinOpen || !isOpen()) return done()
        this.#stdinWrittenAt = performance.now()
        let takesMore = true
        for (let at = 0; at < bytes.length; at += stdinChunkBytes)
          takesMore = this.#send('stdin', id, bytes.subarray(at, at + stdinChunkBytes))
        if (takesMore || this.isEnded) done()
        else this.#waitingForDrain.push(done)
      },
      endStdin: () => {
        if (isStdinOpen && isOpen()) this.#send('stdinEnd', id)
        isStdinOpen = false
      },
      kill: (signal) => {
        if (isOpen()) this.#send('kill', id, signal)
      },
      pause: about('pause'),
      resume: about('resume'),
      closeStream: about('closeStream'),
    }
  }

  /**
   * Checks whether the server is still there. Time during which it first has to take in data doesn't count as silence.
   */
  ping(): void {
    if (this.#state !== 'ready') return
    const now = performance.now()
    const sentAt = this.#pingSentAt
    const isSilent = (since: number) => now - since >= this.#staleAfterMs
    if (sentAt !== undefined && isSilent(sentAt) && isSilent(this.#stdinWrittenAt)) {
      // After a long pause of this process, the answer may lie there unread.
      setImmediate(() => {
        if (this.#state === 'ready' && this.#pingSentAt === sentAt)
          this.terminate(`the server did not answer for ${this.#staleAfterMs} ms`, 'ended')
      })
      return
    }
    this.#pingSentAt ??= now
    this.#send('ping', this.#nextPing)
    this.#nextPing = this.#nextPing === maxPing ? 1 : this.#nextPing + 1
  }

  terminate(reason: string, kind: SessionEndKind, log = true): void {
    if (this.isEnded) return
    const wasReady = this.#state === 'ready'
    this.#state = 'ended'
    clearTimeout(this.#startTimer)
    clearInterval(this.#pingTimer)
    this.#releaseWriters()
    const lost = [...this.#processes.values()]
    this.#processes.clear()
    this.#output.off('data', this.#take)
    // Without a spawn server, the SSH session goes on for its owner.
    if (kind === 'unavailable') this.#output.pause()
    else if (!this.#input.writableEnded) this.#input.end()
    if (log) {
      const message = wasReady ? 'the remote spawn session stopped' : 'the remote spawn session did not start'
      this.#log.warn(message, { reason, ...(lost.length > 0 && { lostProcesses: lost.length }) })
    }
    if (!wasReady) this.#ready.reject(new SpawnServerUnavailableError(kind, reason))
    this.#end.resolve(reason)
    const error = new SpawnSessionEndedError(reason)
    for (const sink of lost) sink.onLost(error)
  }

  #send(type: SpawnFrameType, id: number, payload?: Uint8Array | string): boolean {
    return !this.#input.writableEnded && this.#input.write(encodeSpawnFrame(type, id, payload))
  }

  #releaseWriters(): void {
    for (const done of this.#waitingForDrain.splice(0)) done()
  }

  #limitStart(ms: number, reason: string): void {
    clearTimeout(this.#startTimer)
    this.#startTimer = setTimeout(() => this.terminate(`${reason} within ${ms} ms`, 'timeout'), ms).unref()
  }

  readonly #take = (chunk: Buffer): void => {
    const frames = this.#isFramed ? chunk : this.#findMarker(chunk)
    if (!frames || this.isEnded) return
    const whole: SpawnFrame[] = []
    let fault: unknown
    try {
      for (const frame of this.#decoder.push(frames)) whole.push(frame)
    } catch (err) {
      fault = err
    }
    for (const frame of whole) {
      this.#dispatch(frame)
      if (this.isEnded) return
    }
    if (fault) this.terminate(`the server broke the protocol: ${errorMessage(fault)}`, 'protocol')
  }

  /** Looks for the server's marker, and answers the bytes that follow it. */
  #findMarker(chunk: Buffer): Buffer | undefined {
    this.#scannedBytes += chunk.length
    let rest = Buffer.concat([this.#partialLine, chunk])
    for (let end = rest.indexOf(lineFeed); end !== -1; end = rest.indexOf(lineFeed)) {
      const line = rest.toString('latin1', 0, end).replace(/\r$/, '')
      rest = rest.subarray(end + 1)
      if (line === this.#markers.spawnReady) {
        this.#isFramed = true
        this.#limitStart(this.#readyTimeoutMs, 'the spawn server was not ready')
        return rest
      }
      if (line === this.#markers.spawnUnavailable) {
        this.terminate('the remote host has no spawn server to run', 'unavailable')
        return undefined
      }
    }
    if (this.#scannedBytes > maxScannedBytes) {
      this.terminate(`no marker in the first ${maxScannedBytes} bytes of the session`, 'overflow')
      return undefined
    }
    this.#partialLine = rest
    this.#limitStart(this.#syncTimeoutMs, 'the session showed no spawn server')
    return undefined
  }

  #dispatch(frame: SpawnFrame): void {
    const message = parseServerFrame(frame)
    if (!message) return
    const { type, id } = message
    if (message.type === 'ready') {
      if (this.#state === 'ready') return this.terminate('the server reported ready twice', 'protocol')
      if (message.protocol !== spawnProtocol)
        return this.terminate(`the server speaks protocol ${message.protocol}, not ${spawnProtocol}`, 'protocol')
      this.#state = 'ready'
      clearTimeout(this.#startTimer)
      return this.#ready.resolve()
    }
    if (this.#state !== 'ready') return this.terminate(`the server sent a ${type} frame before ready`, 'protocol')
    if (message.type === 'pong') {
      this.#pingSentAt = undefined
      return
    }
    const sink = this.#processes.get(id)
    if (!sink) return this.terminate(`the server sent a ${type} frame for unknown process ${id}`, 'protocol')
    if (message.type === 'spawned') return
    if ('bytes' in message) return sink.onData(message.type, message.bytes)
    this.#forget(id)
    if (message.type === 'close') return sink.onExit(message.code, message.signal)
    const [file = '', ...args] = sink.spawnargs
    sink.onSpawnFailed(new RemoteSpawnError(message.code, message.text, file, args))
  }

  #forget(id: number): void {
    this.#processes.delete(id)
    if (this.#processes.size > 0) return
    clearInterval(this.#pingTimer)
    this.#pingTimer = undefined
    this.#pingSentAt = undefined
  }
}

/** The bytes between a frame's length and its payload. */
const frameHeaderBytes = 5

type ServerMessage = { id: number } & (
  | { type: 'ready'; protocol: number }
  | { type: 'spawned' }
  | { type: 'pong' }
  | { type: 'spawnError'; code: string; text: string }
  | { type: 'stdout' | 'stderr'; bytes: Uint8Array }
  | { type: 'close'; code: number | null; signal: NodeJS.Signals | null }
)

/** Reads one frame. Nothing for a kind that this version doesn't know, or for a damaged message. */
function parseServerFrame({ type, id, payload }: SpawnFrame): ServerMessage | undefined {
  if (type === 'stdout' || type === 'stderr') return { type, id, bytes: payload }
  if (type === 'pong') return { type, id }
  const body = readBody(payload)
  if (type === 'ready')
    return isCount(body.protocol) && isCount(body.pid) ? { type, id, protocol: body.protocol } : undefined
  if (type === 'spawned') return isCount(body.pid) ? { type, id } : undefined
  if (type === 'spawnError') {
    const text = typeof body.message === 'string' ? body.message : ''
    return typeof body.code === 'string' ? { type, id, code: body.code, text } : undefined
  }
  if (type !== 'close') return undefined
  const { code, signal } = body
  if (!(code === null || Number.isInteger(code)) || !(signal === null || typeof signal === 'string')) return undefined
  const known = typeof signal === 'string' && /^SIG[A-Z\d]+$/.test(signal) ? (signal as NodeJS.Signals) : null
  return { type, id, code: code as number | null, signal: known }
}

function readBody(payload: Uint8Array): JsonRecord {
  const body = parseJson(new TextDecoder().decode(payload))
  return isRecord(body) ? body : {}
}
