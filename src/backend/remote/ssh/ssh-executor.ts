import type { ChildProcess } from 'node:child_process'
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'
import { shellQuote } from '#common/text/shell-quote.ts'
import type { TimeoutHold } from '#backend/foundation/processes/time-limit.ts'
import { explainExit, withDetails } from '../command-errors.ts'
import {
  neverHeld,
  type CopyOptions,
  type RemoteChild,
  type RemoteExecutor,
  type RemoteSpawnOptions,
} from '../remote-executor.ts'
import type { AskpassHandle } from './askpass/askpass-handle.ts'
import { buildSshCommandArgs } from './command-line.ts'
import type { DialConfig } from './dial-config.ts'
import { runSsh, startSsh, type SshOutput } from './run-ssh.ts'

const keptErrorLength = 500
/** A line between the output of the shell's start files and that of the command. */
const outputMark = 'orvane-output'
const untilOutput = new RegExp(`^[^]*?${outputMark}\\n`)

/** Runs each command through an SSH client of its own; with a control path, the master connection carries it. */
export class SshCommandExecutor implements RemoteExecutor {
  readonly promptHold: TimeoutHold
  readonly #config: DialConfig
  readonly #askpass: AskpassHandle | undefined
  readonly #signal: AbortSignal | undefined
  readonly #controlPath: string | undefined

  constructor(config: DialConfig, askpass?: AskpassHandle, signal?: AbortSignal, controlPath?: string) {
    this.#config = config
    this.#askpass = askpass
    this.#signal = signal
    this.#controlPath = controlPath
    this.promptHold = askpass?.prompts ?? neverHeld
  }

  buildArgs(command: string, args: readonly string[]): string[] {
    return buildSshCommandArgs(this.#config, command, args, this.#dial)
  }

  /** The arguments for a command line that is passed on as it is, because the host's shell has rules of its own. */
  buildRawArgs(rawCommand: string): string[] {
    return buildSshCommandArgs(this.#config, '', [], { ...this.#dial, rawCommand })
  }

  async execFile(command: string, args: readonly string[], timeoutMs?: number): Promise<SshOutput> {
    const marked = ['-c', `echo ${outputMark}; exec "$@"`, 'sh', command, ...args]
    const run = await this.#run(this.buildArgs('sh', marked), timeoutMs)
    return { ...run, stdout: run.stdout.replace(untilOutput, '') }
  }

  execRaw(rawCommand: string, timeoutMs?: number): Promise<SshOutput> {
    return this.#run(this.buildRawArgs(rawCommand), timeoutMs)
  }

  spawn(command: string, args: readonly string[], options: RemoteSpawnOptions): ChildProcess {
    return this.#start(this.buildArgs(command, args), options)
  }

  spawnRaw(rawCommand: string, options: RemoteSpawnOptions): ChildProcess {
    return this.#start(this.buildRawArgs(rawCommand), options)
  }

  copyToRemote(localPath: string, remotePath: string, options?: CopyOptions): Promise<void> {
    return copyThroughShell(this, 'ssh', localPath, remotePath, options)
  }

  get #dial() {
    return { askpass: this.#askpass, controlPath: this.#controlPath }
  }

  #run(args: string[], timeoutMs: number | undefined) {
    return runSsh('ssh', args, { askpass: this.#askpass, signal: this.#signal, timeoutMs })
  }

  #start(args: string[], { stdio }: RemoteSpawnOptions) {
    return startSsh(args, { askpass: this.#askpass, signal: this.#signal, stdio: [...stdio] })
  }
}

/**
 * Copies a file through the standard input of a shell, for a host that may lack every other way. `label` names the
 * program that leads there.
 */
export async function copyThroughShell(
  executor: Pick<RemoteExecutor, 'spawn'>,
  label: string,
  localPath: string,
  remotePath: string,
  { onBytes, signal }: CopyOptions = {},
): Promise<void> {
  signal?.throwIfAborted()
  const child = executor.spawn('sh', ['-c', `cat > ${shellQuote(remotePath)}`], { stdio: ['pipe', 'ignore', 'pipe'] })
  let said = ''
  child.stderr?.setEncoding('utf8').on('data', (text: string) => (said = (said + text).slice(-keptErrorLength)))
  if (!child.stdin) throw new Error(`${label} spawn did not expose stdin`)
  const ended = waitForExit(child)
  const stop = () => child.kill('SIGTERM')
  signal?.addEventListener('abort', stop)
  let bytes = 0
  const count = async function* (chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      yield chunk
      onBytes?.((bytes += chunk.length))
    }
  }
  const written = pipeline(createReadStream(localPath), count, child.stdin)
  // A host that ends the copy says why by its exit code; the broken pipe is only what follows from it.
  const [exit, write] = await Promise.allSettled([
    ended,
    written.catch((err: NodeJS.ErrnoException) => endUnlessBroken(err)),
  ])
  signal?.removeEventListener('abort', stop)
  signal?.throwIfAborted()
  if (exit.status === 'rejected') throw exit.reason
  if (write.status === 'rejected') throw write.reason
  if (exit.value !== 0) {
    throw new Error(withDetails(`${label} copy exited with code ${exit.value}`, explainExit(exit.value, said)))
  }

  function endUnlessBroken(err: NodeJS.ErrnoException) {
    if (brokenPipeCodes.has(err.code)) return
    child.kill('SIGTERM')
    throw err
  }
}

/** The failures of a write whose reader has gone. Which of them comes depends on how far the write was. */
const brokenPipeCodes = new Set<unknown>(['EPIPE', 'ECANCELED', 'ERR_STREAM_PREMATURE_CLOSE'])

const waitForExit = (child: RemoteChild) =>
  new Promise<number | null>((resolve, reject) => child.once('error', reject).once('close', resolve))
