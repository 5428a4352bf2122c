/*
 * Works out the labels of terminal tabs in one pass over the list, in its order.
 */
import { terminalName, type ListedTerminal } from '#common/terminal/calls.ts'

export interface TerminalLabel {
  id: string
  primary: string
  /** From the second terminal of the same worktree on. */
  ordinal: number | null
  /**
   * The branch for a command, or else the terminal's shown name where that differs from its label.
   */
  secondary: string | null
  branch: string | undefined
}

type LabelledTerminal = Pick<ListedTerminal, 'id' | 'kind' | 'label' | 'worktreeId' | 'foreground'>

/** Names terminals by the branches in which they work, and tells those of one branch apart. */
export function terminalTabLabels(
  terminals: readonly LabelledTerminal[],
  branches: ReadonlyMap<string, string>,
  showBranch: boolean,
): TerminalLabel[] {
  const counts = new Map<string, number>()
  return terminals.map((terminal) => {
    const { id, kind, label, worktreeId } = terminal
    const shown = terminalName(terminal)
    const branch = branches.get(worktreeId)
    if (!showBranch) return { id, primary: shown, ordinal: null, secondary: null, branch }
    if (kind === 'command') return { id, primary: label, ordinal: null, secondary: branch ?? null, branch }
    // Three plain terminals in one worktree get the ordinals null, 2 and 3. Commands have returned
    // above and take up no number, so one between them leaves no gap. The count goes by worktree
    // id, so the order of `terminals` decides who is first.
    const place = (counts.get(worktreeId) ?? 0) + 1
    counts.set(worktreeId, place)
    if (branch === undefined) return { id, primary: shown, ordinal: null, secondary: null, branch }
    return {
      id,
      primary: branch,
      ordinal: place > 1 ? place : null,
      secondary: shown === label ? null : shown,
      branch,
    }
  })
}
