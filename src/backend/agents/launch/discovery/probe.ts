import { spawn, type ChildProcess } from 'node:child_process'
import { killProcessTree } from '#backend/foundation/processes/kill.ts'

export interface ProbeResult {
  /** The exit code; null when the program did not end by itself. */
  status: number | null
  stdout: string
  stderr: string
  error: (Error & { code?: string; killed?: true }) | null
}

export interface ProbeOptions {
  env?: NodeJS.ProcessEnv
  /** Milliseconds. */
  timeout?: number
  /** Runs the program in a process group of its own, which is ended as a whole. */
  detached?: boolean
}

const standardTimeoutMs = 10_000
const outputCapBytes = 4 * 1024 * 1024
/**
 * How long to wait for output after the program's end: something that it left in the background may still hold that
 * open.
 */
const closeGraceMs = 250
/** How long a group of processes has to end after it was asked, before it is forced. */
const hangUpGraceMs = 5000

/** Runs a short program that may hang or flood its output. Never fails. */
export function runProbe(
  command: string,
  args: readonly string[],
  { env, timeout = standardTimeoutMs, detached = false }: ProbeOptions = {},
): Promise<ProbeResult> {
  const leadsGroup = detached && process.platform !== 'win32'
  const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] }
  let outputBytes = 0

  return new Promise((resolve) => {
    let child: ChildProcess | undefined
    let timer: NodeJS.Timeout | undefined
    let settled = false
    const closeOutput = () => {
      child?.stdout?.destroy()
      child?.stderr?.destroy()
    }
    const settle = (outcome: Pick<ProbeResult, 'status' | 'error'>) => {
      if (settled) return
      settled = true
      clearTimeout(timer)
      const [stdout, stderr] = [output.stdout, output.stderr].map((chunks) => Buffer.concat(chunks).toString('utf8'))
      resolve({ ...outcome, stdout: stdout!, stderr: stderr! })
    }
    const giveUp = (error: NonNullable<ProbeResult['error']>) => {
      if (settled) return
      settle({ status: null, error })
      if (child && leadsGroup) return hangUp(child, closeOutput)
      child?.kill('SIGTERM')
      closeOutput()
    }

    try {
      child = spawn(command, args, {
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
        detached: leadsGroup,
        ...(env && { env }),
      })
    } catch (err) {
      return settle({ status: null, error: err as Error })
    }
    timer = setTimeout(
      () => giveUp(Object.assign(new Error(`probe timed out after ${timeout}ms`), { killed: true as const })),
      timeout,
    )
    for (const name of ['stdout', 'stderr'] as const) {
      child[name]?.on('data', (chunk: Buffer) => {
        if (settled) return
        output[name].push(chunk)
        outputBytes += chunk.length
        if (outputBytes <= outputCapBytes) return
        const code = 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
        giveUp(Object.assign(new Error('probe output exceeded maxBuffer'), { code }))
      })
    }
    child.once('error', (error) => settle({ status: null, error }))
    child.once('close', (status) => settle({ status, error: null }))
    child.once('exit', (status) => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        settle({ status, error: null })
        closeOutput()
      }, closeGraceMs)
    })
  })
}

/**
 * Ends a process group, first with the signal that it would get when its terminal closes. Start-up files of shells take
 * locks, and one that is left behind makes every later shell of the person wait. The output stays open until then,
 * because a shell without it would end before it has tidied up.
 */
function hangUp(leader: ChildProcess, closeOutput: () => void): void {
  killProcessTree(leader, 'SIGHUP')
  setTimeout(() => {
    killProcessTree(leader, 'SIGKILL')
    closeOutput()
  }, hangUpGraceMs)
}
