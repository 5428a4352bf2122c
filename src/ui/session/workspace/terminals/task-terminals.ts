import type { TerminalRecord } from '#common/terminal/records.ts'
import { compareText } from '#common/text/compare-text.ts'

/** A folder in which a new terminal can be opened. */
export interface NewTerminalTarget {
  worktreeId: string
  repoId: string
  label: string
  repoName: string
  isFolder: boolean
}

/** Whether a terminal is listed. The terminal of an agent's session is shown in that session instead. */
const isListed = ({ agentSessionId }: TerminalRecord) => agentSessionId === undefined

/** The task's terminals grouped by worktree, the last used one first. */
export function groupTaskTerminalsByWorktree<Terminal extends TerminalRecord>(
  terminals: readonly Terminal[],
  taskId: string,
): Map<string, Terminal[]> {
  const groups = Map.groupBy(
    terminals.filter((terminal) => terminal.taskId === taskId && isListed(terminal)),
    ({ worktreeId }) => worktreeId,
  )
  for (const group of groups.values()) group.sort(byLastUse)
  return groups
}

const byLastUse = (one: TerminalRecord, other: TerminalRecord) =>
  compareText(other.lastActiveAt, one.lastActiveAt) ||
  compareText(other.createdAt, one.createdAt) ||
  compareText(one.id, other.id)
