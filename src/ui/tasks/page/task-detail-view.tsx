import { useRef, useState } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { settings } from '#contract/settings/values.ts'
import { useMeasuredFlag } from '#ui/components/panes/use-measured-flag.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import type { TaskPageSearch } from '#ui/foundation/routes/page-searches.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'
import { draftTabMenu, TabActionsMenuButton } from '#ui/session/workspace/strips/tab-menus.tsx'
import { useDiscardDraft } from '../composer/session-draft/use-discard-draft.tsx'
import { TaskAddResourceDialog, useAddResourceDialog } from '../dialogs/add/task-add-resource-dialog.tsx'
import { useTaskLaunchPhase } from '../launch/launch-progress.ts'
import { StartingStagePanel } from '../launch/stage/starting-stage-panel.tsx'
import { openEntries } from '../menus/sections/open-entries.ts'
import { usePageCommand, usePaneCommands, useSlotCommands } from './commands/use-workspace-commands.ts'
import { useTaskContents } from './data/task-contents.ts'
import { useLandings } from './entry/use-landings.ts'
import { usePaneRequests } from './entry/use-pane-requests.ts'
import { useTaskEntry } from './entry/use-task-entry.ts'
import { StartFailureCards } from './failures/start-failure-cards.tsx'
import { useTaskStartFailures } from './failures/start-failures.ts'
import { TaskHeader } from './header/task-header.tsx'
import { railRowAction } from './items/rail-row-action.tsx'
import { PaneTabMenu } from './items/tab-menu.tsx'
import { useItemMenu } from './items/use-item-menu.tsx'
import { rememberedTaskSession } from './layout/remembered-session.ts'
import { useTaskTabs, type TabSettings } from './layout/use-task-tabs.ts'
import { parsePreviewId, previewIdOf } from './preview-ids.ts'
import { mostPressing, RailToggleButton } from './rail/rail-controls.tsx'
import { RailPanel } from './rail/rail-panel.tsx'
import { selectionOfItem, type RailItem, type RailRow } from './rail/rail-sections.ts'
import { RelatedTasksSection } from './rail/related-tasks.tsx'
import { TaskRail } from './rail/task-rail.tsx'
import { useRailSections } from './rail/use-rail-sections.ts'
import { useRailVisibility } from './rail/use-rail-visibility.ts'
import { useRailWidth } from './rail/use-rail-width.ts'
import { parseSelectionKey, selectionKey, type OpenMode, type TaskSelection } from './selection.ts'
import { ArchivedSessionsDialog } from './sessions/archived-sessions-dialog.tsx'
import { SlotWorkspace } from './slots/slot-workspace.tsx'
import { PaneWorkspace } from './tabs/pane-workspace.tsx'
import { useTaskPage } from './use-task-page.tsx'
import styles from './page.module.css'

interface TaskDetailViewProps {
  task: TaskSummary
  search: TaskPageSearch
  onLeave: () => void
}

/** One task: beside each other what it holds, and what of it is open. */
export function TaskDetailView(props: TaskDetailViewProps) {
  const t = useTranslation()
  const tabs = useAppSetting(settings['tasks.tabs'].key)
  const previews = useAppSetting(settings['tasks.preview-tabs'].key)
  // The tabs of one layout are none of the other's.
  if (!tabs.loaded || !previews.loaded) {
    return (
      <div className={styles.missing}>
        <LoadingStatus label={t('task.loading')} />
      </div>
    )
  }
  return (
    <TaskPageView
      {...props}
      tabSettings={{ tabsEnabled: tabs.value === true, previewTabs: previews.value !== false }}
    />
  )
}

/** Beside a narrower workspace, the rail lies over it. */
const railNeedsPx = 900

