/*
 * Gives a task column its terminals as two pieces to place: a control that toggles them, and a
 * dock with tabs and the chosen terminal. Which terminal is chosen, and whether the dock is open
 * or maximized, is state of this hook, while the height goes through a stored setting. Showing a
 * terminal by id chooses it and opens the dock. The dock exists only while it is open and the task
 * has a terminal, and the page commands listen only in the active column.
 */
import { Maximize2, Minimize2, Plus, SquareTerminal, X } from 'lucide-react'
import { useCallback, useEffect, useId, useRef, useState, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useTaskChangesWorktrees } from '#ui/changes/data/task-worktrees.ts'
import { useStoredWidth } from '#ui/components/panes/stored-width.ts'
import { ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { ResizeSeparator, useResizeSeparator } from '#ui/components/resize/resize-separator.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskTerminals } from '#ui/session/terminal/list/terminal-actions.ts'
import { markTerminalFocusIntent } from '#ui/session/terminal/parking/focus-intent.ts'
import { focusTextFieldIn } from '#ui/session/workspace/stacks/restore-focus.ts'
import { usePageCommand } from '#ui/tasks/page/commands/use-workspace-commands.ts'
import { useNewTerminal } from '#ui/tasks/page/terminals/use-new-terminal.tsx'
import { useTerminalTabs } from '#ui/tasks/page/terminals/use-terminal-tabs.tsx'
import { terminalTabLabels } from '#ui/tasks/panes/worktrees/terminal-labels.ts'
import { focusPanel } from '#ui/shell/panels/panel-focus.ts'
import { PanelTabStrip } from './panel-tab-strip.tsx'
import styles from './preview.module.css'

/** The height of the terminals below the sessions. */
const heights = { minimumPx: 120, maximumPx: 900, defaultPx: 320 } as const
const stepPx = 16

/**
 * Several columns can use this hook at once, so `active` decides which of them answers the
 * shortcuts.
 */
interface PreviewTerminalsOptions {
  taskId: string
  /** New terminals open where it works, and their output is quoted in its prompt. */
  shownSession: SessionRecord | undefined
  /** The person works in this column. */
  active: boolean
}

interface PreviewTerminals {
  /** Nothing while they are closed. */
  dock: ReactNode
  control: ReactNode
  /** The terminals have the whole column. */
  isMaximized: boolean
  /**
   * Opens the dock too if it is closed.
   */
  show: (terminalId: string) => void
}

/** The terminals of a task below its sessions, beside the list. */
export function usePreviewTerminals({ taskId, shownSession, active }: PreviewTerminalsOptions): PreviewTerminals {
  const t = useTranslation()
  const panelId = useId()
  const { data: terminals = [] } = useTaskTerminals(taskId)
  const worktrees = useTaskChangesWorktrees(taskId)
  // Worktrees without a branch are left out. With more than one entry, the tab labels are told so
  // by the flag passed below.
  const branches = new Map(worktrees.flatMap(({ worktreeId, branch }) => (branch ? [[worktreeId, branch]] : [])))
  const [isOpen, setOpen] = useState(false)
  // Not reset on hiding: terminals that were hidden while maximized come back maximized.
  const [isMaximized, setMaximized] = useState(false)
  // The hook speaks of a width, but the value is used as the dock's height in pixels.
  const size = useStoredWidth('dashboard.terminals-height', heights)
  const separator = useResizeSeparator({
    axis: 'y',
    direction: -1,
    getValue: () => size.width,
    clamp: size.clamp,
    step: stepPx,
    onChange: size.setWidth,
    onCommit: size.commitWidth,
  })
  const [chosenId, choose] = useState<string>()
  // An id that isn't in the list yet is kept. Until that terminal arrives the first one is shown,
  // and then the chosen one takes over by itself.
  const show = useCallback((terminalId: string) => {
    choose(terminalId)
    setOpen(true)
  }, [])
  const { render, close, dialog } = useTerminalTabs(shownSession?.id, show)
  const newTerminal = useNewTerminal(taskId, shownSession?.worktreeId, show)

  // Falls back to the first terminal when none was chosen or the chosen one is gone.
  const shown = terminals.find(({ id }) => id === chosenId) ?? terminals[0]
  // `isOpen` stays true when the last terminal goes. The dock disappears with it and returns as
  // soon as the task has a terminal again.
  const isShown = isOpen && shown !== undefined
  const maximize = () => {
    setMaximized(!isMaximized)
    // Maximized, they hide the prompt. What is typed next must not go there.
    focusTextFieldIn(document.getElementById(panelId))
  }
  // Tells the effect below that it was the toggle that hid the dock, as the effect itself only
  // sees that it is gone.
  const isHiding = useRef(false)
  const toggle = () => {
    // Has to be noted before the state changes: true when this call hides the dock, false when it
    // opens it.
    isHiding.current = isShown
    // Without a terminal there is nothing to show or hide, so a new one is requested instead.
    if (!shown) return newTerminal.request(document.activeElement as HTMLElement | null)
    // What is typed next is a command for the shell, and no prompt.
    if (!isOpen) markTerminalFocusIntent(shown.id)
    setOpen(!isOpen)
  }
  // Focus inside the dock is lost only once the dock has been removed, so this waits for the
  // render and then hands focus to the task's panel. Focus that is elsewhere stays there. The mark
  // is cleared on every run so that it can't affect a later change.
  useEffect(() => {
    if (!isShown && isHiding.current && isFocusLost()) focusPanel(taskId)
    isHiding.current = false
  }, [isShown, taskId])
  usePageCommand('toggle-terminal', toggle, active)
  // There is nothing to maximize while the dock is closed, even if `isMaximized` is still set.
  usePageCommand('maximize-terminals', maximize, active && isShown)
  // The new terminal menu and the dialog belong to the control and not to the dock, so they can
  // appear while the dock is closed.
  return {
    show,
    isMaximized: isShown && isMaximized,
    control: (
      <>
        <ToolbarIconButton
          aria-pressed={isShown}
          icon={SquareTerminal}
          label={t('taskDetail.terminals.label')}
          tip={t(isShown ? 'taskDetail.terminals.hide' : 'taskDetail.terminals.show')}
          shortcut={active ? 'toggle-terminal' : undefined}
          onClick={toggle}
        />
        {newTerminal.menu}
        {dialog}
      </>
    ),
    dock: isShown && (
      <section
        aria-label={t('terminalDrawer.region')}
        style={isMaximized ? undefined : { height: size.width }}
        className={styles.terminals}
      >
        {!isMaximized && (
          <ResizeSeparator
            orientation="horizontal"
            aria-label={t('terminalDrawer.resize')}
            aria-valuenow={size.width}
            aria-valuemin={heights.minimumPx}
            aria-valuemax={heights.maximumPx}
            className={styles.terminalsEdge}
            onDoubleClick={() => size.commitWidth(heights.defaultPx)}
            {...separator}
          />
        )}
        <PanelTabStrip
          aria-label={t('taskDetail.terminals.label')}
          tabs={terminalTabLabels(terminals, branches, branches.size > 1).map(({ id, primary, ordinal }) => ({
            id,
            title: ordinal === null ? primary : `${primary} ${ordinal}`,
            closable: true,
          }))}
          activeId={shown.id}
          panelId={panelId}
          onActivate={choose}
          onClose={close}
        >
          <ToolbarIconButton
            icon={Plus}
            label={t('taskDetail.rail.newTerminal')}
            onClick={({ currentTarget }) => newTerminal.request(currentTarget)}
          />
          <ToolbarIconButton
            aria-pressed={isMaximized}
            icon={isMaximized ? Minimize2 : Maximize2}
            label={t(isMaximized ? 'terminalDrawer.restore' : 'terminalDrawer.maximize')}
            shortcut={active ? 'maximize-terminals' : undefined}
            onClick={maximize}
          />
          <ToolbarIconButton icon={X} label={t('terminalDrawer.hide')} onClick={() => setOpen(false)} />
        </PanelTabStrip>
        <div id={panelId} className={styles.terminal}>
          {render(shown, { active, isNamed: false, controls: null })}
        </div>
      </section>
    ),
  }
}
