import { spawn } from 'node:child_process'
import type { Socket } from 'node:net'
import { createInterface } from 'node:readline'
import { orbiterReadyLine } from '#common/orbiter/settings.ts'
import { OrbiterExecError } from './errors.ts'

export interface DetachedProcess {
  pid: number
  /** Completes when the program says that it is ready, or when it no longer can. */
  ready: Promise<void>
  exited(): boolean
  exitSignal(): NodeJS.Signals | null
  /** Kills the process that was started here, and never another one with its pid. */
  kill(): void
}

export interface SpawnDetachedOptions {
  cwd: string
  /** The whole environment. */
  env: NodeJS.ProcessEnv
  /** Text for the program's standard input. */
  input: string
  /** The descriptor of an open file for the program's error output. */
  stderr: number
}

/** Starts a program that continues when this one ends. */
export async function spawnDetached(
  command: string,
  args: readonly string[],
  { input, stderr, cwd, env }: SpawnDetachedOptions,
): Promise<DetachedProcess> {
  const child = spawn(command, args, {
    cwd,
    env,
    detached: true,
    windowsHide: true,
    stdio: ['pipe', 'pipe', stderr],
  })
  await new Promise<void>((resolve, reject) => {
    child.once('spawn', resolve).once('error', (err) => reject(new OrbiterExecError(err)))
  })
  const { pid } = child
  if (pid === undefined) throw new Error('Orbiter process did not publish a pid')
  // A program that ended at once leaves its input unread.
  child.stdin!.on('error', () => {}).end(input)
  child.unref()
  const output = child.stdout as Socket
  output.unref()

  const ready = Promise.withResolvers<void>()
  const lines = createInterface({ input: output })
  lines.on('line', (line) => line === orbiterReadyLine && ready.resolve()).on('close', () => ready.resolve())
  return {
    pid,
    ready: ready.promise.then(() => void output.destroy()),
    exited: () => child.exitCode !== null || child.signalCode !== null,
    exitSignal: () => child.signalCode,
    kill: () => void child.kill('SIGKILL'),
  }
}
