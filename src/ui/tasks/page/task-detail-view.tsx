/*
 * Shows one task as a page: a header, a rail that lists what the task holds, and a workspace with
 * what is open, or a phone page on a compact screen. The outer component waits for the tab
 * settings, and the inner one joins the hooks for data, tabs, launch state, dialogs and rail. Rows
 * of the rail and session commands go through `openItem`, links through `openLink`, and both end
 * in `tabs.open`. `used.shownSlots` is the shared picture of what is open, from which visible
 * keys, focus and the release of old pane state are derived.
 */
import { use } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { settings } from '#contract/settings/values.ts'
import { useMeasuredFlag } from '#ui/components/panes/use-measured-flag.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { useEndsWithView } from '#ui/foundation/kept-view.ts'
import type { TaskPageSearch } from '#ui/foundation/routes/page-searches.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { CoveredContext } from '#ui/foundation/page-attention.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { OpenInPageContext } from '#ui/session/transcript/rows/content/files/open-in-page.ts'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'
import { paneStates } from '#ui/session/view/pane-state.ts'
import { useDiscardDraft } from '../composer/session-draft/use-discard-draft.tsx'
import { requestInPane } from '#ui/foundation/routes/pane-requests.ts'
import { useReleaseFileTabRequests } from '../resources/files/use-release-file-tab-requests.ts'
import { useTaskLinkOpener } from '../dialogs/resources/use-task-link-opener.ts'
import { useTaskLaunchPhase } from '../launch/launch-progress.ts'
import { StartingStagePanel } from '../launch/stage/starting-stage-panel.tsx'
import { TaskChangesOverlay } from './changes/task-changes-overlay.tsx'
import { useTaskChanges } from './changes/use-task-changes.ts'
import { usePageCommand, useSessionCommands } from './commands/use-workspace-commands.ts'
import { useTaskContents } from './data/task-contents.ts'
import { useLandings } from './entry/use-landings.ts'
import { usePaneRequests } from './entry/use-pane-requests.ts'
import { useTaskEntry } from './entry/use-task-entry.ts'
import { StartFailureCards } from './failures/start-failure-cards.tsx'
import { useTaskStartFailures } from './failures/start-failures.ts'
import { TaskHeader } from './header/task-header.tsx'
import { rememberedTaskSession } from './layout/remembered-session.ts'
import { useReleasedTabKeys } from './layout/use-released-tab-keys.ts'
import { useReturningFocus } from './layout/use-returning-focus.ts'
import { useTaskTabs, type TabSettings } from './layout/use-task-tabs.ts'
import { PhonePage } from './phone/phone-page.tsx'
import { draftOfTab } from '#ui/work/tasks/preview-ids.ts'
import { RailContents } from './rail/rail-contents.tsx'
import { mostPressing, RailToggleButton } from './rail/rail-controls.tsx'
import { RailPanel } from './rail/rail-panel.tsx'
import { RelatedTasksSection } from './rail/related-tasks.tsx'
import { useRailSections } from './rail/use-rail-sections.ts'
import { useRailVisibility } from './rail/use-rail-visibility.ts'
import { useRailWidth } from './rail/use-rail-width.ts'
import { selectionKey, type OpenMode, type TaskSelection } from '#ui/work/tasks/selection.ts'
import type { SlotStates } from './slots/slot-state.ts'
import { useAdditions } from './use-additions.tsx'
import { useTaskPage } from './use-task-page.tsx'
import { Workspace } from './workspace.tsx'
import styles from './page.module.css'

interface TaskDetailViewProps {
  task: TaskSummary
  search: TaskPageSearch
  /**
   * Handed on to `useTaskEntry`, which also gets the `search` of the address.
   */
  onAddressShown: () => void
  onLeave: () => void
}

/** One task: beside each other what it holds, and what of it is open. */
export function TaskDetailView(props: TaskDetailViewProps) {
  const t = useTranslation()
  const tabs = useAppSetting(settings['tasks.tabs'].key)
  const previews = useAppSetting(settings['tasks.preview-tabs'].key)
  // The tabs of one layout are none of the other's.
  if (!tabs.loaded || !previews.loaded) {
    // Waits for both settings, so the hooks of the page never start with one tab layout and switch
    // to another once the values arrive.
    return (
      <div className={styles.missing}>
        <LoadingStatus label={t('task.loading')} />
      </div>
    )
  }
  // The two settings fall back differently: tabs are on only for a value of exactly true, while
  // previews are on unless the value is exactly false.
  return (
    <TaskPageView
      {...props}
      tabSettings={{ tabsEnabled: tabs.value === true, previewTabs: previews.value !== false }}
    />
  )
}

/** Beside a narrower workspace, the rail lies over it. */
const railNeedsPx = 900

