import { isFlatpakSandbox } from '#backend/foundation/processes/process-table.ts'
import { programLabel } from '#backend/terminals/pty/program-status/program-label.ts'
import { foregroundJobOf, type ForegroundReader, type ForegroundReading } from './foreground-job.ts'
import { batchedForegroundReader, readForegroundTable } from './process-table-reader.ts'

export interface WatchedForeground {
  /** Reads the foreground program; absent where that can't be told. */
  read?: () => Promise<ForegroundReading>
  shellName: string
  /** Whether each reading is expensive, so that there should be fewer. */
  backoff: boolean
}

/** Knows the program in front of each terminal, by which its tab is named. */
export interface ForegroundWatcher {
  register(terminalId: string, watched: WatchedForeground): void
  /**
   * To be called when a terminal has printed something. Programs come and go with output, so a silent terminal isn't
   * looked at.
   */
  noteOutput(terminalId: string): void
  /** The program in front; undefined while the shell waits for a command. */
  programOf(terminalId: string): string | undefined
  exited(terminalId: string): void
  dispose(): void
}

interface Entry extends WatchedForeground {
  program: string | undefined
  timer?: NodeJS.Timeout
  hasNewOutput: boolean
}

const lookAfterMs = 500
const backoffMs = 4000
/** How long after the last output a terminal is looked at once more, because a program may start later. */
const lastLookMs = 2000

export function createForegroundWatcher(onChanged: (terminalId: string, program?: string) => void): ForegroundWatcher {
  const terminals = new Map<string, Entry>()

  function lookAfter(terminalId: string, entry: Entry, delayMs: number) {
    const isLast = !entry.hasNewOutput
    entry.timer = setTimeout(async () => {
      entry.hasNewOutput = false
      const reading = await entry.read?.()
      if (terminals.get(terminalId) !== entry) return
      note(terminalId, entry, reading)
      delete entry.timer
      if (entry.hasNewOutput) lookAfter(terminalId, entry, entry.backoff ? backoffMs : lookAfterMs)
      else if (!isLast) lookAfter(terminalId, entry, entry.backoff ? backoffMs : lastLookMs)
    }, delayMs)
    entry.timer.unref()
  }

  function note(terminalId: string, entry: Entry, reading: ForegroundReading | undefined) {
    if (reading === undefined || reading === 'unknown') return
    const label = reading === 'shell' ? undefined : labelOf(reading)
    const program = label === entry.shellName ? undefined : label || undefined
    if (program === entry.program) return
    entry.program = program
    onChanged(terminalId, program)
  }

  return {
    register(terminalId, watched) {
      clearTimeout(terminals.get(terminalId)?.timer)
      terminals.set(terminalId, { ...watched, program: undefined, hasNewOutput: false })
    },
    noteOutput(terminalId) {
      const entry = terminals.get(terminalId)
      if (!entry?.read || entry.hasNewOutput) return
      entry.hasNewOutput = true
      // The last look can wait for the next burst.
      clearTimeout(entry.timer)
      lookAfter(terminalId, entry, entry.backoff ? backoffMs : lookAfterMs)
    },
    programOf: (terminalId) => terminals.get(terminalId)?.program,
    exited(terminalId) {
      clearTimeout(terminals.get(terminalId)?.timer)
      terminals.delete(terminalId)
    },
    dispose() {
      for (const { timer } of terminals.values()) clearTimeout(timer)
      terminals.clear()
    },
  }
}

const labelOf = (job: Exclude<ForegroundReading, string>) =>
  // A shell would part such a line in the same way.
  programLabel('argv' in job ? job.argv : ['sh', '-c', job.commandLine])

/**
 * Creates the reader for this system. Undefined where none is possible: on Windows, and in a sandbox that hides the
 * host's processes.
 */
export function createForegroundReader(options: { spacingMs?: number } = {}): ForegroundReader | undefined {
  if (isFlatpakSandbox()) return undefined
  if (process.platform === 'linux') return foregroundJobOf()
  if (process.platform !== 'darwin') return undefined
  return batchedForegroundReader({ readTable: readForegroundTable, ...options })
}
