/*
 * Draws the dashboard's tabs with their statuses, counts, menus, name editor and delete dialog.
 * The outer component takes the search words out of the open tab and keeps the list's identity
 * while nothing else changes, so that the memoized strip inside can skip drawing. From that list
 * the strip derives search requests, their answers, and then the figures that each tab shows.
 * Renaming and deleting are state of the strip, not of a tab, because the editor takes the tab's
 * place and the dialog stands outside the list. Several handlers find a tab's element by its
 * data-tab-id, so that attribute has to stay on the button.
 */
import { replaceEqualDeep } from '@tanstack/react-query'
import { Plus } from 'lucide-react'
import { memo, useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { railSizes } from '#contract/settings/choices.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import { ContextMenu, ContextMenuTrigger } from '#ui/components/menus/context-menu.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import fades from '#ui/components/primitives/scroll-fade.module.css'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { isWritingOutside } from '#ui/components/primitives/layers/writing-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { handleStripKeyDown } from '#ui/shell/frame/tabs/strip-keys.ts'
import { useStripOverflow, type StripOrientation, type TabStatus } from '#ui/shell/frame/tabs/strip-overflow.ts'
import { useDashboardTabCommands } from '#ui/shell/frame/tabs/tab-commands.ts'
import { TabNameEditor } from '#ui/shell/frame/tabs/tab-name-editor.tsx'
import { useDashboardSearchText, useDashboardTabSelection } from '#ui/shell/frame/tabs/tab-selection.ts'
import { attachCalloutAnchor } from '#ui/tasks/guidance/callout-anchors.ts'
import { useTranscriptSearchOpened } from '#ui/work/tasks/session-matches.ts'
import { FilterTip, hasFilterTip } from '../filters/filter-tip.tsx'
import { searchNotice } from '../filters/search-notice.tsx'
import { tabElementId, tabPanelId } from '../filters/list-region.tsx'
import { useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import type { LeftOutSource } from '#common/task-query/search-request.ts'
import { useQueryNames } from '../model/search/use-query-names.ts'
import { useSearchAnswers } from '../model/search/use-search-answers.ts'
import type { DashboardLayout } from '../page/dashboard-search.ts'
import { DeleteTabDialog } from './delete-tab-dialog.tsx'
import { dashboardTabMenuActions, TabMenu } from './tab-menu.tsx'
import { TabStatusBadge, TabStatusGlyph } from './tab-status-badge.tsx'
import styles from './tabs.module.css'
import { dashboardTabStatuses, tabSearchRequests, withoutWords } from './tab-statuses.ts'
import { useDashboardTabs, useTabActions, type TabActions } from './use-dashboard-tabs.ts'
import { useStarterTabs } from './use-starter-tabs.ts'
import { iconNameOfTab, layoutIcons, layoutOfTab, tabIcons } from './view-icons.ts'

type RailSize = (typeof railSizes)[number]

/**
 * One shared empty array, because a new [] on each render would look like a change to memo and to
 * the dependency lists below.
 */
const none: readonly never[] = []
/**
 * Made once, so that the commands hook gets the same object on each render.
 */
const zone = { name: 'dashboard-tabs' }

interface TabStripProps {
  orientation: StripOrientation
  onNavigate?: (() => void) | undefined
  /** Stands beside the page, where a tab is its icon above all. */
  rail?: RailSize
}

/** The dashboard's tabs: in the top bar, beside the page, or in a phone's drawer. */
export function TabStrip(props: TabStripProps) {
  const tabs = useDashboardTabs() ?? none
  const openId = useDashboardSearchText('tab')
  // React calls createTabKeeper on the first render and stores the function it returns, so each
  // mounted strip has its own memory of the last tabs.
  const [keep] = useState(createTabKeeper)
  // Words are taken out before the comparison. The other way round, each typed letter would make a
  // new list.
  return <DrawnStrip {...props} tabs={keep(tabs.map((tab) => (tab.id === openId ? withoutWords(tab) : tab)))} />
}

/** Answers the tabs of before while they are equal, so that nothing is drawn for what somebody types. */
function createTabKeeper() {
  // replaceEqualDeep also keeps the equal parts of a changed list: when one of three tabs is
  // renamed, the array is new but the other two tab objects are the same as before.
  let last: readonly DashboardView[] = none
  return (tabs: readonly DashboardView[]) => (last = replaceEqualDeep(last, tabs))
}

/**
 * Memo compares the props by identity, so a caller that passes a new onNavigate on each render
 * undoes what the kept tabs gain. The hooks inside can still cause a draw of their own, as when
 * rows or answers change.
 */
const DrawnStrip = memo(function DrawnStrip(props: TabStripProps & { tabs: readonly DashboardView[] }) {
  const { orientation, onNavigate, rail, tabs } = props
  const t = useTranslation()
  useStarterTabs()
  const rows = useDashboardRows() ?? none
  const strip = useRef<HTMLDivElement>(null)
  const addTab = useRef<HTMLButtonElement>(null)
  /** With the name that its field begins with. */
  const [renamed, setRenamed] = useState<Pick<DashboardView, 'id' | 'name'> | null>(null)
  // Holds the tab itself and not just its id; null means that no deletion is being asked about.
  const [deleting, setDeleting] = useState<DashboardView | null>(null)
  const actions = useTabActions(tabs)
  const selection = useDashboardTabSelection(tabs)
  useDashboardTabCommands({ ...selection, tabs, select: actions.select, actions, zone })
  const context = useQueryNames()
  const { value: showsCounts } = useSettingWithLocal('dashboard.tabCounts')
  // Depends on tabs alone, so the requests stay the same object until a tab really changes, and
  // the figures below aren't worked out again for nothing.
  const searchRequests = useMemo(() => tabSearchRequests(tabs), [tabs])
  // One tab whose search reaches into chats is enough to make this true.
  useTranscriptSearchOpened(searchRequests.some(({ chats }) => chats))
  const asyncAnswers = useSearchAnswers(searchRequests)
  // A setting without a value yet counts as on; just an explicit false turns the counts off.
  const { statuses, counts, notes } = useMemo(
    () => dashboardTabStatuses(tabs, rows, { showCounts: showsCounts !== false, context, asyncAnswers }),
    [tabs, rows, showsCounts, context, asyncAnswers],
  )
  const { overflow, hidden } = useStripOverflow(strip, orientation, statuses)
  const { shownId, shownIndex } = selection
  // The index is a dependency as well as the id, so a selected tab that is moved along the strip
  // is brought into view again. With 'nearest', a tab that is already in full view doesn't scroll.
  // The id is escaped because it goes into a selector.
  useEffect(() => {
    if (shownId === undefined) return
    const tab = strip.current?.querySelector(`[data-tab-id="${CSS.escape(shownId)}"]`)
    tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [shownId, shownIndex])
  const todoTabId = tabs.find(({ type }) => type === 'todo')?.id
  // The anchor is the first to-do tab. What attachCalloutAnchor returns is handed to React as the
  // effect's clean-up, which runs when another tab becomes the first or the strip goes away.
  useEffect(() => {
    const todoTab = todoTabId && strip.current?.querySelector(`[data-tab-id="${CSS.escape(todoTabId)}"]`)
    return todoTab ? attachCalloutAnchor('todo-tab', todoTab) : undefined
  }, [todoTabId])
  useEffect(() => (addTab.current ? attachCalloutAnchor('add-tab', addTab.current) : undefined), [])
  // Looks in the document and not in state, so it finds what is drawn at that moment and gives
  // nothing before the strip is mounted.
  const findTab = (tabId: string) => strip.current?.querySelector<HTMLElement>(`[data-tab-id="${CSS.escape(tabId)}"]`)
  // An id that is no longer among the tabs gives null, which opens no editor.
  const onRename = (tabId: string) => setRenamed(tabs.find(({ id }) => id === tabId) ?? null)
  // The editor is closed by the time this runs. If saving fails, it opens again with the name that
  // was typed, not the tab's old one, so that the typing isn't lost. A strip that was unmounted
  // meanwhile has no element, and nothing is set.
  async function rename(tab: DashboardView, name: string) {
    const isSaved = await actions.rename(tab, name)
    // The name can be sent once more, unless the person writes something else by now.
    if (!isSaved && strip.current && !isWritingOutside(strip.current)) setRenamed({ id: tab.id, name })
  }
  // Opens the menu from the keyboard by sending the tab the same event as a right click, placed at
  // its lower left corner. It has to bubble, since React listens at the root and not on the
  // button. Without such a tab nothing is sent.
  const openMenu = (tabId: string) => {
    const tab = findTab(tabId)
    const { left = 0, bottom = 0 } = tab?.getBoundingClientRect() ?? {}
    tab?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, clientX: left, clientY: bottom }))
  }
  return (
    <>
      <div
        ref={strip}
        data-overflow-start={overflow.start || undefined}
        data-overflow-end={overflow.end || undefined}
        className={mergeClassNames(
          styles.strip,
          orientation === 'horizontal' && fades.fade,
          styles[orientation],
          rail && styles.icons,
        )}
      >
        {/* oxlint-disable-next-line jsx-a11y/interactive-supports-focus -- its tabs take the focus */}
        <div
          role="tablist"
          aria-label={t('dashboard.tabs.label')}
          aria-orientation={orientation}
          className={styles.tabs}
          onKeyDown={(event) => handleStripKeyDown(event, { orientation, onRename, onOpenMenu: openMenu })}
        >
          {tabs.map((tab) =>
            tab.id === renamed?.id ? (
              <TabNameEditor
                key={tab.id}
                name={renamed.name}
                onEnd={(name, reason) => {
                  // After a blur the focus is already elsewhere, so it isn't pulled back to the
                  // tab.
                  if (reason === 'blur') setRenamed(null)
                  else {
                    // The editor has to be gone and the tab's button back in the document before
                    // findTab looks for it; an ordinary state update would be drawn too late for
                    // the focus call.
                    flushSync(() => setRenamed(null))
                    findTab(tab.id)?.focus()
                  }
                  // Escape throws the name away. Leaving the field by blur saves it, just as the
                  // other endings do.
                  if (reason !== 'escape') void rename(tab, name)
                }}
              />
            ) : (
              <Tab
                key={tab.id}
                tab={tab}
                tabs={tabs}
                status={statuses.get(tab.id)}
                count={counts.get(tab.id)}
                leftOut={notes.get(tab.id) ?? none}
                isSelected={tab.id === selection.shownId}
                isStop={tab.id === selection.stopId}
                rail={rail}
                actions={actions}
                onSelect={() => {
                  // The tab is selected before the caller hears of it, so that whatever onNavigate
                  // does follows the choice.
                  actions.select(tab.id)
                  onNavigate?.()
                }}
                onRename={() => setRenamed(tab)}
                onDelete={() => setDeleting(tab)}
              />
            ),
          )}
        </div>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            {orientation === 'vertical' && !rail ? (
              <button ref={addTab} type="button" className={styles.tab}>
                <Plus aria-hidden className={iconClass()} />
                {t('dashboard.tabs.add')}
              </button>
            ) : (
              <IconButton ref={addTab} size="xs" label={t('dashboard.tabs.add')}>
                <Plus aria-hidden />
              </IconButton>
            )}
          </DropdownMenuTrigger>
          <DropdownMenuContent>
            <DropdownMenuItem onSelect={() => actions.add('tasks')}>{t('dashboard.tabs.addTasks')}</DropdownMenuItem>
            <DropdownMenuItem onSelect={() => actions.add('todo')}>{t('dashboard.tabs.addTodo')}</DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </div>
      {orientation === 'horizontal' &&
        (['start', 'end'] as const).map(
          (end) =>
            hidden[end] && (
              <span key={end} aria-hidden data-end={end} className={styles.beyond}>
                <TabStatusGlyph status={hidden[end]} />
              </span>
            ),
        )}
      <DeleteTabDialog
        deleting={deleting}
        tabs={tabs}
        findTab={findTab}
        cancelDelete={() => setDeleting(null)}
        confirmDelete={(tab) => {
          // The dialog closes at once and doesn't wait for the removal.
          actions.remove(tab)
          setDeleting(null)
        }}
      />
    </>
  )
})

