import { delimiter, dirname } from 'node:path'
import { runExecFile, type ExecResult } from '#backend/foundation/processes/run-program.ts'
import { isProgram } from '#platform/find-program.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'

export interface ProgramStart {
  command: string
  args: string[]
}

interface Machine {
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
}

const isCommandFile = (path: string, platform: NodeJS.Platform) => platform === 'win32' && /\.(cmd|bat)$/i.test(path)
const interpreter = (env: NodeJS.ProcessEnv) => env.ComSpec || 'cmd.exe'

/**
 * How a file is started that may be no program by itself: a script by the runtime that runs us, a command file of
 * Windows by its command interpreter.
 */
export function scriptStart(
  path: string,
  args: readonly string[],
  { platform = process.platform, env = process.env }: Machine = {},
): ProgramStart {
  // Behind `call`, the interpreter leaves the quotes around a path with blanks alone.
  if (isCommandFile(path, platform)) return { command: interpreter(env), args: ['/d', '/c', 'call', path, ...args] }
  // Elsewhere an executable script names its own interpreter.
  const needsRuntime = /\.[cm]?js$/i.test(path) && (platform === 'win32' || !isProgram(path))
  if (needsRuntime) return { command: process.execPath, args: [path, ...args] }
  return { command: path, args: [...args] }
}

/** Starts a command file of Windows with all its arguments in one text, which is passed on as it stands. */
export function commandFileStart(path: string, args: readonly string[], env: NodeJS.ProcessEnv): ProgramStart {
  // The interpreter reads what is between quotes too, and these arguments may name what others chose.
  const unsafe = args.find((arg) => !/^[\w\-./\\:=,@+]+$/.test(arg))
  if (unsafe !== undefined) throw new Error(`The argument "${unsafe}" cannot be passed to ${path}`)
  return { command: interpreter(env), args: ['/d', '/s', '/c', `""${path}" ${args.join(' ')}"`] }
}

/** Runs an agent program to its end, for what it prints. */
export async function runAgentProgram(
  path: string,
  args: readonly string[],
  { timeoutMs, env = process.env as Environment }: { timeoutMs?: number; env?: Environment } = {},
): Promise<ExecResult> {
  const isVerbatim = isCommandFile(path, process.platform)
  const start = isVerbatim ? commandFileStart(path, args, process.env) : scriptStart(path, args)
  const pathName = env.Path === undefined ? 'PATH' : 'Path'
  return runExecFile(start.command, start.args, timeoutMs, {
    // The interpreter of a script often lies beside it, and is not always on the search path.
    env: { ...env, [pathName]: [env[pathName], dirname(path)].filter(Boolean).join(delimiter) },
    ...(isVerbatim && { windowsVerbatimArguments: true }),
  })
}