function TaskPageView({ task, search, onLeave, tabSettings }: TaskDetailViewProps & { tabSettings: TabSettings }) {
  const t = useTranslation()
  const { id: taskId, status, hasLaunchSession = false } = task
  const { tabsEnabled } = tabSettings
  const contents = useTaskContents(task)
  const sections = useRailSections(task, contents)
  const { store, layout, tabs, slotTabs, paneTabs, shownSlots } = useTaskTabs(taskId, tabSettings, contents)
  const land = useLandings({ taskId, tabs, sessions: contents.sessions })
  const launchPhase = useTaskLaunchPhase(taskId)
  const failures = useTaskStartFailures(taskId, ({ id: sessionId }) => land({ sessionId }))
  const isLaunching = launchPhase !== undefined || hasLaunchSession
  const mayShowDraft = status !== 'archived' && !isLaunching && failures.length === 0
  const { claimEntry } = useTaskEntry({
    taskId,
    search,
    store,
    tabs,
    tabsEnabled,
    contents,
    sections,
    mayShowDraft,
  })
  usePaneRequests({ taskId, tabs, contents, claimEntry })

  const { sessions = [], archivedSessions = [] } = contents
  const shownSession = sessions.find(
    ({ id }) => selectionKey({ kind: 'session', sessionId: id }) === shownSlots.chat.activeKey,
  )
  const used = useTaskPage({ task, contents, tabs, land, activeWorktreeId: shownSession?.worktreeId })
  const { page, requestTerminal, restoreSession, openNewSession } = used
  const addDialog = useAddResourceDialog()
  const archivedOpener = useRef<HTMLElement>(null)
  const [showsArchived, setShowsArchived] = useState(false)
  const [showsRelated, setShowsRelated] = useState(true)
  const [isDrawerMaximized, setDrawerMaximized] = useState(false)
  const discard = useDiscardDraft({ closeDraft: tabs.close, resolveKey: draftKeyOfTab })

  const isCompact = useCompactLayout()
  const [measureBody, isNarrow] = useMeasuredFlag(railNeedsPx)
  const railSize = useRailWidth()
  const rail = useRailVisibility({
    fitsBeside: !isNarrow,
    collapsed: railSize.collapsed,
    setCollapsed: railSize.setCollapsed,
    isPhone: isCompact,
  })

  function openFromRail(selection: TaskSelection, mode: OpenMode) {
    claimEntry()
    // A terminal stands among the others, and none of them goes for it.
    tabs.open(selection, selection.kind === 'terminal' && mode === 'preview' ? 'permanent' : mode)
    if (selection.kind === 'session') rememberedTaskSession.set(taskId, selection.sessionId)
    if (rail.railFloating) rail.putFloatingRailAway()
  }
  function addFromRail(kind: RailRow['kind'], row: HTMLElement) {
    if (kind === 'new-session') openNewSession()
    else if (kind === 'new-terminal') requestTerminal(row)
    else if (kind === 'add-resource') addDialog.open('kinds')
    else {
      archivedOpener.current = row
      setShowsArchived(true)
    }
  }
  function closeTab(key: string) {
    const selection = parseSelectionKey(key)
    const target = selection?.kind === 'session-preview' ? parsePreviewId(selection.previewId) : undefined
    if (target?.kind === 'draft') discard.onCloseDraft(key)
    else tabs.close(key)
  }

  const items = sections.flatMap(({ rows }) => rows.flatMap(({ item }) => item ?? []))
  const itemOf = (key: string) => items.find((item) => selectionKey(selectionOfItem(item)) === key)
  const [menuItem, setMenuItem] = useState<RailItem>()
  const railItem = (menuItem && itemOf(selectionKey(selectionOfItem(menuItem)))) ?? items[0]
  const railSelection = railItem && selectionOfItem(railItem)
  const railMenu = useItemMenu(
    page,
    railItem,
    railSelection ? openEntries(t, { onOpen: (mode) => openFromRail(railSelection, mode), canSplit: true }) : [],
  )
  const controlsOf = (selection: TaskSelection) => {
    const key = selectionKey(selection)
    const item = itemOf(key)
    if (draftKeyOfTab(key) !== '') return draftTabMenu(t, () => closeTab(key))(key).hiddenListActions
    // What shows a resource has a menu of its own.
    return item && 'session' in item ? (
      <TabActionsMenuButton menu={{ sections: page.itemActions.sessionMenu(item.session) }} />
    ) : null
  }

  usePaneCommands({ tabs: paneTabs, state: layout.panes, enabled: tabsEnabled, onCloseTab: closeTab })
  useSlotCommands({ tabs: slotTabs, focused: layout.focused, slots: layout.slots, enabled: !tabsEnabled })
  usePageCommand('new-session', openNewSession, status !== 'archived')

  const emptyChat = isLaunching ? (
    <StartingStagePanel taskId={taskId} phase={launchPhase} />
  ) : (
    <ConversationEmptyState title={t('taskDetail.chat.empty')} description={t('taskDetail.chat.emptyLine')}>
      {status !== 'archived' && <Button onClick={openNewSession}>{t('taskDetail.session.new')}</Button>}
    </ConversationEmptyState>
  )
  const shownKeys = new Set(
    Object.values(shownSlots).flatMap(({ tabs, activeKey, split }) =>
      split ? tabs.map(selectionKey) : activeKey === null ? [] : [activeKey],
    ),
  )
  return (
    <div className={styles.page}>
      <TaskHeader
        task={task}
        onDeleted={onLeave}
        lead={
          <RailToggleButton
            collapsed={rail.railAway && !rail.railSummoned}
            peek={rail.railPeek}
            onToggle={rail.toggleRail}
            tally={mostPressing(sessions)}
          />
        }
      />
      <StartFailureCards failures={failures} />
      <div ref={measureBody} className={styles.body} data-rail={!rail.railAway || undefined}>
        <RailPanel visibility={rail} size={railSize}>
          <TaskRail
            sections={sections}
            shownKeys={shownKeys}
            activeKey={tabs.activeKey()}
            onOpen={openFromRail}
            onOpenMany={tabs.openMany}
            onAdd={addFromRail}
            actionOf={({ item }) => item && railRowAction(t, item, page.itemActions)}
            menu={railMenu.sections}
            onMenuItem={setMenuItem}
          />
          <RelatedTasksSection task={task} isOpen={showsRelated} onToggle={() => setShowsRelated(!showsRelated)} />
        </RailPanel>
        {tabsEnabled ? (
          <PaneWorkspace
            page={page}
            tabs={paneTabs}
            state={layout.panes}
            controlsOf={controlsOf}
            wrapTab={(key, tab) => (
              <PaneTabMenu
                page={page}
                tabs={paneTabs}
                state={layout.panes}
                tabKey={key}
                item={itemOf(key)}
                onCloseTab={closeTab}
              >
                {tab}
              </PaneTabMenu>
            )}
            onCloseTab={closeTab}
            empty={emptyChat}
          />
        ) : (
          <SlotWorkspace
            page={page}
            tabs={slotTabs}
            slots={shownSlots}
            focused={layout.focused}
            isChatHidden={layout.hidden.includes('chat')}
            isDrawerMaximized={isDrawerMaximized}
            onMaximizeDrawer={setDrawerMaximized}
            controlsOf={controlsOf}
            onNewTerminal={() => requestTerminal(null)}
            emptyChat={emptyChat}
          />
        )}
      </div>
      {used.dialogs}
      {railMenu.dialog}
      {discard.dialog}
      <TaskAddResourceDialog taskId={taskId} dialog={addDialog} />
      {showsArchived && (
        <ArchivedSessionsDialog
          sessions={archivedSessions}
          opener={archivedOpener}
          onOpen={(sessionId) =>
            tabs.open(
              { kind: 'session-preview', previewId: previewIdOf({ kind: 'archived', sessionId }) },
              'permanent',
              { focus: true },
            )
          }
          onRestore={(sessionId) => void restoreSession(sessionId)}
          onClose={() => setShowsArchived(false)}
        />
      )}
    </div>
  )
}

/** The draft that a tab shows. */
function draftKeyOfTab(key: string): string {
  const selection = parseSelectionKey(key)
  const target = selection?.kind === 'session-preview' ? parsePreviewId(selection.previewId) : undefined
  return target?.kind === 'draft' ? keyOf({ taskId: target.taskId, draftId: target.draftId ?? '' }) : ''
}
