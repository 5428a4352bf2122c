/*
 * Wraps another executor so that every command takes a hold before it starts and gives it back
 * once it is over. Calls that return a promise share one helper for this; a spawned child gives
 * its hold back through its own events.
 */
import type { ProgramOutput } from '#backend/foundation/processes/run-program.ts'
import {
  neverHeld,
  type CopyOptions,
  type RemoteChild,
  type RemoteExecutor,
  type RemoteSpawnOptions,
} from '#backend/remote/remote-executor.ts'
import type { SessionCommandExecutor } from '../session/session-executor.ts'

/** Runs commands in a held session, which stays open while one of them runs. */
export class HeldSessionExecutor implements RemoteExecutor {
  readonly promptHold = neverHeld
  readonly #executor: SessionCommandExecutor
  readonly #hold: () => () => void

  constructor(executor: SessionCommandExecutor, hold: () => () => void) {
    this.#executor = executor
    this.#hold = hold
  }

  spawn(command: string, args: readonly string[], options: RemoteSpawnOptions): RemoteChild {
    const release = this.#hold()
    try {
      // A child that emits both events calls `release` twice, so the hold has to bear a second
      // call.
      return this.#executor.spawn(command, args, options).once('error', release).once('close', release)
    } catch (err) {
      release()
      throw err
    }
  }

  execFile(command: string, args: readonly string[], timeoutMs?: number): Promise<ProgramOutput> {
    return this.#whileHeld(() => this.#executor.execFile(command, args, timeoutMs))
  }

  copyToRemote(localPath: string, remotePath: string, options?: CopyOptions): Promise<void> {
    return this.#whileHeld(() => this.#executor.copyToRemote(localPath, remotePath, options))
  }

  async #whileHeld<T>(run: () => Promise<T>): Promise<T> {
    const release = this.#hold()
    try {
      // Without `await`, `finally` would give the hold back while the command still runs.
      return await run()
    } finally {
      release()
    }
  }
}
