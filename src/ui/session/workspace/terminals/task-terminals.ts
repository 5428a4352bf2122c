import type { TerminalRecord } from '#common/terminal/records.ts'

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

const compare = (one: string, other: string) => Number(one > other) - Number(one < other)

const byLastUse = (one: TerminalRecord, other: TerminalRecord) =>
  compare(other.lastActiveAt, one.lastActiveAt) || compare(other.createdAt, one.createdAt) || compare(one.id, other.id)
