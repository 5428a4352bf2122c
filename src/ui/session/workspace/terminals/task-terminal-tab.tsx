/*
 * Connects a task's terminal to the pane that draws it. It works out the pane's two missing props,
 * the quote action and the run and stop actions, and passes the rest through unchanged.
 */
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { TerminalPane, type TerminalPaneProps } from './terminal-pane.tsx'
import type { TerminalRerunRequest } from './use-terminal-command-rerun.ts'
import { useTerminalQuote } from './use-terminal-quote.ts'

/**
 * Leaves out the two props that are computed here, so a caller can't pass its own.
 */
interface TaskTerminalTabProps extends Omit<TerminalPaneProps, 'command' | 'quote'> {
  /** The id of the session that is visible beside the terminal. */
  shownSessionId: string | undefined
  onRunAgain: (request: TerminalRerunRequest) => void
  onStopCommand: (terminalId: string) => void
  isRunningAgain: boolean
}

export const rerunRequestOf = (terminal: ListedTerminal): TerminalRerunRequest => {
  const { taskId, worktreeId, repoId, worktreePath, commandId } = terminal
  return { taskId, worktreeId, repoId, worktreePath, commandId }
}

/** Shows a terminal of a task, with its actions. */
export function TaskTerminalTab(props: TaskTerminalTabProps) {
  // These four are taken out because the pane doesn't know them; whatever remains is spread onto
  // it.
  const { shownSessionId, onRunAgain, onStopCommand, isRunningAgain, ...pane } = props
  const { terminal } = pane
  const quote = useTerminalQuote(terminal, shownSessionId)
  // Both conditions must hold: without a command id there is nothing to run again, and the pane
  // then gets null and shows neither button.
  const runsCommand = terminal.kind === 'command' && terminal.commandId !== undefined
  return (
    <TerminalPane
      {...pane}
      quote={quote}
      command={
        runsCommand
          ? {
              run: () => onRunAgain(rerunRequestOf(terminal)),
              stop: () => onStopCommand(terminal.id),
              isStarting: isRunningAgain,
            }
          : null
      }
    />
  )
}
