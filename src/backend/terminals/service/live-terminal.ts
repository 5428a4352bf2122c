import { CodedError } from '#common/server/coded-error.ts'
import type { TerminalKind, TerminalRecord } from '#common/terminal/records.ts'
import type { ViewedTerminal } from '../views/terminal.ts'

/** A terminal as the service sees it, wherever its program runs. */
export interface LiveTerminal extends ViewedTerminal {
  worktreePath: string
  worktreeId: string
  readonly repoId: string
  readonly taskId: string | null
  readonly label: string
  readonly shell: string
  readonly kind: TerminalKind
  readonly commandId?: string
  readonly commandLine?: string
  readonly openedBySessionId?: string
  readonly createdAt: string
  readonly lastActiveAt: string
  /** Whether it runs in an Orbiter and outlives the back end. */
  readonly persistent: boolean
  readonly closing: boolean
  /** Whether its program was stopped on request. */
  stopped: boolean
  readonly exitCode: number | null
  readonly exitSignal: string | null
  readonly exitedAt?: string
  /** Whether a view is there that answers programs' questions to their terminal. */
  viewAttached: boolean
  getPid(): number | null
  isAltScreen(): boolean
  write(data: string): void
  resize(cols: number, rows: number): void
  /** Ends the program. An Orbiter's promise tells whether that worked; a local program ends some time later. */
  kill(signal?: NodeJS.Signals, immediate?: boolean): void | Promise<void>
  closeGracefully(): void | Promise<void>
  toRecord(): TerminalRecord
}

export interface TerminalExit {
  exitCode: number | null
  signal: string | null
}

export class TerminalNotFoundError extends CodedError {
  override name = 'TerminalNotFoundError'
  readonly terminalId: string

  constructor(terminalId: string) {
    super('terminal-not-found', `No such terminal: ${terminalId}`, { kind: 'not-found' })
    this.terminalId = terminalId
  }
}
