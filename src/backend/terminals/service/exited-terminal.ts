/*
 * Turns two stored rows, a terminal's metadata and the record of its exit, into an object that can
 * be used like a live terminal. The constructor copies both once, and later calls answer from
 * those fields alone. Input, resizing and killing have no effect, and ordered actions are refused.
 */
import type { ExitedTerminalRecord, TerminalMetadata } from '#backend/storage/tables/terminals.ts'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalRecord } from '#common/terminal/records.ts'
import { terminalRecordOf } from '../pty/terminal-record.ts'
import type { LiveTerminal } from './live-terminal.ts'

/** A terminal whose program ended before this back end started. It only shows its last screen. */
export class ExitedTerminalSession implements LiveTerminal {
  readonly id: string
  readonly incarnation: string
  worktreePath: string
  worktreeId: string
  readonly repoId: string
  readonly taskId: string | null
  readonly label: string
  readonly shell: string
  readonly kind: 'command' | 'user'
  readonly commandId?: string
  readonly commandLine?: string
  readonly openedBySessionId?: string
  readonly agentSessionId?: string
  readonly createdAt: string
  readonly lastActiveAt: string
  readonly exitCode: number | null
  readonly exitSignal: string | null
  readonly exitedAt: string
  readonly persistent = true
  readonly supportsOrderedActions = true
  readonly exited = true
  readonly closing = false
  stopped: boolean
  cols: number
  rows: number
  viewAttached = false
  readonly #isAltScreen: boolean

  constructor(row: TerminalMetadata, exit: ExitedTerminalRecord) {
    this.id = row.id
    // The row's id serves here too, so building the object again from the same row gives the same
    // incarnation.
    this.incarnation = row.id
    this.worktreePath = row.worktreePath
    // A null column becomes an empty string, because the field must be a string; `repoId` and
    // `shell` do the same.
    this.worktreeId = row.worktreeId ?? ''
    this.repoId = row.repoId ?? ''
    this.taskId = row.taskId
    this.label = row.label
    this.shell = row.shell ?? ''
    this.createdAt = row.createdAt
    this.lastActiveAt = row.lastActiveAt
    this.kind = exit.kind
    this.commandId = exit.commandId ?? undefined
    this.commandLine = exit.commandLine ?? undefined
    this.openedBySessionId = exit.openedBySessionId ?? undefined
    this.cols = exit.cols
    this.rows = exit.rows
    this.exitCode = exit.exitCode
    this.exitSignal = exit.exitSignal
    this.exitedAt = exit.exitedAt
    this.stopped = exit.stopped
    this.#isAltScreen = exit.altScreen
  }

  getPid(): null {
    return null
  }

  isAltScreen(): boolean {
    return this.#isAltScreen
  }

  /**
   * There is no process behind these, so calls are dropped without an error. `resize` leaves
   * `cols` and `rows` as they are.
   */
  write(): void {}
  resize(): void {}
  kill(): void {}
  closeGracefully(): void {}

  /**
   * Returns the request's own `seq`, so that the refusal can be matched to the action.
   */
  applyOrderedAction({ seq }: TerminalActionRequest): TerminalActionReceipt {
    return { status: 'rejected', seq, code: 'terminal-unavailable' }
  }

  toRecord(): TerminalRecord {
    // `persistent` comes after the spread, so it wins over whatever `terminalRecordOf` puts there.
    return { ...terminalRecordOf(this), persistent: true }
  }
}
