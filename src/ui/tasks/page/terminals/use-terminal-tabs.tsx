/*
 * Joins closing, forced closing and rerunning of terminals into one object whose render function
 * draws a terminal's tab. A normal close goes through a request that may set a confirmation
 * target, and the returned dialog shows that target, so the caller has to render the dialog as
 * well as the tabs. A rerun reports its terminal through onStarted.
 */
import type { ReactNode } from 'react'
import { terminalName } from '#common/terminal/calls.ts'
import { useCloseTerminal } from '#ui/session/terminal/list/terminal-actions.ts'
import { rerunRequestOf, TaskTerminalTab } from '#ui/session/workspace/terminals/task-terminal-tab.tsx'
import { TerminalCloseConfirmDialog, useTerminalCloseRequest } from '#ui/session/workspace/terminals/terminal-close.tsx'
import { useTerminalCommandRerun } from '#ui/session/workspace/terminals/use-terminal-command-rerun.ts'
import type { TaskPage } from '../task-page.ts'

export interface TerminalTabs {
  /** Asks first where a program still runs. */
  close: (terminalId: string) => void
  /**
   * Closes at once, without the confirmation that close can lead to.
   */
  forceClose: (terminalId: string) => void
  render: TaskPage['renderTerminal']
  dialog: ReactNode
}

/** The terminals of a task, with what can be done with each. */
export function useTerminalTabs(
  shownSessionId: string | undefined,
  onStarted: (terminalId: string) => void,
): TerminalTabs {
  const { mutate: closeNow } = useCloseTerminal()
  const { requestClose, confirm, cancelConfirm, confirmClose } = useTerminalCloseRequest(() => {})
  const { onRunTerminalCommandAgain, onStopTerminalCommand, isRunningAgain } = useTerminalCommandRerun(onStarted)
  const close = (terminalId: string) => void requestClose(terminalId)
  const forceClose = (terminalId: string) => closeNow({ terminalId, force: true })
  return {
    close,
    forceClose,
    // The place is spread before the handlers, so it supplies active, isNamed and controls but
    // cannot replace them. Whether a rerun is under way is looked up per terminal, by the request
    // derived from it.
    render: (terminal, place) => (
      <TaskTerminalTab
        key={terminal.id}
        terminal={terminal}
        name={terminalName(terminal)}
        {...place}
        shownSessionId={shownSessionId}
        onClose={close}
        onForceClose={forceClose}
        onRunAgain={onRunTerminalCommandAgain}
        onStopCommand={onStopTerminalCommand}
        isRunningAgain={isRunningAgain(rerunRequestOf(terminal))}
      />
    ),
    dialog: <TerminalCloseConfirmDialog target={confirm} onCancel={cancelConfirm} onConfirm={confirmClose} />,
  }
}
