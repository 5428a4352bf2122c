import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import type { ForegroundReader, ForegroundReading } from './foreground-job.ts'

/**
 * Finds the foreground job of a shell in a list of all processes. Undefined: the shell isn't in it; null: the shell
 * itself is in front.
 */
export type ForegroundLookup = (shellPid: number) => { pgid: number; args: string } | null | undefined

export interface BatchedReaderOptions {
  readTable: () => Promise<ForegroundLookup>
  now?: () => number
  setTimer?: (callback: () => void, delayMs: number) => unknown
  /** The shortest time between the beginnings of two reads. */
  spacingMs?: number
}

const defaultSpacingMs = 2000

/**
 * A reader for systems on which only the list of all processes can be read. One read answers everybody who waits for
 * it.
 */
export function batchedForegroundReader({
  readTable,
  now = Date.now,
  setTimer = (callback, delayMs) => setTimeout(callback, delayMs).unref(),
  spacingMs = defaultSpacingMs,
}: BatchedReaderOptions): ForegroundReader {
  let waiting: { shellPid: number; answer: (reading: ForegroundReading) => void }[] = []
  let isReading = false
  let isTimerSet = false
  let lastReadAt = -Infinity

  async function next() {
    if (isReading || isTimerSet || waiting.length === 0) return
    const restMs = lastReadAt + spacingMs - now()
    if (restMs > 0) {
      isTimerSet = true
      setTimer(() => {
        isTimerSet = false
        void next()
      }, restMs)
      return
    }
    const batch = waiting
    waiting = []
    isReading = true
    lastReadAt = now()
    const lookup = await readTable().catch((): ForegroundLookup => () => undefined)
    isReading = false
    for (const { shellPid, answer } of batch) answer(readingOf(lookup, shellPid))
    void next()
  }

  return (shellPid) =>
    new Promise((answer) => {
      waiting.push({ shellPid, answer })
      void next()
    })
}

function readingOf(lookup: ForegroundLookup, shellPid: number): ForegroundReading {
  try {
    const found = lookup(shellPid)
    if (found === undefined) return 'unknown'
    return found === null ? 'shell' : { kind: 'job', pgid: found.pgid, commandLine: found.args }
  } catch {
    return 'unknown'
  }
}

/** Reads the list on macOS, which gives for each process the group in front of its terminal. */
export async function readForegroundTable(): Promise<ForegroundLookup> {
  const { stdout, exitCode } = await runExecFile('/bin/ps', ['-axww', '-o', 'pid=,pgid=,tpgid=,args='], 10_000)
  if (exitCode !== 0) throw new Error(`ps ended with ${exitCode}`)
  return parseForegroundTable(stdout)
}

export function parseForegroundTable(output: string): ForegroundLookup {
  const rows = output.split('\n').flatMap((line) => {
    const [, pid, pgid, foreground, args] = /^\s*(\d+)\s+(\d+)\s+(-?\d+)\s*(.*)$/.exec(line) ?? []
    return pid ? { pid: Number(pid), pgid: Number(pgid), foreground: Number(foreground), args: args ?? '' } : []
  })
  return (shellPid) => {
    const shell = rows.find(({ pid }) => pid === shellPid)
    if (!shell || shell.foreground < 1) return undefined
    if (shell.foreground === shell.pgid) return null
    const members = rows.filter(({ pgid }) => pgid === shell.foreground)
    const leader = members.find(({ pid, pgid }) => pid === pgid) ?? members[0]
    return leader && { pgid: shell.foreground, args: leader.args }
  }
}
