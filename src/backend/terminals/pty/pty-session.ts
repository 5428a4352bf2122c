import type { TerminalKind } from '#common/terminal/records.ts'

export interface PtySessionOptions {
  id?: string
  /** Names this run of the terminal's process. */
  incarnation?: string
  /** Working folder of the program. */
  worktreePath: string
  worktreeId: string
  repoId: string
  taskId: string | null
  label?: string
  cols?: number
  rows?: number
  createdAt?: string
  /** The user's shell when absent. */
  command?: string
  args?: readonly string[]
  /** An entry without a value removes the variable. */
  extraEnv?: Record<string, string | undefined>
  /** Throws to stop a launch that is no longer wanted. */
  assertLaunchCurrent?: (env: Record<string, string>, launch: { argv: string[]; cwd: string }) => void
  agentSessionId?: string
  openedBySessionId?: string
  kind?: TerminalKind
  commandId?: string
  /** No view ever shows it. */
  hidden?: boolean
}

export interface PtySessionCallbacks {
  onData(terminalId: string, data: string): void
  onExit(terminalId: string, exitCode: number | null, exitSignal: string | null): void
  /** A process of the terminal became known. */
  onProcessSpawned?(pid: number): void
  onProcessTerminated?(pid: number): void
  /** A kill brought no exit in time. */
  onKillStalled?(): void
}

/** The shell runs, or may run, but nobody can say under which process id. */
export class TerminalStartupUnconfirmedError extends Error {
  readonly terminalId: string

  constructor(terminalId: string, message: string) {
    super(message)
    this.name = 'TerminalStartupUnconfirmedError'
    this.terminalId = terminalId
  }
}
