import { Play, Quote, Square, X } from 'lucide-react'
import { useRef } from 'react'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { TerminalSessionView } from '#ui/session/terminal/terminal-session-view.tsx'
import type { TerminalViewHandle } from '#ui/session/terminal/terminal-view-props.ts'
import { ForceCloseTerminalButton } from './terminal-close.tsx'
import { TerminalExitLine } from './terminal-exit-line.tsx'
import styles from './terminals.module.css'
import type { TerminalQuote } from './use-terminal-quote.ts'

export interface TerminalPaneProps {
  terminal: ListedTerminal
  name: string
  /** The person works in this one. */
  active: boolean
  onClose: (terminalId: string) => void
  onForceClose: (terminalId: string) => void
  /** Null for a terminal that runs no command of its repository. */
  command: { run: () => void; stop: () => void; isStarting: boolean } | null
  quote: TerminalQuote | null
  /** Each new number asks for the focus. */
  focusRequest?: number
  focusOnMount?: boolean
}

/** A terminal with its name, how it ended, and what can be done with it. */
export function TerminalPane(props: TerminalPaneProps) {
  const { terminal, name, active, onClose, onForceClose, command, quote, focusRequest, focusOnMount = false } = props
  const { id, exited, closing, worktreePath, repoId, taskId } = terminal
  const t = useTranslation()
  const view = useRef<TerminalViewHandle>(null)
  return (
    <div className={styles.pane}>
      <PaneToolbar aria-label={name} className={styles.bar}>
        <TruncationTooltip content={name}>
          <span className={styles.name}>{name}</span>
        </TruncationTooltip>
        <TerminalExitLine terminal={terminal} />
        <span className={styles.spacer} />
        {quote && (
          <IconButton
            label={t('terminal.quoteSelection')}
            disabled={quote.disabled}
            // The press would take the selection away.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => quote.quote(view.current?.selection() ?? '')}
          >
            <Quote />
          </IconButton>
        )}
        {command && !exited && (
          <IconButton label={t('terminal.stopCommand')} onClick={command.stop}>
            <Square />
          </IconButton>
        )}
        {command && exited && (
          <IconButton label={t('terminal.runAgain')} loading={command.isStarting} onClick={command.run}>
            <Play />
          </IconButton>
        )}
        <ForceCloseTerminalButton terminalId={id} closing={closing} onForceClose={onForceClose} />
        {!closing && (
          <IconButton label={t('terminal.close')} onClick={() => onClose(id)}>
            <X />
          </IconButton>
        )}
      </PaneToolbar>
      <TerminalSessionView
        terminalId={id}
        exited={exited}
        active={active}
        label={name}
        cwd={worktreePath}
        repoId={repoId || undefined}
        {...(taskId !== null && { taskId })}
        autoFocus={focusOnMount}
        {...(focusRequest !== undefined && { focusRequest })}
        handle={view}
      />
    </div>
  )
}
