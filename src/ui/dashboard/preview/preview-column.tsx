import {
  ArrowLeft,
  ArrowRight,
  ChevronsUpDown,
  Columns3,
  Layers,
  LayoutGrid,
  Maximize2,
  Minimize2,
  Pin,
  PinOff,
} from 'lucide-react'
import { useCallback, useEffect, useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { previewAutoOpenModes } from '#contract/settings/choices.ts'
import { HiddenScope, useIsHidden } from '#ui/components/panes/hidden-scope.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton, IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskSessions } from '#ui/session/data/roster.ts'
import type { SessionPane } from '#ui/session/view/session-pane.ts'
import { useElementWidth } from '#ui/shell/hooks/use-element-width.ts'
import { SessionWorkspace } from '#ui/tasks/page/content/session-workspace.tsx'
import { usePageCommand } from '#ui/tasks/page/commands/use-workspace-commands.ts'
import { StagePicker } from '#ui/tasks/page/header/stage-picker.tsx'
import { SessionStatusDot } from '#ui/tasks/page/rail/session-status-dot.tsx'
import { PreviewBackButton } from '#ui/tasks/panes/pane-controls.tsx'
import { PreviewActionsMenu } from '#ui/tasks/panes/preview-actions.tsx'
import { PreviewHeaderControls } from '#ui/tasks/panes/preview-header-controls.tsx'
import { closePreviewPane, openPreviewTarget, useItemPreview } from '#ui/tasks/panes/preview-panes.ts'
import { TaskPreview } from '#ui/tasks/panes/task-preview.tsx'
import { TaskActionItems } from '../menus/task-action-items.tsx'
import { useDashboardRows } from '../model/dashboard-rows.ts'
import { choosePanelSession } from '../page/panel-sessions.ts'
import type { OpenPanels } from '../page/use-open-panels.ts'
import { panelFormation } from './panel-formation.ts'
import { usePreviewSessionChoice } from './preview-session.ts'
import { PreviewRunControl } from './run-control.tsx'
import styles from './preview.module.css'

const viewKey = 'dashboard'
const resources = { kind: 'resources' } as const
/** From here on, a task's session and what it holds stand side by side. */
const sideBySidePx = 776

/** What goes on from a session needs the task's own page. */
const noOffers: SessionPane = {}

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
  const { app } = useBackendClient()
  const [measure, width] = useElementWidth()
  const isHidden = useIsHidden()
  const isActive = panels.active === taskId && !isHidden
  const close = () => panels.toggle(taskId)
  const openFullView = () => showTask({ taskId, taskPageOnly: true })
  useEffect(() => logFailure('noting that a task was opened', app.noteTaskOpened(taskId)), [app, taskId])

  const { data: all } = useTaskSessions(taskId)
  const { sessions, shown } = usePreviewSessionChoice(taskId, all ?? none)
  const place = useMemo(() => ({ viewKey, itemId: taskId }), [taskId])
  const pane = useItemPreview(place)
  const isWide = (width ?? 0) >= sideBySidePx
  const opensItself = useOpensPreview(taskId) && isWide && !pane.dismissed
  const target = pane.target ?? (!shown || opensItself ? resources : null)
  const closePane = () => closePreviewPane(place, { restoreFocus: true })
  const togglePane = () =>
    target ? closePreviewPane(place, { restoreFocus: false }) : openPreviewTarget(place, resources)
  usePageCommand('toggle-resources-pane', togglePane, isActive && shown !== undefined)

  const openSession = useCallback(
    (session: SessionRecord) => showTask({ taskId: session.taskId ?? taskId, sessionId: session.id }),
    [showTask, taskId],
  )
  const onAdopted = useCallback((sessionId: string) => choosePanelSession(taskId, sessionId), [taskId])
  const isPinned = panels.pinned.includes(taskId)
  const isAlone = panels.soloId === taskId
  const isCovered = target !== null && !isWide
  return (
    <>
      <PaneToolbar aria-label={name} className={styles.header}>
        {compact && <PreviewBackButton shortcutShown={false} onClose={close} />}
        <TruncationTooltip content={name}>
          <button type="button" className={styles.title} onClick={openFullView}>
            {name}
          </button>
        </TruncationTooltip>
        <StagePicker task={task} />
        <PreviewRunControl
          taskId={taskId}
          shownPath={shown?.worktreePath}
          onRunStarted={(terminalId) => {
            const onClick = () => showTask({ taskId, terminalId, taskPageOnly: true })
            toast.info({
              title: t('dashboard.preview.run.started'),
              actions: [{ label: t('dashboard.preview.run.show'), effect: 'leaves', onClick }],
            })
          }}
        />
        {shown && (
          <IconToggleButton label={t('taskPreview.resources')} pressed={target !== null} onClick={togglePane}>
            <Layers aria-hidden />
          </IconToggleButton>
        )}
        <PreviewHeaderControls
          pin={{ pinned: isPinned, onToggle: () => panels.togglePin(taskId) }}
          maximize={compact ? undefined : { maximized: isAlone, onToggle: () => panels.toggleSolo(taskId) }}
          active={isActive}
          compact={compact}
          condensed={false}
          terminalLabelShedAt={0}
          onClose={close}
          menu={
            <PreviewActionsMenu
              compact={false}
              onClose={close}
              onOpenFullView={openFullView}
              itemActions={<TaskActionItems taskId={taskId} />}
              panelActions={!compact && <PanelItems taskId={taskId} panels={panels} />}
            />
          }
        />
      </PaneToolbar>
      <div ref={measure} className={styles.body}>
        {!all && <LoadingStatus label={t('common.loading')} />}
        {shown && (
          <div hidden={isCovered} className={styles.part}>
            <HiddenScope hidden={isCovered} reason="out-of-view">
              <SessionWorkspace
                key={shown.id}
                isNamed
                session={shown}
                taskId={taskId}
                active={isActive && !isCovered}
                pane={noOffers}
                controls={
                  sessions.length > 1 && <SessionPicker taskId={taskId} sessions={sessions} shownId={shown.id} />
                }
                onOpenSession={openSession}
                onAdopted={onAdopted}
              />
            </HiddenScope>
          </div>
        )}
        {all && target && (
          <div className={styles.part}>
            <TaskPreview
              pane={{ ...pane, target }}
              onClose={shown ? closePane : close}
              onOpenSession={({ id }) => {
                choosePanelSession(taskId, id)
                if (!isWide) closePane()
              }}
            />
          </div>
        )}
      </div>
    </>
  )
}

