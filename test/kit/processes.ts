import { spawn, type ChildProcess } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import { setTimeout as sleep } from 'node:timers/promises'
import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { killProcessTree } from '#backend/foundation/processes/kill.ts'
import { canListProcesses, readProcessTable } from '#backend/foundation/processes/process-table.ts'
import { picturePages } from './page-report.ts'

const defaultTimeoutMs = 40_000
const shownOutput = 4000

export interface Launch {
  command: string
  args: string[]
  cwd?: string
  /** Laid over the environment of the test; `undefined` takes a variable away. */
  env?: NodeJS.ProcessEnv
  /** Runs it as somebody else; for root alone. */
  uid?: number
}

export interface Exit {
  code: number | null
  signal: NodeJS.Signals | null
}

/** A program that leads its own process group. What is left of the group goes with the scope that holds it. */
export interface Program extends AsyncDisposable {
  readonly pid: number
  readonly stdin: Writable
  readonly stdout: Readable
  /** What it printed so far, on both streams. */
  readonly output: string
  readonly exited: Promise<Exit>
  /** Fails when the program ends or the time is over before it printed this, and shows what it printed instead. */
  waitForOutput(wanted: RegExp, timeoutMs?: number): Promise<RegExpExecArray>
  /** Sends a signal to the leader alone. */
  signal(signal: NodeJS.Signals): void
  /** kill -9 for the whole group, as when the machine loses patience: nobody gets to tidy up. */
  kill(): Promise<void>
  /** Kills the group and starts the same program anew. */
  restart(): Promise<Program>
}

const running = new Set<ChildProcess>()
process.on('exit', () => running.forEach((child) => killProcessTree(child, 'SIGKILL')))

export async function startProgram(launch: Launch): Promise<Program> {
  const child = spawn(launch.command, launch.args, {
    cwd: launch.cwd,
    ...(launch.uid !== undefined && { uid: launch.uid, gid: launch.uid }),
    // An Orvane that is started here knows no agent by name, unless the test gives it one.
    env: { ...process.env, ORVANE_AGENTS: 'none', ...launch.env },
    detached: true,
    stdio: 'pipe',
  })
  running.add(child)
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    const decoder = new StringDecoder('utf8')
    stream.on('data', (bytes: Buffer) => (output += decoder.write(bytes)))
  }
  // Writing to a program that is gone is what some tests are about; the exit tells them.
  child.stdin.on('error', () => {})
  const exited = new Promise<Exit>((resolve) => child.once('exit', (code, signal) => resolve({ code, signal })))
  // Descendants may hold the streams open for as long as they like; the program's own last words come at once.
  const silent = new Promise((resolve) => child.once('close', resolve))
  await new Promise((resolve, reject) => child.once('spawn', resolve).once('error', reject))
  const pid = child.pid!

  const program: Program = {
    pid,
    stdin: child.stdin,
    stdout: child.stdout,
    exited,
    get output() {
      return output
    },
    async waitForOutput(wanted, timeoutMs = defaultTimeoutMs) {
      let ended = false
      void exited.then(() => Promise.race([silent, sleep(500)])).then(() => (ended = true))
      const describe = () => `${launch.command} to print ${wanted}; it printed:\n${output.slice(-shownOutput)}`
      const found = await waitUntil(() => wanted.exec(output) ?? (ended && 'ended'), { what: describe, timeoutMs })
      if (found === 'ended') throw new Error(`It ended: waited for ${describe()}`)
      return found
    },
    signal: (signal) => void child.kill(signal),
    async kill() {
      // Once the group is gone, its number may belong to strangers.
      if (!running.delete(child)) return
      killProcessTree(child, 'SIGKILL')
      await exited
      await waitUntil(async () => !(await hasLivingMember(pid)), { what: `the process group ${pid} to end` })
    },
    async restart() {
      await program.kill()
      return startProgram(launch)
    },
    async [Symbol.asyncDispose]() {
      // Its windows go with it.
      await picturePages()
      await program.kill()
    },
  }
  return program
}

/**
 * Whether a group whose program has ended still has members. The dead who wait for their parent to notice don't count:
 * init takes its time.
 */
async function hasLivingMember(group: number): Promise<boolean> {
  if (!canListProcesses(process.platform)) return false
  const rows = await readProcessTable()
  // The group is gone once its number is that of another process.
  if (rows.some(({ pid }) => pid === group)) return false
  return rows.some(({ pgid, stat }) => pgid === group && !stat.startsWith('Z'))
}

export async function isProcessAlive(pid: number): Promise<boolean> {
  const { status } = await probeProcessIdentity(pid)
  return status !== 'dead'
}

/**
 * What was started with one of these paths among its arguments or in its environment, also when it left the process group on
 * purpose to outlive the program that started it. Knows how to look on Linux alone.
 */
export function findProcessesNaming(...paths: string[]): number[] {
  if (process.platform !== 'linux' || paths.length === 0) return []
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => {
      if (!Number.isInteger(pid) || pid === process.pid) return false
      try {
        const start = ['cmdline', 'environ'].map((file) => readFileSync(`/proc/${pid}/${file}`, 'utf8')).join('\0')
        return paths.some((path) => start.includes(path))
      } catch {
        // It ended meanwhile, or belongs to somebody else.
        return false
      }
    })
}

export function endProcessesNaming(...paths: string[]): void {
  for (const pid of findProcessesNaming(...paths)) {
    try {
      process.kill(pid, 'SIGKILL')
    } catch {
      // It ended meanwhile.
    }
  }
}

/** Answers the first truthy value that the check gives. */
export async function waitUntil<T>(
  check: () => T | Promise<T>,
  { what, timeoutMs = defaultTimeoutMs }: { what: string | (() => string); timeoutMs?: number },
): Promise<Exclude<T, false | null | undefined | 0 | ''>> {
  const deadline = Date.now() + timeoutMs
  for (;;) {
    const value = await check()
    if (value) return value as Exclude<T, false | null | undefined | 0 | ''>
    if (Date.now() > deadline) {
      throw new Error(`Waited ${timeoutMs} ms for ${typeof what === 'string' ? what : what()}`)
    }
    await sleep(10)
  }
}
