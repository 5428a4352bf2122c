import { CodedError } from '#common/server/coded-error.ts'
import type { TerminalKind, TerminalRecord } from '#common/terminal/records.ts'
import type { ViewedTerminal } from '../views/terminal.ts'

/** What the service needs of a terminal, wherever its program runs. */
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
  /** It runs in an Orbiter, and outlives the back end. */
  readonly persistent: boolean
  readonly closing: boolean
  /** Its program was stopped by a request. */
  stopped: boolean
  readonly exitCode: number | null
  readonly exitSignal: string | null
  readonly exitedAt?: string
  /** A view answers what programs ask their terminal. */
  viewAttached: boolean
  getPid(): number | null
  isAltScreen(): boolean
  write(data: string): void
  resize(cols: number, rows: number): void
  /** An Orbiter's answer tells whether it worked; a local program ends by itself some time later. */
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
