import { readFile } from 'node:fs/promises'
import { errorMessage } from '#common/text/error-message.ts'
import { ownPidNamespace, parseProcStat } from './process-table.ts'
import { runExecFile } from './run-program.ts'
import type { ExecResult } from './run-program.ts'
import { sleep as realSleep } from './sleep.ts'
import { windowsSystemProgram } from './windows-system-program.ts'

/**
 * A process as it survives the reuse of its id. Two identities are the same process when both fields are equal.
 * An empty `startIdentity` means "not known".
 */
export interface ProcessIdentity {
  pid: number
  startIdentity: string
}

/** A process identity as it was stored, with the PID namespace that its pid counts in, where that is known. */
export interface RecordedProcess extends ProcessIdentity {
  pidNamespace?: string | null
}

export type ProcessProbe =
  | { status: 'found'; identity: ProcessIdentity }
  | { status: 'dead' }
  | { status: 'unknown'; reason: string }

export type ProcessLiveness = { liveness: 'alive' } | { liveness: 'dead' } | { liveness: 'unknown'; reason: string }

export interface ProbeOptions {
  platform?: NodeJS.Platform
  readTextFile?: (path: string) => Promise<string>
  runCommand?: (
    program: string,
    args: string[],
    options: { timeoutMs: number; env?: NodeJS.ProcessEnv },
  ) => Promise<ExecResult>
  sleep?: (ms: number) => Promise<void>
  /** The Orbiter executable; on Windows it answers faster than PowerShell. */
  identityCommand?: string
}

/** How the Orbiter executable, asked with `--identity`, says that a pid has no process. */
export const noSuchProcessExitCode = 43

const probeTimeoutMs = 10_000
const nativeProbeTimeoutMs = 3000
const maxAttempts = 3
const retryPauseMs = 100

const isPid = (pid: number) => Number.isSafeInteger(pid) && pid > 0

/** Reads who has `pid` now. Never fails: a reading that does not succeed after a few attempts is "unknown". */
export async function probeProcessIdentity(pid: number, options: ProbeOptions = {}): Promise<ProcessProbe> {
  if (!isPid(pid)) return { status: 'dead' }
  const { sleep = realSleep } = options
  for (let attempt = 1; ; attempt += 1) {
    const answer = await probeOnce(pid, options).catch((err: unknown) => unknown(errorMessage(err)))
    if (answer.status !== 'unknown' || attempt === maxAttempts) return answer
    await sleep(retryPauseMs)
  }
}

let ownIdentity: ProcessIdentity | undefined

/** The back end's own identity, read once. */
export async function readOwnIdentity(options: ProbeOptions = {}): Promise<ProcessIdentity | null> {
  if (!ownIdentity) {
    const answer = await probeProcessIdentity(process.pid, options)
    if (answer.status === 'found') ownIdentity = answer.identity
  }
  return ownIdentity ?? null
}

/** Whether a recorded process still runs. "unknown" is a reason to leave it alone. */
export async function checkProcessLiveness(
  recorded: RecordedProcess,
  options: ProbeOptions = {},
): Promise<ProcessLiveness> {
  const { pid, startIdentity, pidNamespace } = recorded
  if (!isPid(pid) || !startIdentity) return { liveness: 'dead' }
  if (pid === process.pid && ownIdentity?.startIdentity === startIdentity) return { liveness: 'alive' }
  if (isForeignPidNamespace(pidNamespace)) {
    return { liveness: 'unknown', reason: 'recorded in another PID namespace' }
  }
  const answer = await probeProcessIdentity(pid, options)
  if (answer.status === 'unknown') return { liveness: 'unknown', reason: answer.reason }
  const isSame = answer.status === 'found' && answer.identity.startIdentity === startIdentity
  return { liveness: isSame ? 'alive' : 'dead' }
}

/** A pid that was recorded in another PID namespace says nothing in ours. */
export function isForeignPidNamespace(recorded: string | null | undefined): boolean {
  return Boolean(recorded) && recorded !== ownPidNamespace()
}

async function probeOnce(pid: number, options: ProbeOptions): Promise<ProcessProbe> {
  const { platform = process.platform, readTextFile = readUtf8, runCommand = runLimited, identityCommand } = options
  if (platform === 'linux') return probeLinux(pid, readTextFile)
  if (platform === 'darwin') return probeMac(pid, runCommand)
  if (platform !== 'win32') return unknown(`unsupported platform ${platform}`)
  if (!identityCommand) return probePowerShell(pid, runCommand)

  const native = await probeNative(pid, identityCommand, runCommand)
  if (native.status !== 'miss') return native
  const answer = await probePowerShell(pid, runCommand)
  if (answer.status !== 'unknown') return answer
  return unknown(`${native.reason}; ${answer.reason || 'powershell probe inconclusive'}`)
}

type RunCommand = NonNullable<ProbeOptions['runCommand']>