function TaskPageView(props: TaskDetailViewProps & { tabSettings: TabSettings }) {
  const { task, search, onAddressShown, onLeave, tabSettings } = props
  const t = useTranslation()
  const { id: taskId, status, hasLaunchSession = false } = task
  // A phone shows one thing at a time.
  const isCompact = useCompactLayout()
  // The compact layout overrides the person's setting. The hooks below take this value and not the
  // one in `tabSettings`.
  const tabsEnabled = tabSettings.tabsEnabled && !isCompact
  const contents = useTaskContents(task)
  const sections = useRailSections(task, contents)
  // `tabsEnabled` comes after the spread, so it replaces the stored setting.
  const used = useTaskTabs(taskId, { ...tabSettings, tabsEnabled }, contents)
  const { tabs } = used
  // Brings a session into view. The start failures and the page's own actions share it.
  const land = useLandings({ taskId, tabs, tabsEnabled, sessions: contents.sessions })
  const launchPhase = useTaskLaunchPhase(taskId)
  const failures = useTaskStartFailures(taskId, ({ id: sessionId }) => land({ sessionId }))
  // Either sign is enough: a launch phase that is known here, or the task's own word that it has a
  // launch session.
  const isLaunching = launchPhase !== undefined || hasLaunchSession
  useEndsWithView(isLaunching)
  // Read from the surrounding page and joined below with this page's own overlay, so that a cover
  // from outside is not lost.
  const isCovered = use(CoveredContext)
  // Failures count as well: while one is shown, no draft may open in its place.
  const mayShowDraft = status !== 'archived' && !isLaunching && failures.length === 0
  // `claimEntry` is shared by `openItem` and the pane requests, the two other ways in which
  // something is opened here.
  const { claimEntry } = useTaskEntry({
    taskId,
    search,
    store: used.store,
    tabs,
    tabsEnabled,
    contents,
    sections,
    mayShowDraft,
    onAddressShown,
  })
  usePaneRequests({ taskId, tabs, contents, claimEntry })

  // The empty list only spares later code a check. `contents.sessions` itself is still asked
  // further down, where undefined means loading and an empty list means that there are none.
  const { sessions = [] } = contents
  // Compares tab keys, as the chat slot knows only the key it shows. If that is no session, for
  // example a draft, the result is undefined.
  const shownSession = sessions.find(
    ({ id }) => selectionKey({ kind: 'session', sessionId: id }) === used.shownSlots.chat.activeKey,
  )
  // A resource opened from the changes gets a permanent tab, so the next preview does not replace
  // it.
  const changes = useTaskChanges(taskId, (resourceId) => tabs.open({ kind: 'resource', resourceId }, 'permanent'))
  const { page, requestTerminal, restoreSession, openNewSession, dialogs } = useTaskPage({
    task,
    contents,
    tabs,
    land,
    shownSession,
    openChanges: changes.open,
    openChangesOf: changes.openForWorktree,
    onLeave,
  })
  const additions = useAdditions({ page, openNewSession, requestTerminal, restoreSession })
  // The assertion holds because `onCloseDraft` is called only after `draftOfTab` has found a draft
  // for the same key, in `onCloseTab` of the workspace below.
  const discard = useDiscardDraft({ closeDraft: tabs.close, resolveKey: (key) => keyOf(draftOfTab(key)!) })
  // An archived task takes no new session, neither by command nor by the button of the empty view.
  usePageCommand('new-session', openNewSession, status !== 'archived')

  // Every open tab counts here, in view or not. `visibleKeys` is the narrower set.
  const openKeys = Object.values(used.shownSlots).flatMap((slot) => slot.tabs.map(selectionKey))
  // Pane state is forgotten by tab key once a key is released. Without tabs, `keepsRecent` is set,
  // since there each newly opened item may push another out of `openKeys`.
  useReleasedTabKeys(taskId, openKeys, { keepsRecent: !tabsEnabled }, (key) =>
    paneStates.forget({ viewId: taskId, itemId: key }),
  )
  const followFocus = useReturningFocus(taskId, visibleKeys(used.shownSlots))

  // `measureBody` is attached to the body below the header, so the flag follows the width that
  // rail and workspace share, not that of the window.
  const [measureBody, isNarrow] = useMeasuredFlag(railNeedsPx)
  const railSize = useRailWidth()
  // Receives the collapsed flag from `railSize`, so width and visibility work on one value.
  const rail = useRailVisibility({
    fitsBeside: !isNarrow,
    collapsed: railSize.collapsed,
    setCollapsed: railSize.setCollapsed,
    isPhone: isCompact,
  })

  // The common way for rows and session commands to open something. It claims the entry first,
  // then opens, remembers a session for this task and puts a floating rail away, which would
  // otherwise cover what was opened.
  function openItem(selection: TaskSelection, mode: OpenMode) {
    claimEntry()
    // What comes into view takes the focus by itself. Whoever goes back to what is shown writes on there, too.
    const isWrittenIn = selection.kind === 'terminal' || selection.kind === 'session'
    // Must be worked out before `tabs.open`, as it asks what was in view until now. A session that
    // is already shown gets the focus, but not on a phone.
    const focus = isWrittenIn && !isCompact && visibleKeys(used.shownSlots).has(selectionKey(selection))
    // A terminal stands among the others, and none of them goes for it.
    tabs.open(selection, selection.kind === 'terminal' && mode === 'preview' ? 'permanent' : mode, { focus })
    // Only sessions are remembered; opening a file or terminal leaves the last one in place.
    if (selection.kind === 'session') rememberedTaskSession.set(taskId, selection.sessionId)
    if (rail.railFloating) rail.putFloatingRailAway()
  }

  // Commands open sessions as previews, starting from what the chat slot shows.
  useSessionCommands(sections, used.shownSlots.chat.activeKey, (selection) => openItem(selection, 'preview'))

  // The tab keys of all files of the task, empty while the resources load. `fromLink` needs them
  // to tell a file preview, which may be replaced, from other previews.
  const fileKeys = (contents.resources ?? []).flatMap(({ kind, id }) =>
    kind === 'file' ? selectionKey({ kind: 'resource', resourceId: id }) : [],
  )
  const openLink = useTaskLinkOpener(contents.resources, ({ id: resourceId }, line) => {
    if (line !== undefined) requestInPane(`file:${resourceId}`, { line, focus: 'stay' })
    tabs.open({ kind: 'resource', resourceId }, 'preview', { focus: true, fromLink: { fileKeys } })
  })
  // Uses `openKeys` and not the visible ones, so a file in a background tab still counts as open.
  useReleaseFileTabRequests(taskId, contents.resources, (key) => openKeys.includes(key))

  const notices = <StartFailureCards failures={failures} />
  // Tells a task with sessions, none of them open, from one that has none yet. `as const` keeps
  // the texts as literal keys for `t`.
  const [emptyTitle, emptyLine] =
    sessions.length > 0
      ? (['taskDetail.chat.noneOpen', 'taskDetail.chat.noneOpenLine'] as const)
      : (['taskDetail.chat.empty', 'taskDetail.chat.emptyLine'] as const)
  // The order decides: a launch shows its stage even before the sessions are loaded, loading comes
  // next, and only a loaded task may say that it is empty.
  const empty = isLaunching ? (
    <StartingStagePanel taskId={taskId} phase={launchPhase} />
  ) : !contents.sessions ? (
    <div className={styles.missing}>
      <LoadingStatus label={t('task.loading')} />
    </div>
  ) : (
    <ConversationEmptyState
      title={t(emptyTitle)}
      description={t(status === 'archived' ? 'taskDetail.chat.archivedLine' : emptyLine)}
    >
      {status !== 'archived' && <Button onClick={openNewSession}>{t('taskDetail.session.new')}</Button>}
    </ConversationEmptyState>
  )
  // Dialogs and the changes overlay stand outside the inner `CoveredContext`. They are what covers
  // the page, so they keep the value from outside, while everything beneath counts as covered when
  // `changes.request` is set.
  return (
    <OpenInPageContext value={openLink}>
      <CoveredContext value={isCovered || Boolean(changes.request)}>
        {isCompact ? (
          <PhonePage
            page={page}
            used={used}
            sections={sections}
            onOpen={openItem}
            onAdd={additions.add}
            onLeave={onLeave}
            notices={notices}
            empty={empty}
          />
        ) : (
          <div className={styles.page} onFocusCapture={followFocus}>
            <TaskHeader
              task={task}
              onOpenChanges={changes.open}
              onOpenDialog={page.openDialog}
              lead={
                <RailToggleButton
                  collapsed={rail.railAway && !rail.railSummoned}
                  peek={rail.railPeek}
                  onToggle={rail.toggleRail}
                  tally={mostPressing(sessions)}
                />
              }
            />
            {notices}
            <div ref={measureBody} className={styles.body} data-rail={!rail.railAway || undefined}>
              <RailPanel visibility={rail} size={railSize}>
                <RailContents
                  page={page}
                  sections={sections}
                  shownKeys={visibleKeys(used.shownSlots)}
                  canSplit
                  onOpen={openItem}
                  onAdd={additions.add}
                />
                <RelatedTasksSection task={task} />
              </RailPanel>
              <Workspace
                page={page}
                used={used}
                items={sections.flatMap(({ rows }) => rows.flatMap(({ item }) => item ?? []))}
                onCloseTab={(key) => (draftOfTab(key) ? discard.onCloseDraft(key) : tabs.close(key))}
                onNewTerminal={requestTerminal}
                empty={empty}
              />
            </div>
          </div>
        )}
      </CoveredContext>
      {dialogs}
      {additions.dialogs}
      {discard.dialog}
      {changes.request && (
        <TaskChangesOverlay canPopOut request={changes.request} shownSession={shownSession} onClose={changes.close} />
      )}
    </OpenInPageContext>
  )
}

/**
 * A split slot shows all its tabs at once, any other slot just its active one. A slot with tabs
 * `a` and `b` and `b` active adds both when split, else only `b`; without an active key it adds
 * nothing.
 */
const visibleKeys = (slots: SlotStates): ReadonlySet<string> =>
  new Set(
    Object.values(slots).flatMap(({ tabs, activeKey, split }) =>
      split ? tabs.map(selectionKey) : activeKey === null ? [] : [activeKey],
    ),
  )
