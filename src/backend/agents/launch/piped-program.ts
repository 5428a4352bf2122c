import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { homedir } from 'node:os'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { killProcessTree } from '#backend/foundation/processes/kill.ts'

export interface ProgramToRun {
  command: string
  args: readonly string[]
  /** The whole environment. */
  env: Environment
  windowsVerbatimArguments?: boolean
}

export interface ProgramExit {
  exitCode: number | null
  signal: string | null
}

/** A program that runs beside the back end for a while: a sign-in, an installer. */
export interface RunningProgram {
  /** Resolves when the program has ended. Never fails: a program that could not be started has no code. */
  exited: Promise<ProgramExit>
  submitLine(line: string): void
  terminate(): void
  forceKill(): void
}

const stopGraceMs = 3000
const lastOutputMs = 500

/** Starts a program in the home folder and in a process group of its own, so that what it starts ends with it. */
export function startPipedProgram(
  { command, args, env, windowsVerbatimArguments }: ProgramToRun,
  onOutput?: (chunk: string) => void,
): RunningProgram & { child: ChildProcessWithoutNullStreams } {
  const isWindows = process.platform === 'win32'
  const child = spawn(command, args, {
    cwd: homedir(),
    env,
    windowsHide: true,
    windowsVerbatimArguments,
    detached: !isWindows,
  })
  child.stdin.on('error', () => {})
  if (onOutput) for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', onOutput)
  const exited = new Promise<ProgramExit>((resolve) => {
    child.once('error', (err) => {
      onOutput?.(`${err.message}\n`)
      resolve({ exitCode: null, signal: null })
    })
    child.once('close', (exitCode, signal) => resolve({ exitCode, signal }))
    // A browser that it opened may hold its output open for good.
    child.once('exit', (exitCode, signal) => setTimeout(resolve, lastOutputMs, { exitCode, signal }).unref())
  })
  return {
    child,
    exited,
    submitLine: (line) => void child.stdin.write(`${line}\n`),
    terminate: () => killProcessTree(child, isWindows ? 'SIGKILL' : 'SIGTERM'),
    forceKill: () => killProcessTree(child, 'SIGKILL'),
  }
}

/** Asks the program to end, and then forces it. False when it is still there after that. */
export async function stopProgram(program: RunningProgram): Promise<boolean> {
  program.terminate()
  if (await waitWithTimeout(program.exited, stopGraceMs)) return true
  program.forceKill()
  return (await waitWithTimeout(program.exited, stopGraceMs)) !== undefined
}
