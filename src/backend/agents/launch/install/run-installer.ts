import { stripVTControlCharacters } from 'node:util'
import type { MutationResult } from '#common/agents/installs.ts'
import type { AgentAdapterId, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { InstallMethod } from '#backend/agents/adapters/members/install.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { startPipedProgram, stopProgram, type ProgramToRun } from '../piped-program.ts'
import { powershellErrorMessage } from './powershell-error.ts'
import { shellStart, type Shell } from './shell-commands.ts'

export const installTimeoutMs = 1_200_000
const tailCharacters = 4000

export interface InstallerRun extends MutationResult {
  outputTail: string
  /** Whether the second try, into the user's home, has succeeded; absent without one. */
  usedUserPrefixFallback?: boolean
}

interface RunOptions {
  signal: AbortSignal
  onOutput: (chunk: string) => void
  timeoutMs?: number
}

/** Runs an installer without input, because nobody can answer its questions. */
export async function runInstaller(
  program: ProgramToRun,
  { signal, onOutput, timeoutMs = installTimeoutMs }: RunOptions,
): Promise<InstallerRun> {
  if (signal.aborted) return { exitCode: 1, stopped: 'cancelled', outputTail: '' }
  let tail = ''
  const running = startPipedProgram(program, (chunk) => {
    tail = (tail + chunk).slice(-tailCharacters)
    onOutput(chunk)
  })
  running.child.stdin.end()
  const stop = Promise.withResolvers<'cancelled' | 'timed-out'>()
  const timer = setTimeout(stop.resolve, timeoutMs, 'timed-out').unref()
  const cancel = () => stop.resolve('cancelled')
  signal.addEventListener('abort', cancel)
  const end = await Promise.race([running.exited, stop.promise])
  clearTimeout(timer)
  signal.removeEventListener('abort', cancel)
  if (typeof end === 'object') return { exitCode: end.exitCode ?? 1, outputTail: stripVTControlCharacters(tail) }
  await stopProgram(running)
  // The shell may be gone before what it started, which would go on beside the next install.
  running.forceKill()
  return { exitCode: 1, stopped: end, outputTail: stripVTControlCharacters(tail) }
}

/**
 * Runs an install method. A global `npm` install that may not write its folder is tried once more, into the user's
 * home.
 */
export async function runInstallMethod(
  { id: methodId, shell, command }: InstallMethod,
  options: RunOptions & { adapterId: AgentAdapterId; env: Environment; logger: ScopedLogger },
): Promise<InstallerRun> {
  const { adapterId, env, logger, onOutput, timeoutMs = installTimeoutMs } = options
  const deadline = Date.now() + timeoutMs
  const first = await runInstaller({ ...shellStart(shell, command), env }, options)
  if (first.exitCode === 0 || first.stopped || !/\bEACCES\b/.test(first.outputTail)) return first
  const retryCommand = withUserPrefix(command, shell)
  if (retryCommand === command) return first
  logger.info('adapter-install-eacces-retry', { adapterId, methodId, originalCommand: command, retryCommand })
  onOutput('\n[orvane] Global npm install failed with EACCES — retrying with a user-local prefix.')
  onOutput(`\n[orvane] Retrying: ${retryCommand}\n`)
  const left = Math.max(0, deadline - Date.now())
  const retry = await runInstaller({ ...shellStart(shell, retryCommand), env }, { ...options, timeoutMs: left })
  return { ...retry, usedUserPrefixFallback: retry.exitCode === 0 }
}

/** Sends a global `npm` install into the user's home. Orvane looks for programs there, too. */
function withUserPrefix(command: string, shell: Shell): string {
  if (command.includes('--prefix')) return command
  const home = shell === 'cmd' ? '%USERPROFILE%' : '$HOME'
  return command.replace(/\bnpm (?:install|i) (?:-g|--global)\b/, (start) => `${start} --prefix "${home}/.npm-global"`)
}

/** The line in which an installer says what went wrong. */
export function findReportedError(outputTail: string): string | undefined {
  const lines = outputTail.split(/[\r\n]+/)
  const reported = /^(?:npm )?(?:error\b|ERR!|fatal\b|failed\b|[✗✘])/i
  return powershellErrorMessage(lines) ?? lines.map((line) => line.trim()).findLast((line) => reported.test(line))
}
