import type { TerminalRecord } from '#common/terminal/records.ts'
import { compareText } from '#common/text/compare-text.ts'

/** What a new terminal can open in. */
export interface NewTerminalTarget {
  worktreeId: string
  repoId: string
  label: string
  repoName: string
  isFolder: boolean
}

/** The program of an agent's session shows in its session. */
const isListed = ({ agentSessionId }: TerminalRecord) => agentSessionId === undefined

/** The task's own terminals by worktree, the last used first. */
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
