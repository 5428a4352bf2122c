import { StringDecoder } from 'node:string_decoder'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import type { TimeoutHold } from '#backend/foundation/processes/time-limit.ts'
import type { RemoteChild } from '../remote-executor.ts'
import { takeStages } from './stage-markers.ts'
import { createStallDeadline, type StallDeadline } from './stall-deadline.ts'

export type OnProgress = (progress: StageProgress) => void

export interface StagedCommandOptions {
  signal?: AbortSignal | undefined
  stallMs: number
  ceilingMs?: number | undefined
  label?: string
  onProgress?: OnProgress | undefined
  /** Stops the time limits while the person answers a question of the connection that carries the command. */
  promptHold?: TimeoutHold | undefined
  decodeOutput?: ((bytes: Buffer) => string) | undefined
  /** Text for the command's standard input, which is closed after it. */
  input?: string
}

export interface StagedCommandResult {
  code: number | null
  /** Standard output without the stage markers. */
  stdout: string
  stderrTail: string
}

const keptErrorLength = 4096

/** Reports each stage once, however often the command prints it. */
export class ProgressReporter {
  #last: StageProgress | undefined
  readonly #onProgress: OnProgress | undefined

  constructor(onProgress: OnProgress | undefined) {
    this.#onProgress = onProgress
  }

  report(progress: StageProgress): void {
    const last = this.#last
    if (last?.stage === progress.stage && last.bytesDone === progress.bytesDone) return
    this.#last = progress
    this.#onProgress?.(progress)
  }
}

/** A running command, as the code sees it that waits for something in its output. */
export interface RunningCommand {
  /** The command's output so far, without the stage markers. */
  output: () => string
  errorTail: () => string
}

/**
 * Follows a command until `wait` settles, the command fails to start, the deadline passes or the signal fires. The
 * command has ended afterwards.
 */
export async function followStages<T>(
  child: RemoteChild,
  {
    deadline,
    signal,
    onStage,
    decodeOutput,
  }: {
    deadline: StallDeadline
    signal?: AbortSignal | undefined
    onStage: (stage: StageProgress) => void
    decodeOutput?: ((bytes: Buffer) => string) | undefined
  },
  wait: (command: RunningCommand, settle: (value: T) => void, fail: (err: unknown) => void) => void | (() => void),
): Promise<T> {
  const { promise, resolve, reject } = Promise.withResolvers<T>()
  const decoders = { stdout: new StringDecoder('utf8'), stderr: new StringDecoder('utf8') }
  let stdout = ''
  let stderrTail = ''
  const command: RunningCommand = { output: () => stdout, errorTail: () => stderrTail }
  const takeOutput = (bytes: Buffer) => {
    deadline.touch()
    const taken = takeStages(stdout + (decodeOutput?.(bytes) ?? decoders.stdout.write(bytes)))
    taken.stages.forEach(onStage)
    stdout = taken.rest
    look?.()
  }
  const takeErrors = (bytes: Buffer) => {
    deadline.touch()
    stderrTail = (stderrTail + (decodeOutput?.(bytes) ?? decoders.stderr.write(bytes))).slice(-keptErrorLength)
  }
  const abort = () => reject(abortError(signal!))

  child.stdout?.on('data', takeOutput)
  child.stderr?.on('data', takeErrors)
  child.once('error', reject)
  signal?.addEventListener('abort', abort, { once: true })
  const look = wait(command, resolve, reject) ?? undefined
  try {
    if (signal?.aborted) throw abortError(signal)
    return await Promise.race([promise, deadline.expiry])
  } catch (err) {
    if (!child.killed) child.kill('SIGTERM')
    throw err
  } finally {
    deadline.cancel()
    signal?.removeEventListener('abort', abort)
    child.stdout?.off('data', takeOutput)
    child.stderr?.off('data', takeErrors)
    child.off('error', reject)
    // It may still end with an error that nobody waits for.
    child.on('error', () => {})
  }
}

/** Runs a command that prints its stages on a host, to its end. */
export async function runStagedCommand(
  child: RemoteChild,
  { signal, stallMs, ceilingMs, label, onProgress, promptHold, decodeOutput, input }: StagedCommandOptions,
): Promise<StagedCommandResult> {
  const deadline = createStallDeadline({ stallMs, ceilingMs, label, promptHold })
  const reporter = new ProgressReporter(onProgress)
  child.stdin?.on('error', () => {})
  child.stdin?.end(input)
  return followStages<StagedCommandResult>(
    child,
    { deadline, signal, decodeOutput, onStage: (progress) => reporter.report(progress) },
    ({ output, errorTail }, settle) => {
      child.once('close', (code: number | null) => settle({ code, stdout: output(), stderrTail: errorTail() }))
    },
  )
}
