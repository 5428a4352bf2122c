import type { ChildProcess } from 'node:child_process'
import { runChild } from './child-run.ts'
import type { ChildRun } from './child-run.ts'
import { abortError } from './sleep.ts'
import type { TimeoutHold } from './time-limit.ts'

export type { TimeoutHold } from './time-limit.ts'

const standardTimeoutMs = 30_000
const outputCapBytes = 16 * 1024 * 1024

export interface ProgramOutput {
  stdout: string
  stderr: string
  /** 1 when the program ended without a code. */
  exitCode: number
}

export interface ExecResult extends ProgramOutput {
  timedOut?: true
  /** Set when the program did not run properly. Without it, the program ran and answered `exitCode`. */
  noExitStatus?: true
}

export type SpawnOutcome =
  | { kind: 'result'; result: ProgramOutput }
  /** The program does not exist or must not be executed. */
  | { kind: 'enoent'; spawnError: NodeJS.ErrnoException }

export interface RunExecFileOptions {
  cwd?: string
  /** The whole environment of the child. */
  env?: NodeJS.ProcessEnv
  signal?: AbortSignal
  /** Hands the argument text to Windows unquoted, as `cmd.exe /d /s /c` needs it. */
  windowsVerbatimArguments?: boolean
  decodeOutput?: (bytes: Buffer) => string
  timeoutHold?: TimeoutHold
  onSpawn?: (child: ChildProcess) => void
}

/** Runs a program to its end. Fails only when `signal` fires, with its reason. A `timeoutMs` of 0 means no limit. */
export async function runExecFile(
  program: string,
  args: readonly string[],
  timeoutMs: number = standardTimeoutMs,
  options: RunExecFileOptions = {},
): Promise<ExecResult> {
  const { decodeOutput = decodeUtf8, ...childOptions } = options
  const run = await runChild(program, args, { ...childOptions, timeoutMs, outputCapBytes, awaitOverrun: true })
  if (options.signal?.aborted) throw abortError(options.signal)
  if (run.startError?.atOnce) {
    return { stdout: '', stderr: run.startError.error.message, exitCode: 1, noExitStatus: true }
  }
  // A program that we ended has not done its work, whatever code it answers that with.
  const code = run.endedBy ? null : run.exitCode
  return {
    stdout: decodeOutput(run.stdout),
    stderr: decodeOutput(run.stderr),
    exitCode: code ?? 1,
    ...(run.endedBy === 'time-limit' && { timedOut: true }),
    ...(code === null && { noExitStatus: true }),
  }
}

/** Runs a program without input; at its time limit it answers at once. Never fails. */
export async function spawnCapture(
  program: string,
  args: readonly string[],
  timeoutMs = 0,
  options: { env?: NodeJS.ProcessEnv; signal?: AbortSignal } = {},
): Promise<SpawnOutcome> {
  const run = await runChild(program, args, { ...options, timeoutMs })
  const spawnError = run.startError?.error
  if (spawnError?.code === 'ENOENT' || spawnError?.code === 'EACCES') return { kind: 'enoent', spawnError }
  return { kind: 'result', result: describeRun(run, program, timeoutMs) }
}

/** Like `spawnCapture`, with `input` on the program's standard input. Fails only when `signal` fires, with its reason. */
export async function spawnWithInput(
  program: string,
  args: readonly string[],
  input: string | Uint8Array,
  timeoutMs: number = standardTimeoutMs,
  signal?: AbortSignal,
  decode: (bytes: Buffer) => string = decodeUtf8,
): Promise<ProgramOutput> {
  const run = await runChild(program, args, { input, timeoutMs, ...(signal && { signal }) })
  if (signal?.aborted) throw abortError(signal)
  return describeRun(run, program, timeoutMs, decode)
}

/**
 * Makes the result of a run. One without an exit code answers 1 and says why, unless the program itself wrote an error.
 */
function describeRun(run: ChildRun, program: string, timeoutMs: number, decode = decodeUtf8): ProgramOutput {
  const stdout = decode(run.stdout)
  const stderr = decode(run.stderr)
  if (run.endedBy === 'time-limit') {
    const message = `${program} timed out after ${timeoutMs}ms`
    return { stdout, stderr: stderr ? `${stderr}\n${message}` : message, exitCode: 1 }
  }
  if (run.exitCode !== null) return { stdout, stderr, exitCode: run.exitCode }
  const reason =
    run.endedBy === 'abort'
      ? 'The operation was aborted'
      : (run.startError?.error.message ?? `terminated by ${run.exitSignal ?? 'signal'}`)
  return { stdout, stderr: stderr || reason, exitCode: 1 }
}

const decodeUtf8 = (bytes: Buffer) => bytes.toString('utf8')
