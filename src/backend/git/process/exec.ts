/*
 * Runs a program to its end and turns the outcome into an answer or an error. `startProcess` does
 * the running; the outcome is then read in a fixed order: the bare exit code if that is all the
 * caller wants, then failures, then the decoded output. The two functions that build errors work
 * from their arguments alone and can be used without `run`.
 */
import { redactSecrets } from '#backend/foundation/crash-privacy/redact-secrets.ts'
import { getLogScope, Logger, withLogScope } from '#backend/foundation/logging/log-scope.ts'
import { CancelledRunError, MissingFolderError, RunError } from './errors.ts'
import { defaultMaxBuffer, startProcess, type ProcessOptions, type ProcessOutcome } from './start-process.ts'

export interface ExecOptions extends Omit<ProcessOptions, 'streams' | 'mayLeaveChildren'> {
  /** For character sets other than `utf8` and `binary`. */
  decode?: (bytes: Buffer, options: { encoding: string }) => Promise<string>
  /** Answers the exit code, or the system's error code, whatever happened. */
  exitCodeOnly?: boolean
  /** What a successful program wrote to its error stream is not logged. */
  quiet?: boolean
}

/** Why a process has no exit code. */
export function failureWithoutExit(
  cmd: string,
  outcome: ProcessOutcome,
  output: { stdout: string; stderr: string },
  maxBuffer = defaultMaxBuffer,
): CancelledRunError | RunError {
  const { endedBy, signal, startError } = outcome
  if (startError instanceof MissingFolderError) return startError
  // A process stopped for too much output is a failure, not a cancellation, and goes on to the
  // buffer message below. A SIGTERM that nobody here accounts for counts as cancelled, with the
  // reason `unknown`.
  if (endedBy !== 'output-limit' && (endedBy || signal === 'SIGTERM')) {
    return new CancelledRunError(cmd, outcome.exitCode, signal ?? 'SIGTERM', endedBy ?? 'unknown')
  }
  const message = endedBy
    ? `Command output exceeded the allocated stdout buffer. Set 'options.maxBuffer' to a larger value than ${maxBuffer} bytes`
    : (startError?.message ?? `Command was ended by ${signal}: ${cmd}`)
  return new RunError({ message, cmd, code: startError?.code }, endedBy ? '' : output.stdout, output.stderr)
}

export const failureByExit = (cmd: string, code: number, stdout: string, stderr: string): RunError =>
  new RunError({ message: `Command failed: ${cmd}\n${stderr}`.trim(), cmd, code }, stdout, stderr)

type Arguments = readonly string[]

function run(
  program: string,
  args: Arguments,
  encoding: string,
  options: ExecOptions & { exitCodeOnly: true },
): Promise<number | string | undefined>
function run(program: string, args: Arguments, encoding: 'buffer', options?: ExecOptions): Promise<Buffer>
function run(program: string, args: Arguments, encoding: string, options?: ExecOptions): Promise<string>
function run(program: string, args: Arguments, encoding: string, options: ExecOptions = {}): Promise<unknown> {
  const runToEnd = async () => {
    const outcome = await startProcess(program, args, options).outcome
    // Leaves before anything can throw for a failed program. One that did not start gives a code
    // such as `ENOENT`, one ended by a signal gives undefined.
    if (options.exitCodeOnly) return outcome.exitCode ?? outcome.startError?.code
    const cmd = [program, ...args].join(' ')
    // Another character set without a `decode` function throws here, after the program has run,
    // even when its error stream is empty.
    const stderr = await decodeOutput(outcome.stderr, encoding, options)
    // A missing exit code also differs from 0, so processes that were stopped or never started
    // land here too.
    if (outcome.exitCode !== 0) {
      const stdout = outcome.endedBy ? '' : await decodeOutput(outcome.stdout, encoding, options)
      if (outcome.exitCode !== undefined) throw failureByExit(cmd, outcome.exitCode, stdout, stderr)
      throw failureWithoutExit(cmd, outcome, { stdout, stderr }, options.maxBuffer)
    }
    // Written as a warning, but only while debug logging is on.
    if (stderr && !options.quiet && Logger.enabled('debug')) {
      Logger.warn(redactSecrets(`[EXEC] '${cmd}' \u2022 ${stderr}`))
    }
    return encoding === 'buffer' ? outcome.stdout : decodeOutput(outcome.stdout, encoding, options)
  }
  // Keeps the caller's log scope, and opens one only where there is none.
  return getLogScope() ? runToEnd() : withLogScope('Exec.run', runToEnd)
}

async function decodeOutput(bytes: Buffer, encoding: string, { decode }: ExecOptions): Promise<string> {
  if (encoding === 'utf8' || encoding === 'buffer') return bytes.toString()
  if (encoding === 'binary') return bytes.toString(encoding)
  if (!decode) throw new Error(`Non-UTF-8 encoding '${encoding}' requested but no decode function configured`)
  return decode(bytes, { encoding })
}

/** Runs a program to its end and answers its standard output. Git itself runs through `Git`. */
export const Exec = { run }