interface TabProps {
  tab: DashboardView
  tabs: readonly DashboardView[]
  status: TabStatus | undefined
  /** How many tasks the tab's own search selects. */
  count: number | undefined
  /** What its own search could not read. */
  leftOut: readonly LeftOutSource[]
  /**
   * Selected and stop are separate: the first is the tab whose panel is shown, the second the one
   * that the Tab key reaches. The other tabs have tabIndex -1.
   */
  isSelected: boolean
  isStop: boolean
  rail: RailSize | undefined
  actions: TabActions
  onSelect: () => void
  onRename: () => void
  onDelete: () => void
}

/**
 * Draws one tab from figures that the strip has worked out, and leaves each change to the
 * callbacks. The button is built first, since it goes unchanged into one of two tooltips.
 */
function Tab(props: TabProps) {
  const { tab, tabs, status, count, leftOut, isSelected, isStop, rail, actions, onSelect, onRename, onDelete } = props
  const t = useTranslation()
  // The badge is hidden from screen readers, so the status is put into the spoken name.
  const name = status ? t(`dashboard.tabs.withStatus.${status}`, { name: tab.name }) : tab.name
  const Icon = tabIcons[iconNameOfTab(tab)]
  // Pending is false because the strip's notes come from finished answers alone.
  const notes = searchNotice({ pending: false, leftOut }, undefined, t)?.lines ?? none
  const hasTip = hasFilterTip(tab) || notes.length > 0
  const layout = layoutOfTab(tab)
  // A count of 0 is left out of the label, as it is from the drawn tab. The panel is named just by
  // the selected tab.
  const button = (
    <ContextMenuTrigger asChild>
      <button
        type="button"
        role="tab"
        id={tabElementId(tab.id)}
        aria-controls={isSelected ? tabPanelId : undefined}
        data-tab-id={tab.id}
        aria-selected={isSelected}
        aria-label={count ? t('dashboard.tabs.withCount', { name, count }) : name}
        tabIndex={isStop ? 0 : -1}
        className={styles.tab}
        onClick={onSelect}
        onDoubleClick={onRename}
      >
        <TabStatusBadge status={status} scale={rail === 'large' ? 'lg' : 'sm'}>
          <Icon aria-hidden className={iconClass(rail === 'large' ? 'md' : undefined)} />
        </TabStatusBadge>
        {rail !== 'compact' && (
          <span data-text={tab.name} className={styles.name}>
            {tab.name}
          </span>
        )}
        {!rail && layoutIcons[layout] !== Icon && tab.type === 'tasks' && layout !== 'rows' && (
          <DashboardTabLayoutIcon layout={layout} />
        )}
        <DashboardTabCount count={count} />
      </button>
    </ContextMenuTrigger>
  )
  // A tip about filters or unsearched sources goes first. The compact rail draws no name, so there
  // the tooltip supplies it; elsewhere the name is a tip for when its own element is cut short.
  return (
    <ContextMenu>
      {hasTip || rail === 'compact' ? (
        <OptionalTooltip content={hasTip ? <FilterTip tab={tab} notes={notes} /> : tab.name}>{button}</OptionalTooltip>
      ) : (
        <TruncationTooltip content={tab.name} measureSelector={`.${styles.name}`}>
          {button}
        </TruncationTooltip>
      )}
      <TabMenu {...dashboardTabMenuActions(tab, tabs, { ...actions, requestDelete: onDelete }, onRename)} />
    </ContextMenu>
  )
}

/**
 * Used outside the rail, for a tasks tab whose layout isn't rows and whose main icon isn't already
 * that of the layout, so that the same picture doesn't stand there twice.
 */
function DashboardTabLayoutIcon({ layout }: { layout: DashboardLayout }) {
  const Icon = layoutIcons[layout]
  return <Icon aria-hidden data-tab-layout={layout} className={iconClass('sm', styles.layout)} />
}

/** The tab's own label says the count too. */
function DashboardTabCount({ count = 0 }: { count: number | undefined }) {
  const { locale } = useTranslation()
  // An undefined count has become 0 by default, so a tab without a figure and one that selects
  // nothing both draw no number.
  if (count === 0) return null
  return (
    <span aria-hidden data-tab-count="" className={styles.count}>
      {count.toLocaleString(locale)}
    </span>
  )
}
