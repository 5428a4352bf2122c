import type { ScopedLogger } from '../logging/logger.ts'
import { runExecFile, type ExecResult } from './run-program.ts'
import { windowsSystemProgram } from './windows-system-program.ts'

const timeoutMs = 10_000

/**
 * Reads the search paths from the registry and prints them as Base64, because the console's code page would damage
 * folder names outside ASCII.
 */
const script =
  "$p = [System.Environment]::GetEnvironmentVariable('Path','Machine') + ';' + [System.Environment]::GetEnvironmentVariable('Path','User'); [System.Convert]::ToBase64String([System.Text.Encoding]::UTF8.GetBytes($p))"

/**
 * Takes over changes of the search path since our start. Installers on Windows write it to the registry, where no
 * running process sees it. Never fails.
 */
export async function refreshWindowsPath(logger: ScopedLogger, env: NodeJS.ProcessEnv = process.env): Promise<void> {
  if (process.platform !== 'win32') return
  const powerShell = windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe')
  takeRegistryPath(await runExecFile(powerShell, ['-NoProfile', '-Command', script], timeoutMs), env, logger)
}

/** The registry's entries come first; those that only the process has stay behind them. */
export function takeRegistryPath(run: ExecResult, env: NodeJS.ProcessEnv, logger: ScopedLogger): void {
  if (run.exitCode !== 0) {
    const err = new Error(run.stderr.trim() || `PowerShell ended with code ${run.exitCode}`)
    if (run.timedOut) logger.warn('timed out refreshing PATH from Windows registry', { err })
    else logger.error('failed to refresh PATH from Windows registry', { err })
    return
  }
  // A copy of the environment tells `Path` from `PATH`.
  const name = Object.keys(env).find((key) => key.toUpperCase() === 'PATH') ?? 'PATH'
  const entries = entriesOf(Buffer.from(run.stdout, 'base64').toString().trim())
  if (entries.length === 0) {
    logger.warn('the PATH of the Windows registry is empty, so ours stays unchanged', { PATH: env[name] })
    return
  }
  const known = new Set(entries.map(keyOf))
  for (const entry of entriesOf(env[name] ?? '')) {
    if (!known.has(keyOf(entry))) entries.push(entry)
    known.add(keyOf(entry))
  }
  env[name] = entries.join(';')
  logger.info('refreshed PATH from Windows registry', { PATH: env[name] })
}

const keyOf = (entry: string) => entry.trim().toLowerCase()
const entriesOf = (path: string) => path.split(';').filter(keyOf)
