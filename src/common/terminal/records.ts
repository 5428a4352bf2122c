/** `user`: someone's shell. `command`: runs one of the commands of a task. */
export const terminalKinds = ['user', 'command'] as const
export type TerminalKind = (typeof terminalKinds)[number]

/** A terminal as pages list it. Times are ISO texts. */
export interface TerminalRecord {
  id: string
  worktreePath: string
  worktreeId: string
  repoId: string
  /** Null for a terminal without a task. */
  taskId: string | null
  label: string
  shell: string
  createdAt: string
  lastActiveAt: string
  cols: number
  rows: number
  exited: boolean
  closing: boolean
  /** Null until exit, and after an exit by signal. */
  exitCode: number | null
  exitSignal: string | null
  exitedAt?: string
  /** The program was stopped by a request; it did not end by itself. */
  stopped?: true
  kind: TerminalKind
  commandId?: string
  agentSessionId?: string
  openedBySessionId?: string

  // Of terminals that outlive the back end
  persistent?: true
  endsWithOrvane?: true
  reconnecting?: boolean
}

/** What a terminal's size may be. Smaller ones break programs, larger ones cost memory. */
export const terminalBounds = { minCols: 20, maxCols: 2000, minRows: 4, maxRows: 1000 } as const

/** Whether a size, which may be a fraction, is allowed. Whole numbers are the caller's to demand. */
export function isWithinTerminalBounds(cols: number, rows: number): boolean {
  const { minCols, maxCols, minRows, maxRows } = terminalBounds
  return cols >= minCols && cols <= maxCols && rows >= minRows && rows <= maxRows
}