const none: readonly never[] = []

/** Whether what the task holds is shown without anybody asking for it. */
function useOpensPreview(taskId: string): boolean {
  const [mode] = useChoiceSetting('dashboard.previewAutoOpen', previewAutoOpenModes, 'changes')
  const row = useDashboardRows()?.find(({ id }) => id === taskId)
  const hasWork = row != null && row.stageEvidence !== null && row.stageEvidence !== 'exploration'
  return mode === 'always' || (mode === 'changes' && hasWork)
}

interface SessionPickerProps {
  taskId: string
  sessions: readonly SessionRecord[]
  shownId: string
}

function SessionPicker({ taskId, sessions, shownId }: SessionPickerProps) {
  const t = useTranslation()
  const index = sessions.findIndex(({ id }) => id === shownId) + 1
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton size="xs" label={t('dashboard.panels.sessions', { index, count: sessions.length })}>
          <ChevronsUpDown aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuRadioGroup value={shownId} onValueChange={(id) => choosePanelSession(taskId, id)}>
          {sessions.map((session) => (
            <DropdownMenuRadioItem key={session.id} value={session.id}>
              <SessionStatusDot session={session} />
              {session.label}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** What can be done with a column as a whole. */
export function PanelItems({ taskId, panels }: { taskId: string; panels: OpenPanels }) {
  const t = useTranslation()
  const { open, pinned, soloId } = panels
  const place = open.indexOf(taskId)
  const [isPinned, isAlone] = [pinned.includes(taskId), soloId === taskId]
  const formation = usePageValue(panelFormation)
  const FormationIcon = formation === 'grid' ? Columns3 : LayoutGrid
  const [PinIcon, SoloIcon] = [isPinned ? PinOff : Pin, isAlone ? Minimize2 : Maximize2]
  return (
    <>
      <DropdownMenuItem onSelect={() => panels.togglePin(taskId)}>
        <PinIcon aria-hidden className={iconClass()} />
        {t(isPinned ? 'dashboard.preview.unpin' : 'dashboard.panels.pin')}
      </DropdownMenuItem>
      <DropdownMenuItem onSelect={() => panels.toggleSolo(taskId)}>
        <SoloIcon aria-hidden className={iconClass()} />
        {t(isAlone ? 'dashboard.preview.unsolo' : 'dashboard.preview.solo')}
      </DropdownMenuItem>
      {open.length > 1 && (
        <DropdownMenuItem onSelect={() => panelFormation.update((now) => (now === 'grid' ? 'strip' : 'grid'))}>
          <FormationIcon aria-hidden className={iconClass()} />
          {t(formation === 'grid' ? 'dashboard.panels.strip' : 'dashboard.panels.grid')}
        </DropdownMenuItem>
      )}
      {place > 0 && (
        <DropdownMenuItem onSelect={() => panels.move(taskId, -1)}>
          <ArrowLeft aria-hidden className={iconClass()} />
          {t('dashboard.panels.moveLeft')}
        </DropdownMenuItem>
      )}
      {place < open.length - 1 && (
        <DropdownMenuItem onSelect={() => panels.move(taskId, 1)}>
          <ArrowRight aria-hidden className={iconClass()} />
          {t('dashboard.panels.moveRight')}
        </DropdownMenuItem>
      )}
    </>
  )
}
