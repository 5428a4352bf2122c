/*
 * Draws one task as a column: a header with its controls, the sessions, a second part for
 * resources, changes or the browser, and the terminals. The roster gives the sessions, and from
 * the chosen tab and the stored pane the column derives which session and which target are shown.
 * The measured width then decides whether both parts stand side by side or the second covers the
 * first. Header, menus and hotkeys call the same few functions, so the ways to open or close
 * something agree.
 */
import { Layers } from 'lucide-react'
import { Suspense, useCallback, useEffect, useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { findAwaitedSignIn } from '#common/tasks/awaited-sign-in.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { previewAutoOpenModes } from '#contract/settings/choices.ts'
import { useAgentBrowserHost } from '#ui/session/browser/browser-host.ts'
import { SessionBrowser } from '#ui/session/browser/session-browser.tsx'
import { HiddenScope, useIsHidden } from '#ui/components/panes/hidden-scope.tsx'
import { IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSessionRosterSelect } from '#ui/session/data/roster.ts'
import type { SessionPane } from '#ui/session/view/session-pane.ts'
import { useElementWidth } from '#ui/shell/hooks/use-element-width.ts'
import { useDeletedWhileWriting } from '#ui/session/composer/drafts/use-deleted-while-writing.ts'
import { StartingStagePanel } from '#ui/tasks/launch/stage/starting-stage-panel.tsx'
import { contextMenuParts, dropdownMenuParts, type MenuParts } from '#ui/components/menus/menu-kinds.ts'
import { SessionWorkspace } from '#ui/tasks/page/content/session-workspace.tsx'
import { usePageCommand } from '#ui/tasks/page/commands/use-workspace-commands.ts'
import { StagePicker } from '#ui/tasks/page/header/stage-picker.tsx'
import { PreviewBackButton } from '#ui/tasks/panes/pane-controls.tsx'
import { PreviewContextMenu } from '#ui/tasks/panes/preview-context-menu.tsx'
import { PreviewActionsMenu } from '#ui/tasks/panes/preview-actions.tsx'
import { PreviewHeaderControls } from '#ui/tasks/panes/preview-header-controls.tsx'
import { previewPaneTitle } from '#ui/tasks/panes/preview-pane-title.ts'
import {
  closePreviewPane,
  openPreviewTarget,
  useItemPreview,
  type PreviewCloseOptions,
  type PreviewTarget,
} from '#ui/tasks/panes/preview-panes.ts'
import { TaskPreview } from '#ui/tasks/panes/task-preview.tsx'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { TaskActionItems } from '../menus/task-action-items.tsx'
import { useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import { choosePanelSession } from '../page/panel-sessions.ts'
import type { OpenPanels } from '../page/use-open-panels.ts'
import { ListToggle } from './list-toggle.tsx'
import { PanelItems } from './panel-items.tsx'
import { usePreviewSessionChoice } from './preview-session.ts'
import { usePreviewTerminals } from './preview-terminals.tsx'
import { PreviewRunControl } from './run-control.tsx'
import { liveTabId } from './session-tabs/session-target.ts'
import { useSessionPreviewTabs } from './session-tabs/use-session-previews.ts'
import { TaskSessions } from './session-tabs/task-sessions.tsx'
import { useShownWorktree } from './shown-worktree.ts'
import { useBrowserPaneFollow } from './use-browser-pane-follow.ts'
import styles from './preview.module.css'

/**
 * Together with the task's id, this names the place whose pane is read, opened and closed here.
 */
const viewKey = 'dashboard'
/**
 * The target that stands in when nothing was chosen, and the one that the resources button opens.
 */
const resources = { kind: 'resources' } as const
/** From here on, a task's session and what it holds stand side by side. */
const sideBySidePx = 776

interface PreviewColumnProps {
  task: TaskSummary
  panels: OpenPanels
  /** The column takes the place of the list. */
  compact: boolean
}

/** A task beside the list: its conversation, and what it holds. */
export function DashboardPreviewColumn({ task, panels, compact }: PreviewColumnProps) {
  const { id: taskId, name } = task
  const t = useTranslation()
  const showTask = useShowTask()
  const hotkeys = useHotkeyManager()
  const { app } = useBackendClient()
  // The width is null until the body has been measured.
  const [measure, width] = useElementWidth()
  const isHidden = useIsHidden()
  // Several columns can be open at once, so the hotkeys below are bound to the active one, and to
  // none while it is hidden.
  const isActive = panels.active === taskId && !isHidden
  // Relies on the task being open, since the same call would otherwise open it.
  const close = () => panels.toggle(taskId)
  const openFullView = () => showTask({ taskId, taskPageOnly: true })
  useEffect(() => logFailure('noting that a task was opened', app.noteTaskOpened(taskId)), [app, taskId])

  // Keeps its identity while the task stays the same, so the roster hook gets a new selector only
  // for another task.
  const ofTask = useCallback(
    (known: readonly SessionRecord[]) => known.filter((session) => session.taskId === taskId),
    [taskId],
  )
  const { data: all } = useSessionRosterSelect(taskId, true, ofTask)
  useDeletedWhileWriting(task, all)
  // While the roster is loading, `all` is undefined and the shared empty array takes its place.
  const { sessions, shown } = usePreviewSessionChoice(taskId, all ?? none)
  const place = useMemo(() => ({ viewKey, itemId: taskId }), [taskId])
  const pane = useItemPreview(place)
  // An unmeasured column counts as 0 pixels and so as narrow; exactly 776 is wide.
  const isWide = (width ?? 0) >= sideBySidePx
  // The hook stands first in the chain because it has to run at every render; behind an `&&` it
  // would be skipped at times. A pane that was dismissed does not open by itself again.
  const opensItself = useOpensPreview(taskId) && isWide && !pane.dismissed
  // A sign-in matters only as long as the task has no session to show.
  const awaitsSignIn = !shown && findAwaitedSignIn(task) !== undefined
  // A chosen target comes first. Without one, the resources fill a column that has neither a
  // session nor a sign-in, or stand beside the session if they open by themselves. In a narrow
  // column with a session the result is null, and the conversation keeps the room.
  const target = pane.target ?? ((!shown && !awaitsSignIn) || opensItself ? resources : null)
  const { data: held = none } = useTaskResources(taskId)
  const nameOf = (shownTarget: PreviewTarget) => previewPaneTitle(shownTarget, t, held)
  // The name is that of the chosen target. Resources that stand there by themselves were never
  // opened, so they pass none.
  const leavePane = (options: PreviewCloseOptions) =>
    closePreviewPane(place, { name: pane.target ? nameOf(pane.target) : undefined, ...options })
  const closePane = () => leavePane({ restoreFocus: true })
  const tabs = useSessionPreviewTabs(taskId)
  // An open tab is enough, even if the task has no session of its own to show.
  const hasSessions = shown !== undefined || tabs.anyOpen
  // Follows the active tab if it belongs to a session of this task, and otherwise falls back to
  // the task's own choice.
  const shownSession = all?.find(({ id }) => liveTabId(id) === tabs.state.activeId) ?? shown
  const openPane = (next: PreviewTarget) => openPreviewTarget(place, next, nameOf(next))
  // Gets `pane.target` and not `target`, so resources that appeared by themselves are not passed
  // off as a choice. Switching to another session's browser is the same call as opening one, since
  // the new target replaces the old.
  useBrowserPaneFollow({
    enabled: useAgentBrowserHost() !== undefined,
    itemId: taskId,
    // Until the column was measured, nobody knows whether there is room for two.
    sessionId: width === null ? undefined : shownSession?.id,
    target: pane.target,
    narrow: !isWide,
    open: openPane,
    switchTo: openPane,
    close: leavePane,
  })
  // Every kind of target except the browser counts here, changes included.
  const showsResources = target !== null && target.kind !== 'browser'
  // While the browser is shown this is false, so the button puts the resources in its place and a
  // second press closes them.
  const togglePane = () => (showsResources ? leavePane({ restoreFocus: false }) : openPane(resources))
  const shownWorktree = useShownWorktree({ taskId, sessions, shownSession, target: pane.target })
  const worktreeId = shownWorktree?.worktreeId
  const showsChanges = pane.target?.kind === 'changes'
  // Without a worktree there is nothing to compare, and the call does nothing unless changes are
  // already shown.
  const toggleChanges = () => (showsChanges ? closePane() : worktreeId && openPane({ kind: 'changes', worktreeId }))
  usePageCommand('toggle-changes-pane', toggleChanges, isActive && Boolean(worktreeId))
  // With neither a session nor a sign-in the resources are all that the column has, so they cannot
  // be toggled away. The button in the header follows the same condition.
  usePageCommand('toggle-resources-pane', togglePane, isActive && (shown !== undefined || awaitsSignIn))

  // A session that names no task is opened under this one.
  const openSession = useCallback(
    (session: SessionRecord) => showTask({ taskId: session.taskId ?? taskId, sessionId: session.id }),
    [showTask, taskId],
  )
  /** What goes on from a session needs the task's own page. */
  const sessionPane = useMemo<SessionPane>(
    () => ({ openArchivedSession: (sessionId) => showTask({ taskId, sessionId, taskPageOnly: true }) }),
    [showTask, taskId],
  )
  // Makes the adopted session the one that this task's column shows.
  const onAdopted = useCallback((sessionId: string) => choosePanelSession(taskId, sessionId), [taskId])
  const terminals = usePreviewTerminals({ taskId, shownSession, active: isActive })
  const isPinned = panels.pinned.includes(taskId)
  const isAlone = panels.soloId === taskId
  // In a narrow column the target hides the session but leaves it mounted, so its state outlasts
  // the time behind the pane.
  const isCovered = target !== null && !isWide
  // Called once for each kind of menu, so that the context menu and the dropdown offer the same
  // actions. Going to a file is offered only in the compact form, while pinning, moving and the
  // like need columns beside each other and are left out there.
  const actionsIn = (parts: MenuParts) => ({
    compact,
    onGoToFile: compact ? () => hotkeys?.executeById('go-to-file') : undefined,
    onClose: close,
    onOpenFullView: openFullView,
    itemActions: <TaskActionItems taskId={taskId} parts={parts} />,
    panelActions: !compact && <PanelItems taskId={taskId} panels={panels} parts={parts} />,
  })
  return (
    <>
      <PreviewContextMenu {...actionsIn(contextMenuParts)}>
        <PaneToolbar aria-label={name} className={styles.header}>
          {compact ? (
            <PreviewBackButton shortcutShown={false} onClose={panels.showList} />
          ) : (
            <ListToggle itemId={taskId} panels={panels} />
          )}
          <TruncationTooltip content={name}>
            <button type="button" className={styles.title} onClick={openFullView}>
              {name}
            </button>
          </TruncationTooltip>
          <StagePicker task={task} />
          <PreviewRunControl
            taskId={taskId}
            shownPath={shownWorktree?.path ?? shown?.worktreePath}
            onRunStarted={terminals.show}
          />
          {(shown !== undefined || awaitsSignIn) && (
            <IconToggleButton label={t('taskPreview.resources')} pressed={showsResources} onClick={togglePane}>
              <Layers aria-hidden />
            </IconToggleButton>
          )}
          <PreviewHeaderControls
            pin={{ pinned: isPinned, onToggle: () => panels.togglePin(taskId) }}
            maximize={compact ? undefined : { maximized: isAlone, onToggle: () => panels.toggleSolo(taskId) }}
            active={isActive}
            compact={compact}
            condensed={false}
            terminalControl={() => terminals.control}
            terminalLabelShedAt={0}
            onClose={close}
            menu={<PreviewActionsMenu {...actionsIn(dropdownMenuParts)} />}
          />
        </PaneToolbar>
      </PreviewContextMenu>
      <div
        data-terminals={terminals.isMaximized ? 'maximized' : terminals.dock ? 'beside' : undefined}
        className={styles.stack}
      >
        <div ref={measure} className={styles.body}>
          {!all && <LoadingStatus label={t('common.loading')} />}
          {hasSessions && (
            <div hidden={isCovered} className={styles.part}>
              <HiddenScope hidden={isCovered} reason="out-of-view">
                <TaskSessions
                  task={task}
                  sessions={sessions}
                  own={shown}
                  tabs={tabs}
                  active={isActive && !isCovered}
                  renderSession={(session, drawn) => (
                    <SessionWorkspace
                      key={session.id}
                      {...drawn}
                      browserElsewhere
                      session={session}
                      taskId={taskId}
                      pane={sessionPane}
                      onOpenSession={openSession}
                      onAdopted={onAdopted}
                    />
                  )}
                />
              </HiddenScope>
            </div>
          )}
          {awaitsSignIn && !tabs.anyOpen && (
            <div hidden={isCovered} className={styles.part}>
              <StartingStagePanel taskId={taskId} phase={undefined} />
            </div>
          )}
          {target?.kind === 'browser' && shownSession && (
            <div className={styles.part}>
              <SessionBrowser session={shownSession} />
            </div>
          )}
          {all && target && target.kind !== 'browser' && (
            <div className={styles.part}>
              <Suspense fallback={<LoadingStatus label={t('common.loading')} />}>
                <TaskPreview
                  pane={{ ...pane, target }}
                  onClose={hasSessions || awaitsSignIn ? closePane : close}
                  onOpenSession={({ id, label }) => {
                    // The task's own session is reached by having no active tab, so it is not
                    // opened as a further one.
                    if (id === shown?.id) tabs.activate(taskId, undefined)
                    else tabs.open(taskId, liveTabId(id), { kind: 'live', title: label })
                    // Otherwise the pane would go on covering the session that was just opened.
                    if (!isWide) closePane()
                  }}
                />
              </Suspense>
            </div>
          )}
        </div>
        {terminals.dock}
      </div>
    </>
  )
}

/**
 * One array for every render, so that hooks that receive it in place of missing data see no
 * change.
 */
const none: readonly never[] = []

/** Whether what the task holds is shown without anybody asking for it. */
function useOpensPreview(taskId: string): boolean {
  // Unless a choice is stored, `changes` applies.
  const [mode] = useChoiceSetting('dashboard.previewAutoOpen', previewAutoOpenModes, 'changes')
  const row = useDashboardRows()?.find(({ id }) => id === taskId)
  // A task that is not among the rows, has no evidence of a stage or has only been explored counts
  // as having no work to show.
  const hasWork = row != null && row.stageEvidence !== null && row.stageEvidence !== 'exploration'
  // With `always` the work does not matter; any mode other than these two opens nothing.
  return mode === 'always' || (mode === 'changes' && hasWork)
}
