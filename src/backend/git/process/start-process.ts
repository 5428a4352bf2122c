import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process'
import { toError } from '#common/async/cancellation.ts'
import { hasExited, killProcessTree } from '#backend/foundation/processes/kill.ts'
import { startTimeLimit, type TimeoutHold } from '#backend/foundation/processes/time-limit.ts'
import { resolveSpawnCommand } from './spawn-command.ts'
import { installWindowsTreeKill } from './windows-tree-kill.ts'

export type Spawn = (command: string, args: string[], options: SpawnOptions) => ChildProcess

export interface ProcessOptions {
  cwd?: string
  env?: NodeJS.ProcessEnv
  stdin?: string | Uint8Array
  stdinEncoding?: BufferEncoding
  cancellation?: AbortSignal
  /** Milliseconds; 0 is none. */
  timeout?: number
  timeoutHold?: TimeoutHold
  maxBuffer?: number
  spawn?: Spawn
  onSpawn?: (child: ChildProcess) => void
  /** The caller reads `child.stdout` itself. */
  streams?: boolean
  /** The program may leave others behind that hold its output open, as a hook that starts a server does. */
  mayLeaveChildren?: boolean
}

export interface ProcessOutcome {
  stdout: Buffer
  stderr: Buffer
  /** Absent unless the program exited by itself. */
  exitCode?: number
  signal?: NodeJS.Signals
  endedBy?: 'aborted' | 'timeout' | 'output-limit'
  startError?: NodeJS.ErrnoException
}

export const defaultMaxBuffer = 1_048_576_000
const forceAfterMs = 2000
const tidyUpMs = 10_000
const quietOutputMs = 500

/**
 * Runs a program in a session of its own: it has no terminal to prompt on, and ending it ends its hooks too. The outcome
 * never fails, and comes only when the program is gone, so that its locks are gone as well.
 */
export function startProcess(
  program: string,
  args: readonly string[],
  options: ProcessOptions,
): { child?: ChildProcess; outcome: Promise<ProcessOutcome> } {
  const empty = { stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) }
  if (options.cancellation?.aborted) return { outcome: Promise.resolve({ ...empty, endedBy: 'aborted' }) }
  try {
    const command = resolveSpawnCommand(program, args)
    const child = (options.spawn ?? spawn)(command.cmd, command.args, {
      cwd: options.cwd,
      env: options.env,
      stdio: [options.stdin === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
      windowsVerbatimArguments: command.verbatim,
    })
    if (process.platform === 'win32') installWindowsTreeKill(child)
    return { child, outcome: follow(child, options) }
  } catch (err) {
    return { outcome: Promise.resolve({ ...empty, startError: toError(err) }) }
  }
}

function follow(child: ChildProcess, options: ProcessOptions): Promise<ProcessOutcome> {
  const { cancellation, maxBuffer = defaultMaxBuffer, stdin } = options
  const { promise, resolve } = Promise.withResolvers<ProcessOutcome>()
  const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] }
  let endedBy: ProcessOutcome['endedBy']
  let timer: NodeJS.Timeout | undefined

  const letGoOfOutput = () => {
    child.stdout?.destroy()
    child.stderr?.destroy()
  }
  const kill = (signal: NodeJS.Signals) =>
    process.platform === 'win32' ? child.kill(signal) : killProcessTree(child, signal)
  const terminate = () => {
    kill('SIGTERM')
    timer = setTimeout(() => {
      kill('SIGKILL')
      letGoOfOutput()
    }, forceAfterMs)
  }
  const end = (reason: ProcessOutcome['endedBy']) => {
    if (endedBy) return
    endedBy = reason
    if (hasExited(child)) return letGoOfOutput()
    if (!options.mayLeaveChildren) return terminate()
    // Hooks put the person's unstaged changes aside, and only when interrupted do they put them back.
    kill('SIGINT')
    timer = setTimeout(terminate, tidyUpMs)
  }
  const abort = () => end('aborted')
  const cancelLimit = startTimeLimit(options.timeout ?? 0, () => end('timeout'), options.timeoutHold)
  const settle = (outcome: Partial<ProcessOutcome>) => {
    cancelLimit()
    clearTimeout(timer)
    cancellation?.removeEventListener('abort', abort)
    resolve({ stdout: Buffer.concat(output.stdout), stderr: Buffer.concat(output.stderr), ...outcome })
  }

  for (const name of options.streams ? (['stderr'] as const) : (['stdout', 'stderr'] as const)) {
    let bytes = 0
    child[name]?.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes > maxBuffer) end('output-limit')
      else output[name].push(chunk)
    })
  }
  child.on('error', (startError) => child.pid === undefined && settle({ startError }))
  child.once('exit', () => {
    // Git doesn't wait for an interrupted hook, which holds the output until it is done.
    if (endedBy && options.mayLeaveChildren) return
    clearTimeout(timer)
    if (endedBy) letGoOfOutput()
    // The turn after the timer reads what a busy event loop left in the pipes.
    else if (options.mayLeaveChildren) timer = setTimeout(() => setImmediate(letGoOfOutput), quietOutputMs)
  })
  child.once('close', (code, signal) => {
    // A write that was done before it could be ended has happened, and must be reported so.
    const finished = code === 0 && options.mayLeaveChildren && endedBy !== 'output-limit'
    if (endedBy && !finished) settle({ endedBy, signal: signal ?? undefined })
    else settle({ exitCode: code ?? undefined, signal: signal ?? undefined })
  })
  cancellation?.addEventListener('abort', abort, { once: true })

  // A program may end without reading what it is given.
  child.stdin?.on('error', () => {})
  child.stdin?.end(typeof stdin === 'string' ? Buffer.from(stdin, options.stdinEncoding) : stdin)
  if (child.pid !== undefined) options.onSpawn?.(child)
  return promise
}
