import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import { programBlockers, programStates } from '#common/terminal/program-status.ts'
import type { ProgramState, ProgramStatusRecord, ProgramStatusSummary } from '#common/terminal/program-status.ts'
import { ProgramStatusScanner } from './scan.ts'

/**
 * Finds out when the shell is in front again in a terminal, by polling while `active`. `restart` forgets earlier
 * readings.
 */
export interface ShellReturnWatch {
  sync(active: boolean, restart: boolean): void
  stop(): void
}

interface TerminalStatus {
  scanner: ProgramStatusScanner
  records: Map<string, ProgramStatusRecord>
  watch?: ShellReturnWatch
  listeners: Set<() => void>
}

/** States of programs, the most urgent first. */
const urgency: readonly ProgramState[] = ['blocked', 'error', 'working', 'done', 'idle']
/** States that end when the shell is back, because the program must have ended. */
const livingStates = new Set<ProgramState>(['blocked', 'working', 'idle'])
const maxSources = 16

const storedRecords = z.array(
  z.object({
    id: z.string(),
    state: z.enum(programStates),
    kind: z.enum(programBlockers).optional(),
    progress: z.number().optional(),
    title: z.string().optional(),
    msg: z.string().optional(),
    app: z.string().optional(),
    updatedAt: z.string(),
  }),
)

/** The status that the programs in each terminal last reported. */
export class ProgramStatusRegistry {
  readonly #terminals = new Map<string, TerminalStatus>()
  readonly #onChanged: (terminalId: string, summary: ProgramStatusSummary) => void
  readonly #now: () => Date

  constructor({
    onChanged,
    now = () => new Date(),
  }: {
    onChanged: (terminalId: string, summary: ProgramStatusSummary) => void
    now?: () => Date
  }) {
    this.#onChanged = onChanged
    this.#now = now
  }

  /** Reads a terminal's next output. */
  scan(terminalId: string, data: string): void {
    const terminal = this.#of(terminalId)
    for (const event of terminal.scanner.scan(data)) {
      if (event.kind === 'prompt') {
        this.#promptReturned(terminalId)
        continue
      }
      const { records } = terminal
      if (event.kind === 'cleared') {
        if (!records.delete(event.id)) continue
      } else {
        const { status } = event
        // Put last, so that the source that was silent longest has to go.
        records.delete(status.id)
        records.set(status.id, { ...status, updatedAt: this.#now().toISOString() })
        if (records.size > maxSources) records.delete([...records.keys()][0]!)
      }
      this.#syncWatch(terminal, true)
      this.#onChanged(terminalId, this.summary(terminalId))
    }
  }

  records(terminalId: string): ProgramStatusRecord[] {
    return [...(this.#terminals.get(terminalId)?.records.values() ?? [])]
  }

  summary(terminalId: string): ProgramStatusSummary {
    const newestFirst = this.records(terminalId).toReversed()
    const headline = urgency.flatMap((state) => newestFirst.filter((record) => record.state === state))[0]
    return headline ? { headline } : {}
  }

  /** Begins to notice when a program has ended without taking back its status. */
  detectPromptReturn(terminalId: string, start: (onShellReturned: () => void) => ShellReturnWatch): void {
    const terminal = this.#of(terminalId)
    terminal.watch?.stop()
    terminal.watch = start(() => this.#promptReturned(terminalId))
    this.#syncWatch(terminal, true)
  }

  onPromptReturned(terminalId: string, listener: () => void): () => void {
    const terminal = this.#of(terminalId)
    terminal.listeners.add(listener)
    this.#syncWatch(terminal, true)
    return () => {
      terminal.listeners.delete(listener)
      this.#syncWatch(terminal, false)
    }
  }

  /** The status to store with an exited terminal; null when no program reported one. */
  storedForm(terminalId: string): string | null {
    const records = this.records(terminalId)
    return records.length > 0 ? JSON.stringify(records) : null
  }

  restore(terminalId: string, stored: string | null): void {
    const records = storedRecords.safeParse(parseJson(stored ?? '')).data ?? []
    this.#of(terminalId).records = new Map(records.map((record) => [record.id, record]))
  }

  forget(terminalId: string): void {
    this.#terminals.get(terminalId)?.watch?.stop()
    this.#terminals.delete(terminalId)
  }

  dispose(): void {
    for (const terminalId of this.#terminals.keys()) this.forget(terminalId)
  }

  #of(terminalId: string): TerminalStatus {
    const known = this.#terminals.get(terminalId)
    if (known) return known
    const terminal = { scanner: new ProgramStatusScanner(), records: new Map(), listeners: new Set<() => void>() }
    this.#terminals.set(terminalId, terminal)
    return terminal
  }

  #promptReturned(terminalId: string): void {
    const terminal = this.#of(terminalId)
    const gone = [...terminal.records.values()].filter(({ state }) => livingStates.has(state))
    for (const { id } of gone) terminal.records.delete(id)
    if (gone.length > 0) this.#onChanged(terminalId, this.summary(terminalId))
    for (const listener of terminal.listeners) listener()
    this.#syncWatch(terminal, false)
  }

  /**
   * Switches the watch of the shell on or off. It looks at processes, which has a cost, so it runs only while someone
   * waits for it or a program seems to run.
   */
  #syncWatch({ watch, records, listeners }: TerminalStatus, restart: boolean): void {
    const isActive = listeners.size > 0 || [...records.values()].some(({ state }) => livingStates.has(state))
    watch?.sync(isActive, restart)
  }
}
