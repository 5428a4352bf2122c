/*
 * Turns a command line into a program and arguments for one of the supported shells, and builds a
 * script that reports which programs exist. The usable-installers lookup feeds the result of
 * lookupScript to shellStart and reads the printed names back.
 */
import type { InstallMethod } from '#backend/agents/adapters/members/install.ts'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import type { ProgramToRun } from '../piped-program.ts'

export type Shell = InstallMethod['shell']

export function shellStart(shell: Shell, line: string): Omit<ProgramToRun, 'env'> {
  if (shell === 'powershell') {
    const command = windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe')
    return { command, args: ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', line] }
  }
  if (shell === 'cmd') {
    // With /s, cmd strips just the outer quotes, and verbatim arguments keep Node from escaping
    // quotes inside the line.
    return {
      command: windowsSystemProgram('cmd.exe'),
      args: ['/d', '/s', '/c', `"${line}"`],
      windowsVerbatimArguments: true,
    }
  }
  // A download that fails must fail the script that it was piped into.
  return shell === 'bash'
    ? { command: 'bash', args: ['-o', 'pipefail', '-c', line] }
    : { command: '/bin/sh', args: ['-c', line] }
}

/** A script that prints those of the programs that exist, one a line. */
export function lookupScript(shell: Shell, names: readonly string[]): string {
  // Names go in unescaped, so callers must filter them first. Every script ends with exit code 0,
  // because a missing last program would otherwise look like a failed lookup.
  if (shell === 'powershell') {
    const quoted = names.map((name) => `'${name}'`).join(',')
    return `foreach ($n in @(${quoted})) { if (Get-Command $n -ErrorAction SilentlyContinue) { $n } }; exit 0`
  }
  if (shell === 'cmd') return `(for %n in (${names.join(' ')}) do @(where %n >nul 2>nul && echo %n)) & exit /b 0`
  return `for n in ${names.join(' ')}; do command -v "$n" >/dev/null 2>&1 && echo "$n"; done; exit 0`
}
