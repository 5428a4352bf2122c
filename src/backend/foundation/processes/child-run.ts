import { spawn } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { endChild, hasExited } from './kill.ts'
import { startTimeLimit } from './time-limit.ts'
import type { TimeoutHold } from './time-limit.ts'

export interface ChildRunOptions {
  cwd?: string
  /** The whole environment of the child; without it the child inherits ours. */
  env?: NodeJS.ProcessEnv
  signal?: AbortSignal
  /** Text for the child's standard input; without it the child has none. */
  input?: string | Uint8Array
  /** 0 means no limit. */
  timeoutMs: number
  timeoutHold?: TimeoutHold
  /** Waits for a child that overran its limit to end, instead of answering at once. */
  awaitOverrun?: boolean
  /** A child that writes more than this to one stream is ended. */
  outputCapBytes?: number
  windowsVerbatimArguments?: boolean
  onSpawn?: (child: ChildProcess) => void
}

export interface ChildRun {
  stdout: Buffer
  stderr: Buffer
  /** Null when the child did not exit by itself. */
  exitCode: number | null
  exitSignal: NodeJS.Signals | null
  /** Why we ended the child. */
  endedBy?: 'time-limit' | 'abort' | 'output-cap'
  /** Why the child could not be run. `atOnce`: the attempt itself was refused, before any process was tried. */
  startError?: { error: NodeJS.ErrnoException; atOnce: boolean }
}

/**
 * Runs a program, without a shell, to the first of: its end, its time limit, the abort signal, a failure to start.
 * Never fails. A child that is left behind by a time limit or an abort is still forced to end.
 */
export function runChild(program: string, args: readonly string[], options: ChildRunOptions): Promise<ChildRun> {
  const { signal, input, outputCapBytes = Infinity } = options
  const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] }
  let endedBy: ChildRun['endedBy']

  return new Promise((resolve) => {
    let settled = false
    let cancelLimit = () => {}
    const settle = (outcome: Partial<ChildRun>) => {
      if (settled) return
      settled = true
      cancelLimit()
      signal?.removeEventListener('abort', abort)
      const [stdout, stderr] = [Buffer.concat(output.stdout), Buffer.concat(output.stderr)]
      resolve({ stdout, stderr, exitCode: null, exitSignal: null, ...(endedBy && { endedBy }), ...outcome })
    }
    const end = (reason: NonNullable<ChildRun['endedBy']>, answerNow: boolean) => {
      const isOver = hasExited(child)
      if (!endedBy) endChild(child)
      // Only its output was still held open, by a program that it left in the background: its own answer stands.
      if (isOver && reason === 'time-limit') return
      endedBy ??= reason
      if (answerNow) settle({})
    }
    const abort = () => end('abort', true)

    if (signal?.aborted) return settle({ endedBy: 'abort' })
    let child: ChildProcess
    try {
      child = spawn(program, args, {
        stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
        windowsHide: true,
        ...(options.cwd !== undefined && { cwd: options.cwd }),
        ...(options.env && { env: options.env }),
        ...(options.windowsVerbatimArguments && { windowsVerbatimArguments: true }),
      })
    } catch (err) {
      return settle({ startError: { error: err as NodeJS.ErrnoException, atOnce: true } })
    }

    for (const name of ['stdout', 'stderr'] as const) {
      let bytes = 0
      child[name]?.on('data', (chunk: Buffer) => {
        if (settled || bytes > outputCapBytes) return
        output[name].push(chunk.subarray(0, outputCapBytes - bytes))
        bytes += chunk.length
        if (bytes > outputCapBytes) end('output-cap', false)
      })
    }
    child.once('error', (error) => settle({ startError: { error, atOnce: false } }))
    child.once('close', (exitCode, exitSignal) => settle({ exitCode, exitSignal }))
    signal?.addEventListener('abort', abort, { once: true })
    cancelLimit = startTimeLimit(options.timeoutMs, () => end('time-limit', !options.awaitOverrun), options.timeoutHold)

    // A program may end without reading what it is given.
    child.stdin?.on('error', () => {})
    child.stdin?.end(input)
    if (child.pid !== undefined) options.onSpawn?.(child)
  })
}
