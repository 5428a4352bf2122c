import { EventEmitter } from 'node:events'
import { Readable, Writable } from 'node:stream'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import { startTimeLimit } from '#backend/foundation/processes/time-limit.ts'
import type { ProgramOutput } from '#backend/foundation/processes/run-program.ts'
import {
  neverHeld,
  type CopyOptions,
  type RemoteChild,
  type RemoteExecutor,
  type RemoteSpawnOptions,
} from '#backend/remote/remote-executor.ts'
import { copyThroughShell } from '../ssh-executor.ts'
import type { RemoteSpawnSession, SpawnControls, SpawnStream } from './spawn-session.ts'

const standardTimeoutMs = 30_000
const forceAfterMs = 2_000

/** Runs each command as a process of one spawn session. */
export class SessionCommandExecutor implements RemoteExecutor {
  /** Never open, since the session has signed in already. */
  readonly promptHold = neverHeld
  readonly #session: RemoteSpawnSession
  readonly #signal: AbortSignal | undefined

  constructor(session: RemoteSpawnSession, signal?: AbortSignal) {
    this.#session = session
    this.#signal = signal
  }

  spawn(command: string, args: readonly string[], { stdio }: RemoteSpawnOptions): RemoteChild {
    const child = new SessionChild(this.#session, command, args, stdio)
    const signal = this.#signal
    if (!signal) return child
    const abort = () => {
      child.kill('SIGTERM')
      child.fail(abortError(signal))
    }
    if (signal.aborted) queueMicrotask(abort)
    else signal.addEventListener('abort', abort, { once: true })
    child.once('close', () => signal.removeEventListener('abort', abort))
    return child
  }

  async execFile(
    command: string,
    args: readonly string[],
    timeoutMs: number = standardTimeoutMs,
  ): Promise<ProgramOutput> {
    const child = this.spawn(command, args, { stdio: ['ignore', 'pipe', 'pipe'] })
    const [stdout, stderr] = [collect(child.stdout), collect(child.stderr)]
    let isOverrun = false
    const cancelLimit = startTimeLimit(timeoutMs, () => {
      isOverrun = true
      child.kill('SIGTERM')
      const force = setTimeout(() => child.kill('SIGKILL'), forceAfterMs)
      child.once('close', () => clearTimeout(force))
    })
    try {
      const code = await new Promise<number | null>((resolve, reject) =>
        child.once('error', reject).once('close', resolve),
      )
      const overrun = isOverrun ? `\n${command} timed out after ${timeoutMs}ms` : ''
      return { stdout: stdout(), stderr: `${stderr()}${overrun}`.trimStart(), exitCode: (isOverrun ? null : code) ?? 1 }
    } finally {
      cancelLimit()
    }
  }

  copyToRemote(localPath: string, remotePath: string, options?: CopyOptions): Promise<void> {
    return copyThroughShell(this, 'ssh', localPath, remotePath, options)
  }
}

function collect(stream: Readable | null): () => string {
  const chunks: Buffer[] = []
  stream?.on('data', (chunk: Buffer) => chunks.push(chunk))
  return () => Buffer.concat(chunks).toString()
}

/** A process of a spawn session, with the streams and events of a local one. */
class SessionChild extends EventEmitter implements RemoteChild {
  readonly stdin: Writable | null
  readonly stdout: Readable | null
  readonly stderr: Readable | null
  exitCode: number | null = null
  signalCode: NodeJS.Signals | null = null
  killed = false
  readonly #controls: SpawnControls
  #hasFailed = false

  constructor(
    session: RemoteSpawnSession,
    command: string,
    args: readonly string[],
    [stdin, ...outputs]: RemoteSpawnOptions['stdio'],
  ) {
    super()
    const [stdout, stderr] = (['stdout', 'stderr'] as const).map((name, index) =>
      outputs[index] === 'pipe' ? this.#createOutput(name) : null,
    )
    this.stdout = stdout!
    this.stderr = stderr!
    const fail = (error: Error) => {
      this.fail(error)
      this.#end(-1, null)
    }
    this.#controls = session.open(
      {
        spawnargs: [command, ...args],
        onData: (name, bytes) => {
          if (this[name]?.push(bytes) === false) this.#controls.pause(name)
        },
        onSpawnFailed: fail,
        onLost: fail,
        onExit: (code, signal) => {
          this.exitCode = code
          this.signalCode = signal
          this.emit('exit', code, signal)
          this.#end(code, signal)
        },
      },
      command,
      args,
      { stdinPiped: stdin === 'pipe' },
    )
    this.stdin = stdin === 'pipe' ? this.#createInput() : null
  }

  kill(signal: NodeJS.Signals = 'SIGTERM'): boolean {
    this.killed = true
    this.#controls.kill(signal)
    return true
  }

  /**
   * Fails once only: whoever waits for a process listens for a single error, and a session that is aborted ends with
   * its processes.
   */
  fail(error: unknown): void {
    if (this.#hasFailed) return
    this.#hasFailed = true
    this.emit('error', error)
  }

  #createInput(): Writable {
    return new Writable({
      write: (bytes: Buffer, _encoding, done) => this.#controls.writeStdin(bytes, done),
      final: (done) => {
        this.#controls.endStdin()
        done()
      },
    })
  }

  #createOutput(name: SpawnStream): Readable {
    let isOver = false
    const stream = new Readable({
      read: () => {
        if (!isOver) this.#controls?.resume(name)
      },
      destroy: (err, done) => {
        if (!isOver) this.#controls?.closeStream(name)
        done(err)
      },
    })
    this.once('over', () => {
      isOver = true
      stream.push(null)
    })
    return stream
  }

  /** Reports the exit. `close` follows when all output was read. */
  #end(code: number | null, signal: NodeJS.Signals | null): void {
    this.emit('over')
    this.stdin?.destroy()
    const open = [this.stdout, this.stderr].filter((stream) => stream && !stream.closed)
    let left = open.length
    const close = () => this.emit('close', code, signal)
    if (left === 0) return queueMicrotask(close)
    for (const stream of open) stream!.once('close', () => --left === 0 && close())
  }
}
