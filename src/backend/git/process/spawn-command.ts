import { existsSync, statSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'

export interface SpawnCommand {
  cmd: string
  args: string[]
  /** The arguments are quoted already. */
  verbatim?: true
}

interface Machine {
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
}

/** Only absolute entries count. The current folder may be anyone's repository, with a file named `git` in it. */
export function executablesOnPath(name: string, { platform = process.platform, env = process.env }: Machine = {}) {
  return (env.PATH ?? '')
    .split(platform === 'win32' ? ';' : ':')
    .values()
    .filter((folder) => isAbsolute(folder))
    .map((folder) => join(folder, name))
    .filter((path) => isExecutableFile(path, platform))
}

function isExecutableFile(path: string, platform: NodeJS.Platform): boolean {
  try {
    const stats = statSync(path)
    return stats.isFile() && (platform === 'win32' || (stats.mode & 0o111) !== 0)
  } catch {
    return false
  }
}

/** The first match on the search path, or the name unchanged. */
export function lookupExecutable(name: string, machine?: Machine): string {
  return /[\\/]/.test(name) ? name : (executablesOnPath(name, machine).next().value ?? name)
}

const isFileAt = (path: string) => isAbsolute(path) && existsSync(path)

/** The file that a command stands for. On Windows that may be a script, which needs a launcher. */
export function resolveExecutable(command: string, machine: Machine = {}): string {
  if ((machine.platform ?? process.platform) !== 'win32') return lookupExecutable(command, machine)
  if (isFileAt(command)) return command
  const candidates = ['.exe', '.bat', '.cmd', '.ps1'].map((suffix) => lookupExecutable(command + suffix, machine))
  return candidates.find(isFileAt) ?? command
}

/** Something that the operating system can start. */
export function resolveSpawnCommand(command: string, args: readonly string[], machine: Machine = {}): SpawnCommand {
  const file = resolveExecutable(command, machine)
  if ((machine.platform ?? process.platform) !== 'win32') return { cmd: file, args: [...args] }
  if (/\.ps1$/i.test(file)) {
    return {
      cmd: windowsSystemProgram('WindowsPowerShell', 'v1.0', 'PowerShell.exe'),
      args: ['-ExecutionPolicy', 'Unrestricted', '-NoLogo', '-NonInteractive', '-File', file, ...args],
    }
  }
  if (/\.(?:bat|cmd)$/i.test(file)) {
    const line = [file, ...args].map(quoteForBatchFile).join(' ')
    return { cmd: windowsSystemProgram('cmd.exe'), args: ['/D', '/V:OFF', '/S', '/C', `"${line}"`], verbatim: true }
  }
  return /\.[cm]?js$/i.test(file) ? { cmd: process.execPath, args: [file, ...args] } : { cmd: file, args: [...args] }
}

/** Between quotes `&` and `|` are text, however often the line is read. What no quoting makes safe is refused. */
function quoteForBatchFile(arg: string): string {
  if (/["\r\n]/.test(arg)) throw new Error(`The argument ${JSON.stringify(arg)} cannot be passed to a batch file`)
  // An empty piece of a variable that always exists keeps a percent sign from naming a variable.
  return `"${arg.replaceAll('%', '%%cd:~,%').replace(/\\+$/, '$&$&')}"`
}
