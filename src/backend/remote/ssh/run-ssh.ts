import { spawn, type ChildProcess, type StdioOptions } from 'node:child_process'
import { tmpdir } from 'node:os'
import { runChild } from '#backend/foundation/processes/child-run.ts'
import type { ProgramOutput } from '#backend/foundation/processes/run-program.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import { askpassSessionVariable } from '#common/remote/askpass-wire.ts'
import type { AskpassHandle } from './askpass/askpass-handle.ts'
import { isAuthRefused, SshBinaryMissingError } from './ssh-errors.ts'

export type SshProgram = 'ssh' | 'scp' | 'ssh-keygen' | 'ssh-keyscan'

export interface SshOutput extends ProgramOutput {
  timedOut?: true
}

export interface RunSshOptions {
  askpass?: AskpassHandle | undefined
  signal?: AbortSignal | undefined
  /** The limit; 30 seconds by default. It stands still while the person is asked. */
  timeoutMs?: number | undefined
  input?: string
}

/** Runs one of the OpenSSH programs to its end. Tests that need no host replace it. */
export type RunSsh = (program: SshProgram, args: readonly string[], options?: RunSshOptions) => Promise<SshOutput>

const standardTimeoutMs = 30_000

/** The environment of an ssh client. Without an askpass, the client can't ask anybody. */
export function sshChildEnv(askpass?: AskpassHandle): NodeJS.ProcessEnv {
  const { ORVANE_USER_ASKPASS: _user, [askpassSessionVariable]: _session, ...env } = process.env
  return { ...env, ...(askpass ? askpass.env : { SSH_ASKPASS_REQUIRE: 'never' }) }
}

/** Fails for an abort and for a missing program; any other outcome is an answer. */
export const runSsh: RunSsh = async (program, args, { askpass, signal, timeoutMs = standardTimeoutMs, input } = {}) => {
  let pid: number | undefined
  const run = await runChild(program, args, {
    ...(signal && { signal }),
    ...(input !== undefined && { input }),
    // Windows looks for a program in the current folder first, which may be anyone's repository.
    cwd: tmpdir(),
    env: sshChildEnv(askpass),
    timeoutMs,
    ...(askpass && { timeoutHold: askpass.prompts }),
    onSpawn: (child) => (pid = child.pid),
  })
  const stderr = run.stderr.toString()
  if (pid !== undefined) askpass?.prompts.spawnEnded(pid, isAuthRefused(stderr))
  if (signal?.aborted) throw abortError(signal)
  if (run.startError) throw startFailure(program, run.startError.error)
  const timedOut = run.endedBy === 'time-limit'
  return {
    stdout: run.stdout.toString(),
    stderr: timedOut ? `${stderr}\n${program} timed out after ${timeoutMs}ms`.trimStart() : stderr,
    exitCode: (run.endedBy ? null : run.exitCode) ?? 1,
    ...(timedOut && { timedOut }),
  }
}

export interface StartSshOptions {
  askpass?: AskpassHandle | undefined
  signal?: AbortSignal | undefined
  stdio: StdioOptions
  /** Answers what the client has printed, where the caller collects it. */
  errorOutput?: () => string
}

/** Starts one of the OpenSSH programs. A failure to start comes as the child's `error` event. */
export function startSsh(
  args: readonly string[],
  { askpass, signal, stdio, errorOutput = () => '' }: StartSshOptions,
): ChildProcess {
  const child = spawn('ssh', args, {
    cwd: tmpdir(),
    env: sshChildEnv(askpass),
    ...(signal && { signal }),
    stdio,
    windowsHide: true,
  })
  const { pid } = child
  if (askpass && pid !== undefined)
    child.once('close', () => askpass.prompts.spawnEnded(pid, isAuthRefused(errorOutput())))
  return child
}

export const startFailure = (program: string, error: NodeJS.ErrnoException): Error =>
  error.code === 'ENOENT' || error.code === 'EACCES' ? new SshBinaryMissingError(program) : error
