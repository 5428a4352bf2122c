import type { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProgramOutput } from '#backend/foundation/processes/run-program.ts'
import type { TimeoutHold } from '#backend/foundation/processes/time-limit.ts'

/** A process on a host, whichever client started it. A `ChildProcess` is one, too. */
export interface RemoteChild extends EventEmitter {
  readonly stdin: Writable | null
  readonly stdout: Readable | null
  readonly stderr: Readable | null
  readonly exitCode: number | null
  readonly signalCode: NodeJS.Signals | null
  readonly killed: boolean
  kill(signal?: NodeJS.Signals): boolean
}

export interface RemoteSpawnOptions {
  /** The process's standard input, output and error output. */
  stdio: readonly ['pipe' | 'ignore', 'pipe' | 'ignore', 'pipe' | 'ignore']
}

export interface CopyOptions {
  /** Called with the number of bytes that were sent so far. */
  onBytes?: ((bytes: number) => void) | undefined
  /** Aborts the copy. */
  signal?: AbortSignal | undefined
}

/** Runs commands on one host, whichever way leads there: SSH, one held session of it, or `wsl.exe`. */
export interface RemoteExecutor {
  /**
   * Runs a command to its end. A command that fails is an answer; an abort is an error. The default limit is 30
   * seconds.
   */
  execFile(command: string, args: readonly string[], timeoutMs?: number): Promise<ProgramOutput>
  spawn(command: string, args: readonly string[], options: RemoteSpawnOptions): RemoteChild
  copyToRemote(localPath: string, remotePath: string, options?: CopyOptions): Promise<void>
  /** Open while one of the commands waits for the person's password, so that time limits stand still. */
  readonly promptHold: TimeoutHold
}

/** The hold of a connection that never asks the person. */
export const neverHeld: TimeoutHold = { isOpen: () => false, watch: () => () => {} }