const found = (pid: number, startIdentity: string): ProcessProbe => ({
  status: 'found',
  identity: { pid, startIdentity },
})
const unknown = (reason: string) => ({ status: 'unknown', reason }) as const
const readUtf8 = (path: string) => readFile(path, 'utf8')
const runLimited: RunCommand = (program, args, { timeoutMs, env }) =>
  runExecFile(program, args, timeoutMs, env ? { env: { ...process.env, ...env } } : {})

async function probeLinux(pid: number, readTextFile: (path: string) => Promise<string>): Promise<ProcessProbe> {
  let line: string
  try {
    line = await readTextFile(`/proc/${pid}/stat`)
  } catch (err) {
    const code = (err as NodeJS.ErrnoException).code
    if (code === 'ENOENT' || code === 'ESRCH') return { status: 'dead' }
    return unknown(`stat read failed: ${code ?? errorMessage(err)}`)
  }
  const stat = parseProcStat(line)
  // A zombie keeps its stat file until its parent takes note of its end.
  if (stat?.state === 'Z' || stat?.state === 'X') return { status: 'dead' }

  let bootId: string
  try {
    bootId = (await readTextFile('/proc/sys/kernel/random/boot_id')).trim().toLowerCase()
  } catch (err) {
    return unknown(`boot id unreadable: ${errorMessage(err)}`)
  }
  const startIdentity = stat && linuxStartIdentity(bootId, stat.startTicks)
  return startIdentity ? found(pid, startIdentity) : unknown('stat or boot id unparsable')
}

/** A process's start time, tied to one boot of the machine, since both pids and clock ticks begin again with each. */
export function linuxStartIdentity(bootId: string, startTicks: string | null): string | null {
  return startTicks && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(bootId)
    ? `linux:${bootId}:${startTicks}`
    : null
}

async function probeMac(pid: number, runCommand: RunCommand): Promise<ProcessProbe> {
  const result = await runCommand('/bin/ps', ['-p', String(pid), '-o', 'lstart='], {
    timeoutMs: probeTimeoutMs,
    env: { LC_ALL: 'C', TZ: 'UTC' },
  })
  const started = result.stdout.trim().replace(/\s+/g, ' ')
  if (isPlainNo(result, 1) && !started && !result.stderr.trim()) return { status: 'dead' }
  if (result.exitCode !== 0 || !/^[A-Z][a-z]{2} [A-Z][a-z]{2} \d{1,2} \d{2}:\d{2}:\d{2} \d{4}$/.test(started)) {
    return unknown(`ps exit ${result.exitCode}: ${result.stderr.trim()}`)
  }
  return found(pid, `darwin:${started}`)
}

async function probePowerShell(pid: number, runCommand: RunCommand): Promise<ProcessProbe> {
  const result = await runCommand(
    windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe'),
    ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', startTicksScript(pid)],
    { timeoutMs: probeTimeoutMs },
  )
  const ticks = result.stdout.trim()
  if (isPlainNo(result, 3) && !ticks) return { status: 'dead' }
  if (result.exitCode !== 0 || !/^\d+$/.test(ticks)) {
    return unknown(`powershell exit ${result.exitCode}: ${result.stderr.trim()}`)
  }
  return found(pid, `win32:${ticks}`)
}

/** Asks Windows' management service for a process's start time, which some processes hide from everyone else. */
const startTicksScript = (pid: number) =>
  [
    `$ErrorActionPreference = 'Stop'`,
    `try { $p = Get-Process -Id ${pid} } catch { if ($_.CategoryInfo.Category -eq 'ObjectNotFound') { exit 3 }; throw }`,
    `try { $t = $p.StartTime } catch { $t = $null }`,
    `if ($null -eq $t) { $c = Get-CimInstance -ClassName Win32_Process -Filter 'ProcessId = ${pid}'; if ($null -eq $c) { exit 3 }; $t = $c.CreationDate }`,
    `[Console]::Out.Write($t.ToUniversalTime().Ticks)`,
  ].join('; ')

async function probeNative(
  pid: number,
  identityCommand: string,
  runCommand: RunCommand,
): Promise<ProcessProbe | { status: 'miss'; reason: string }> {
  let result: ExecResult
  try {
    result = await runCommand(identityCommand, ['--identity', String(pid)], { timeoutMs: nativeProbeTimeoutMs })
  } catch (err) {
    return { status: 'miss', reason: errorMessage(err) }
  }
  const answer = result.stdout.trim()
  if (result.exitCode === 0 && /^win32:\d+$/.test(answer)) return found(pid, answer)
  if (isPlainNo(result, noSuchProcessExitCode) && !answer) return { status: 'dead' }
  return { status: 'miss', reason: result.stderr.trim() || answer || `native identity probe exited ${result.exitCode}` }
}

const isPlainNo = (result: ExecResult, exitCode: number) => result.exitCode === exitCode && !result.noExitStatus
