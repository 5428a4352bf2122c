import { Play, Quote, Square, Trash2 } from 'lucide-react'
import { useRef, type ReactNode } from 'react'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { baseName } from '#common/text/base-name.ts'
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
  /** False where a tab shows the terminal's name, so that the pane shows its folder instead. */
  isNamed?: boolean
  /** The person works in this terminal. */
  active: boolean
  onClose: (terminalId: string) => void
  onForceClose: (terminalId: string) => void
  /** The repository's command that runs in the terminal; null for any other terminal. */
  command: { run: () => void; stop: () => void; isStarting: boolean } | null
  quote: TerminalQuote | null
  /** Each new number makes the terminal take the focus. */
  focusRequest?: number
  focusOnMount?: boolean
  /** Shown after the pane's own actions. */
  controls?: ReactNode
}

/** A terminal with its name, its actions, and how its program has ended. */
export function TerminalPane(props: TerminalPaneProps) {
  const { terminal, name, isNamed = true, active, onClose, onForceClose, command, quote, controls } = props
  const { focusRequest, focusOnMount = false } = props
  const { id, exited, closing, worktreeId, worktreePath, repoId, taskId } = terminal
  const t = useTranslation()
  const view = useRef<TerminalViewHandle>(null)
  return (
    <div className={styles.pane}>
      <PaneToolbar aria-label={name} className={styles.bar}>
        {isNamed ? (
          <TruncationTooltip content={name}>
            <span className={styles.name}>{name}</span>
          </TruncationTooltip>
        ) : (
          <span className={styles.repository}>
            {/* The task's own folder is named by an id. */}
            {worktreeId === '' ? t('taskDetail.session.taskFolder') : baseName(worktreePath)}
          </span>
        )}
        <TerminalExitLine terminal={terminal} />
        <span className={styles.spacer} />
        {quote && (
          <IconButton
            label={t('terminal.quoteSelection')}
            disabled={quote.disabled}
            // Pressing the button would otherwise clear the selection.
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
            <Trash2 />
          </IconButton>
        )}
        {controls}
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
