import { spawn, type ChildProcess } from 'node:child_process'
import { homedir } from 'node:os'
import { once } from '#common/collections/once.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import { runExecFile, spawnWithInput, type ProgramOutput } from '#backend/foundation/processes/run-program.ts'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import {
  neverHeld,
  type CopyOptions,
  type RemoteExecutor,
  type RemoteSpawnOptions,
} from '#backend/remote/remote-executor.ts'
import { copyThroughShell } from '#backend/remote/ssh/ssh-executor.ts'

const standardTimeoutMs = 30_000

export const wslProgram = (): string => windowsSystemProgram('wsl.exe')

/**
 * Decodes the output of `wsl.exe`. Programs in a distribution write UTF-8, and `wsl.exe` itself UTF-16, where every
 * other byte is NUL.
 */
export function decodeWslOutput(bytes: Buffer): string {
  const start = bytes.subarray(0, 64)
  const nulls = start.filter((byte) => byte === 0).length
  return bytes.toString(nulls * 3 > start.length ? 'utf16le' : 'utf8')
}

/**
 * Runs commands in a distribution of this machine. Scripts go through standard input, because `wsl.exe` hands its
 * command line to a shell.
 */
export class WslCommandExecutor implements RemoteExecutor {
  readonly promptHold = neverHeld
  readonly #distro: string
  readonly #signal: AbortSignal | undefined
  readonly #program: string
  readonly #home = once(async () => (await this.execFile('sh', ['-c', 'printf %s "$HOME"'])).stdout)

  constructor(distro: string, signal?: AbortSignal, program: string = wslProgram()) {
    this.#distro = distro
    this.#signal = signal
    this.#program = program
  }

  async execFile(
    command: string,
    args: readonly string[],
    timeoutMs: number = standardTimeoutMs,
  ): Promise<ProgramOutput> {
    const script = scriptOf(command, args)
    if (!script)
      return runExecFile(this.#program, this.#argsOf(command, args), timeoutMs, {
        cwd: homedir(),
        decodeOutput: decodeWslOutput,
        ...(this.#signal && { signal: this.#signal }),
      })
    const shell = this.#argsOf('sh', script.args)
    return spawnWithInput(this.#program, shell, script.text, timeoutMs, this.#signal, decodeWslOutput)
  }

  spawn(command: string, args: readonly string[], { stdio }: RemoteSpawnOptions): ChildProcess {
    const script = stdio[0] === 'ignore' ? scriptOf(command, args) : undefined
    const child = spawn(this.#program, script ? this.#argsOf('sh', script.args) : this.#argsOf(command, args), {
      cwd: homedir(),
      windowsHide: true,
      stdio: script ? ['pipe', stdio[1], stdio[2]] : [...stdio],
      ...(this.#signal && { signal: this.#signal }),
    })
    if (script) child.stdin?.on('error', () => {}).end(script.text)
    return child
  }

  /** Copies a file into the distribution. A relative path begins at the home folder there. */
  async copyToRemote(localPath: string, remotePath: string, options?: CopyOptions): Promise<void> {
    if (this.#signal?.aborted) throw abortError(this.#signal)
    const path = remotePath.startsWith('/') ? remotePath : `${await this.#home()}/${remotePath}`
    await copyThroughShell(this, 'wsl', localPath, path, options)
  }

  #argsOf(command: string, args: readonly string[]): string[] {
    return ['-d', this.#distro, '--', command, ...args]
  }
}

/** Makes a script for standard input out of the command `sh -c TEXT NAME ARGS`. */
function scriptOf(command: string, [flag, text, _name, ...rest]: readonly string[]) {
  if (command !== 'sh' || flag !== '-c' || text === undefined) return undefined
  return { text, args: ['-s', '--', ...rest] }
}
