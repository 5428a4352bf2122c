/*
 * Runs one command line through a given shell and reports its end as a value, also when the launch
 * itself throws. Output goes to `onOutput` while the command runs, and the promise settles through
 * the child's own `exit` or `error` event. An abort doesn't settle it: it only signals the process
 * tree, and the exit that follows is then told as a stop.
 */
import { spawn } from 'node:child_process'
import { win32 } from 'node:path'
import type { CommandResult } from '#common/repositories/commands.ts'
import { killProcessTree } from '#backend/foundation/processes/kill.ts'
import { isFlatpakSandbox } from '#backend/foundation/processes/process-table.ts'
import { wrapHostLaunch } from '#backend/foundation/processes/host-launch.ts'
import { interpreterArguments } from '#backend/foundation/processes/windows-command-line.ts'

export type CommandEnd = Pick<CommandResult, 'exitCode' | 'error' | 'stopped' | 'lost'>

const maxOutputLength = 64 * 1024
export const keepOutputEnd = (text: string): string => text.slice(-maxOutputLength)

export interface ShellRunOptions {
  cwd: string
  env: NodeJS.ProcessEnv
  onStart: (pid: number) => unknown
  /** Ends the command with all that it has started. */
  signal: AbortSignal
  onOutput: (stream: 'stdout' | 'stderr', text: string) => void
}

/** A server that the command left in the background keeps its output open for ever. */
const outputGraceMs = 1000
const killGraceMs = 3000

/**
 * The order of the checks matters: a stopped command mostly dies by a signal too, and must not be
 * reported as an error. So `(null, 'SIGTERM', true)` gives 128 and `stopped`, `(null, 'SIGKILL',
 * false)` gives 128 with an error, and no code without a signal gives -1 and `lost`.
 */
export function describeEnd(exitCode: number | null, signal: string | null, stopped: boolean): CommandEnd {
  if (stopped) return { exitCode: exitCode ?? 128, stopped }
  if (signal) return { exitCode: exitCode ?? 128, error: `killed by signal ${signal}` }
  return exitCode === null ? { exitCode: -1, lost: true } : { exitCode }
}

/** Runs a command line without a terminal and without input. Never fails. */
export function runInShell(
  shell: string,
  line: string,
  { cwd, env, signal, onStart, onOutput }: ShellRunOptions,
): Promise<CommandEnd> {
  const isCmd = /^cmd(?:\.exe)?$/i.test(win32.basename(shell))
  return new Promise<CommandEnd>((resolve) => {
    if (signal.aborted) return resolve(describeEnd(null, null, true))
    const launch = wrapHostLaunch(shell, isCmd ? interpreterArguments(line) : ['-c', line], {
      forwardEnv: [],
      flatpak: isFlatpakSandbox(),
    })
    const child = spawn(launch.command, launch.args, {
      cwd,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
      windowsVerbatimArguments: isCmd,
    })
    for (const name of ['stdout', 'stderr'] as const) {
      child[name].setEncoding('utf8').on('data', (text: string) => onOutput(name, text))
    }
    // There is no pid when the launch failed; the `error` event then settles the promise.
    if (child.pid) onStart(child.pid)
    let forcing: NodeJS.Timeout | undefined
    const stop = () => {
      killProcessTree(child, 'SIGTERM')
      forcing = setTimeout(() => killProcessTree(child, 'SIGKILL'), killGraceMs).unref()
    }
    signal.addEventListener('abort', stop, { once: true })
    child.once('error', (err) => resolve({ exitCode: -1, error: err.message }))
    child.once('exit', (exitCode, exitSignal) => {
      // From here on the pid may belong to another process, so neither a late abort nor the
      // pending SIGKILL may still fire.
      signal.removeEventListener('abort', stop)
      clearTimeout(forcing)
      // Fixed at the exit, so an abort during the wait for the last output doesn't turn a finished
      // command into a stopped one.
      const end = describeEnd(exitCode, exitSignal, signal.aborted)
      child.once('close', () => resolve(end))
      setTimeout(resolve, outputGraceMs, end).unref()
    })
  }).catch((err: Error): CommandEnd => ({ exitCode: -1, error: err.message }))
}
