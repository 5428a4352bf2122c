/*
 * Builds a terminal's record by copying named members, so that whatever else the given object
 * carries stays out. Members that may be unknown are added only when they have a value.
 */
import type { TerminalRecord } from '#common/terminal/records.ts'

type Optional = 'exitedAt' | 'stopped' | 'commandId' | 'agentSessionId' | 'openedBySessionId'
/**
 * Left out of the parameter's type and not copied, so the result lacks them.
 */
type OfPersistentOnes = 'persistent' | 'endsWithOrvane' | 'reconnecting'

/** The record of a terminal, whoever runs its program. Unknown members are absent. */
export function terminalRecordOf(
  terminal: Omit<TerminalRecord, Optional | OfPersistentOnes> & {
    /**
     * False is allowed so that a caller can pass `condition && value`.
     */
    [Name in Optional]?: TerminalRecord[Name] | false | undefined
  },
): TerminalRecord {
  const { exitedAt, stopped, commandId, agentSessionId, openedBySessionId } = terminal
  // Spreading false or undefined adds no key. An empty `commandId` is left out in the same way.
  return {
    id: terminal.id,
    worktreePath: terminal.worktreePath,
    worktreeId: terminal.worktreeId,
    repoId: terminal.repoId,
    taskId: terminal.taskId,
    label: terminal.label,
    shell: terminal.shell,
    createdAt: terminal.createdAt,
    lastActiveAt: terminal.lastActiveAt,
    cols: terminal.cols,
    rows: terminal.rows,
    exited: terminal.exited,
    closing: terminal.closing,
    exitCode: terminal.exitCode,
    exitSignal: terminal.exitSignal,
    kind: terminal.kind,
    ...(exitedAt && { exitedAt }),
    ...(stopped && { stopped }),
    ...(commandId && { commandId }),
    ...(agentSessionId && { agentSessionId }),
    ...(openedBySessionId && { openedBySessionId }),
  }
}
