import { spawn, type ChildProcess } from 'node:child_process'
import type { Readable } from 'node:stream'
import { killProcessTree } from '#backend/foundation/processes/kill.ts'
import {
  decodeSpawnRequest,
  encodeSpawnFrame,
  SpawnFrameDecoder,
  spawnProtocol,
  spawnStreams,
  type SpawnFrame,
} from '#common/orbiter/spawn-frames.ts'

/** How much input may wait for one process that doesn't read it before all others wait with it. */
const maxUnreadInputBytes = 32 * 1024 * 1024

/**
 * Starts processes for a client at the other end of standard input and output. When the client goes, so does this server,
 * and what it started finds its streams closed, as under a remote shell.
 */
export function runSpawnServer(): void {
  const children = new Map<number, SpawnedProcess>()
  const { stdin, stdout } = process
  const say = (...frame: Parameters<typeof encodeSpawnFrame>) => stdout.write(encodeSpawnFrame(...frame))
  stdout.on('error', () => process.exit()).setMaxListeners(0)
  const decoder = new SpawnFrameDecoder()

  stdin.on('end', () => process.exit())
  stdin.on('data', (chunk: Buffer) => {
    try {
      for (const frame of decoder.push(chunk)) take(frame)
    } catch (err) {
      process.stderr.write(`The client broke the protocol: ${(err as Error).message}\n`)
      process.exit(1)
    }
  })
  say('ready', 0, JSON.stringify({ protocol: spawnProtocol, pid: process.pid }))

  function take({ type, id, payload }: SpawnFrame): void {
    if (type === 'ping') say('pong', id)
    else if (type === 'spawn') children.set(id, start(id, payload))
    // A process that has ended meanwhile takes nothing any more.
    else children.get(id)?.take(type, payload)
  }

  function start(id: number, payload: Uint8Array): SpawnedProcess {
    const { file, args, stdinPiped, ...options } = decodeSpawnRequest(payload)
    const child = spawn(file, args, {
      ...options,
      stdio: [stdinPiped ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      // A group of its own, so that a signal reaches all of a command.
      detached: true,
    })
    const started = new SpawnedProcess(child)
    child.once('spawn', () => say('spawned', id, JSON.stringify({ pid: child.pid })))
    child.on('error', ({ message, code = 'UNKNOWN' }: NodeJS.ErrnoException) => {
      if (child.pid === undefined) say('spawnError', id, JSON.stringify({ code, message }))
    })
    for (const name of ['stdout', 'stderr'] as const) {
      const stream = started.output[name]
      stream?.on('data', (bytes: Buffer) => {
        if (say(name, id, bytes)) return
        stream.pause()
        stdout.once('drain', () => started.resumeUnlessPaused(name))
      })
    }
    child.once('close', (code, signal) => {
      children.delete(id)
      stdin.resume()
      if (child.pid !== undefined) say('close', id, JSON.stringify({ code, signal }))
    })
    return started
  }
}

type StreamName = keyof typeof spawnStreams

class SpawnedProcess {
  readonly #child: ChildProcess
  /** The streams that the client has paused. */
  readonly #paused = new Set<StreamName>()

  constructor(child: ChildProcess) {
    this.#child = child
    child.stdin?.on('error', () => {})
  }

  get output(): Record<StreamName, Readable | null> {
    return this.#child
  }

  take(type: SpawnFrame['type'], payload: Uint8Array): void {
    const { stdin } = this.#child
    if (type === 'stdin') this.#write(payload)
    else if (type === 'stdinEnd') stdin?.end()
    else if (type === 'kill') killProcessTree(this.#child, Buffer.from(payload).toString() as NodeJS.Signals)
    else if (type === 'pause' || type === 'resume' || type === 'closeStream') {
      const name = payload[0] === spawnStreams.stderr ? 'stderr' : 'stdout'
      if (type === 'pause') this.#pause(name)
      else if (type === 'closeStream') this.output[name]?.destroy()
      else {
        this.#paused.delete(name)
        this.resumeUnlessPaused(name)
      }
    }
  }

  resumeUnlessPaused(name: StreamName): void {
    if (!this.#paused.has(name)) this.output[name]?.resume()
  }

  #pause(name: StreamName): void {
    this.#paused.add(name)
    this.output[name]?.pause()
  }

  #write(bytes: Uint8Array): void {
    const { stdin } = this.#child
    // The bytes are a part of what was read, which is used again only after it was written.
    if (!stdin || stdin.write(bytes) || stdin.writableLength < maxUnreadInputBytes) return
    process.stdin.pause()
    stdin.once('drain', () => process.stdin.resume())
  }
}
