import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, openSync, closeSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { entryFile } from '#backend/foundation/entries.ts'
import { OrbiterConnection } from '#backend/terminals/orbiter-link/connection.ts'
import type { AgentReport } from '#backend/terminals/orbiter-link/agent-connection.ts'
import type { OrbiterSettings } from '#common/orbiter/settings.ts'
import { endProcessesNaming, isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { temporaryFolder } from '#test/kit/folders.ts'

/** For tests: an Orbiter as a back end starts it. It ends with the scope, and all that it hosts with it. */
export interface RunningOrbiter extends AsyncDisposable {
  pid: number
  settings: OrbiterSettings
  /** What it wrote about itself. */
  readonly log: string
  connect(): Promise<OrbiterConnection>
  /** Completes once the process is gone. */
  ended(): Promise<unknown>
}

/** The command that starts an Orbiter: from source, or the built executable that ORVANE_ORBITER names. */
export const orbiterCommand = process.env.ORVANE_ORBITER
  ? [process.env.ORVANE_ORBITER]
  : [process.execPath, entryFile('orbiter')]

export async function startOrbiter({
  command = orbiterCommand,
  socketFolder = '.',
  ...more
}: { command?: string[]; socketFolder?: string; maxDetachedMs?: number } = {}): Promise<RunningOrbiter> {
  const folder = temporaryFolder()
  mkdirSync(join(folder.path, socketFolder), { recursive: true })
  const settings = {
    endpoint: join(folder.path, socketFolder, 's'),
    token: 'the-secret-token',
    folder: folder.path,
    ...more,
  }
  const logFile = join(folder.path, 'log/stderr')
  mkdirSync(join(folder.path, 'log'))
  const stderr = openSync(logFile, 'w')
  const [file = '', ...args] = command
  const env = { FOLDER: folder.path, NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE }
  const child = spawn(file, args, { detached: true, stdio: ['pipe', 'pipe', stderr], env })
  closeSync(stderr)
  const readLog = () => readFileSync(logFile, 'utf8')
  child.stdin!.end(JSON.stringify(settings))
  const ready = await Promise.race([once(child.stdout!, 'data'), once(child, 'exit')])
  if (String(ready[0]) !== 'ready\n') throw new Error(`The Orbiter did not start: ${readLog()}`)
  child.unref()
  const pid = child.pid!
  return {
    pid,
    settings,
    get log() {
      return readLog()
    },
    connect: () => OrbiterConnection.open(settings),
    ended: () => waitUntil(async () => !(await isProcessAlive(pid)), { what: `the Orbiter ${pid} to end` }),
    [Symbol.asyncDispose]() {
      endProcessesNaming(folder.path)
      folder.remove()
      return Promise.resolve()
    },
  }
}

/** A program as a back end has it started: with the environment that it needs and no more. */
export const launchOf = (...argv: string[]) => ({ argv, cwd: '/', env: { PATH: process.env.PATH ?? '' } })

/** Everything that the Orbiter replays, as short texts. */
export async function replay(connection: OrbiterConnection, rx = 0, tx = 0): Promise<string[]> {
  const seen: string[] = []
  await connection.attach({ rx, tx }, (frame) => void seen.push(describe(frame)))
  return seen
}

export function describe(frame: AgentReport): string {
  switch (frame.t) {
    case 'frame':
      return `${frame.dir} ${frame.seq} ${frame.line}`
    case 'stderr':
      return `stderr ${frame.seq} ${Buffer.from(frame.b64, 'base64').toString()}`
    case 'exit':
      return `exit ${frame.code ?? frame.signal}`
  }
}
