/*
 * Draws the dashboard and decides from the address what fills it: another flow's page, a single
 * session, or the list with its composer. `DashboardPage` adds the tab rail where there is room,
 * `Segment` makes the choice, and `Home` joins the list with the tasks opened beside it. The
 * address holds the view and the search; changes to them go through `page.change` and come back as
 * new props of the list. `ShownSession` looks a session up among the live ones first, then in the
 * archive.
 */
import { useQuery } from '@tanstack/react-query'
import { useNavigate, useRouterState, useSearch } from '@tanstack/react-router'
import { Suspense, use, useEffect, useMemo, useState } from 'react'
import { useStoredWidth } from '#ui/components/panes/stored-width.ts'
import { GraphSettingsContext } from '#ui/session/graph/graph-settings.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { WidthSeparator } from '#ui/components/resize/width-separator.tsx'
import { openAskOrvane } from '#ui/foundation/assistant-panel.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { allArchivedSessionsQuery, archivedPanelChatsQuery } from '#ui/foundation/cache/roster-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { SearchOf } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { ImportOffer } from '#ui/onboarding/empty-state/import-apps-card.tsx'
import { TasksEmptyHeading } from '#ui/onboarding/empty-state/tasks-empty-heading.tsx'
import { useGuidedOnboarding } from '#ui/onboarding/guide/guided-onboarding.ts'
import { useImportOnboardingRepos } from '#ui/onboarding/guide/use-import-onboarding-repos.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { recordOfArchived } from '#ui/session/resume/archived-session.tsx'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { DashboardTabsContext } from '#ui/shell/frame/tabs/segment-buttons.tsx'
import { usePageCommand } from '#ui/tasks/page/commands/use-workspace-commands.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { usePendingLaunches } from '#ui/tasks/launch/pending-launches.ts'
import { usePreloadedTaskPage } from '#ui/tasks/launch/use-start-launch.ts'
import { DashboardListRegion } from './filters/list-region.tsx'
import { HomeComposer } from './home/home-composer.tsx'
import { HomeLists, type ListHandlers } from './home/home-lists.tsx'
import { taskListGroupings, type TaskListGrouping } from './model/grouping/task-sections.ts'
import type { TaskSearch } from './model/search/task-filters.ts'
import { taskSortModes, type TaskSortMode } from '#ui/tasks/rows/task-order.ts'
import { archivedShown } from './page/archived-shown.ts'
import { toAddress, type DashboardSearch } from './page/dashboard-search.ts'
import { listCollapsed } from './page/list-collapsed.ts'
import { ViewOptions, type TaskListView } from './page/list-toolbar.tsx'
import { taskToReveal } from './page/reveal-task.ts'
import { useDashboardPage } from './page/use-dashboard-page.ts'
import { useOpenPanels } from './page/use-open-panels.ts'
import { findNextRegion, focusRegionAttribute } from '#ui/shell/panels/panel-focus.ts'
import { TabRail } from './tabs/tab-rail.tsx'
import { useStarterTabs } from './tabs/use-starter-tabs.ts'
import { useDashboardGraphSettings } from './tabs/use-dashboard-graph-settings.ts'
import { useTabEdits } from './tabs/use-dashboard-tabs.ts'
import styles from './home/home.module.css'
import { LooseSession } from './home/loose-session.tsx'

/** Where a person begins something new, or goes on with what is there. */
export default function DashboardPage() {
  // Nothing while another page is shown: a session that stayed here unseen would count as read.
  const search: SearchOf<'dashboard'> | undefined = useSearch({ from: '/dashboard', shouldThrow: false })
  // This path has no dashboard search of its own, so a search with only `agent-graph` as its
  // segment is made up for it below.
  const isGraph = useRouterState({ select: ({ location }) => location.pathname === '/agent-graph' })
  // Strictly `false`: without a context value there is no rail either.
  const hasRail = use(DashboardTabsContext)?.inTopBar === false
  const compact = useCompactLayout()
  if (!search && !isGraph) return null
  const shown = <Segment search={search ?? { seg: 'agent-graph' }} />
  if (!hasRail || compact) return shown
  return (
    <div className={styles.railed}>
      <TabRail />
      <div>{shown}</div>
    </div>
  )
}

function Segment({ search }: { search: DashboardSearch }) {
  const t = useTranslation()
  const flows = useFlows()
  const page = search.seg === 'tasks' || search.seg === 'todo' ? undefined : search.seg
  // With `tasks` and a tab in the address this is false, and the archive stays as it is. With
  // `tasks` and no tab, or with another page, it is true.
  const asksForList = page !== undefined || search.tab === undefined
  // `search` is a dependency although the effect doesn't read it: a new search that asks for the
  // list again closes an archive that was opened in between.
  useEffect(() => {
    if (asksForList) archivedShown.set(false)
  }, [asksForList, search])
  // A segment without a flow of that name gives no page, and falls through to the session or the
  // home list.
  const Page = page && flows[page]
  if (Page) {
    return (
      <Suspense fallback={<LoadingStatus label={t('common.loading')} />}>
        <Page />
      </Suspense>
    )
  }
  return search.session ? <ShownSession sessionId={search.session} /> : <Home search={search} />
}

const TodoTab = trackLazyResidency(() => import('./todo/todo-tab.tsx'), 'TodoTab')
const DashboardPreviewStrip = trackLazyResidency(() => import('./preview/preview-strip.tsx'), 'DashboardPreviewStrip')

/** The width of the list while tasks are open beside it. */
const listWidths = { minimumPx: 260, maximumPx: 720, defaultPx: 380 } as const

/**
 * A name from the address may be missing or unknown, and then becomes `inbox`. `find` also returns
 * the value with its narrow type, so no cast is needed.
 */
const groupingOf = (name: string | undefined): TaskListGrouping =>
  taskListGroupings.find((each) => each === name) ?? 'inbox'
/**
 * Works as `groupingOf` does, with `updated` for a name that isn't in the list.
 */
const sortOf = (name: string | undefined): TaskSortMode => taskSortModes.find((each) => each === name) ?? 'updated'

/**
 * Reads the search from the address. It stays the same object until something in it changes: rows are filtered by it.
 */
const useTaskSearch = ({ q, searchIn, filters, anyOf }: DashboardSearch): TaskSearch =>
  useMemo(
    () => ({ ...(q && { q }), ...(searchIn && { searchIn }), ...(filters && { filters }), ...(anyOf && { anyOf }) }),
    [q, searchIn, filters, anyOf],
  )

/**
 * Reads the view from the address. It stays the same object until something in it changes, as the list is drawn anew
 * for another one.
 */
function useListView(search: DashboardSearch): TaskListView {
  // Taken apart so that the memo depends on the four values. `search` itself may be a new object
  // with the same content.
  const { view, groupBy, together, sort } = search
  return useMemo(
    () => ({
      layout: view === 'columns' ? 'columns' : 'rows',
      groupBy: groupingOf(groupBy),
      together: together === true,
      sort: sortOf(sort),
    }),
    [view, groupBy, together, sort],
  )
}

/** Gives the list its handlers, which stay the same, so that no step of the router draws thousands of tasks anew. */
function useListHandlers(page: ReturnType<typeof useDashboardPage>, panels: ReturnType<typeof useOpenPanels>) {
  // The handlers read `latest.current` when they are called, not when they are made. They can
  // therefore stay the same object and still act on the present page and panels.
  const latest = useLatest({ page, panels })
  return useMemo(
    (): ListHandlers => ({
      onUncover: () => latest.current.panels.showList(),
      onPreview: ({ id }) => latest.current.panels.toggle(id),
      onOpenGroup: (taskIds) => latest.current.panels.openAll(taskIds),
      onStep: ({ id }) => latest.current.panels.replaceActive(id),
      onSearch: (next) => latest.current.page.change(toAddress(next)),
      // The list says `layout` where the address says `view`. A `together` of false is passed on
      // as undefined, and one that wasn't given is left out, so that it changes nothing: `{
      // layout: 'rows', together: false }` becomes `{ view: 'rows', together: undefined }`.
      onView: ({ layout, together, ...changes }) =>
        latest.current.page.change({
          ...changes,
          ...(layout && { view: layout }),
          ...(together !== undefined && { together: together || undefined }),
        }),
    }),
    [latest],
  )
}

/** Known only once the list is there: a composer that moves while somebody looks at it is worse than a late welcome. */
function useHasNoTasks(): boolean {
  const { data: tasks } = useTasks()
  // A launch that is still pending counts as a task, so the welcome doesn't show while the first
  // one is on its way. While the tasks are loading, their length is undefined and not 0, which
  // gives false.
  return usePendingLaunches().length === 0 && tasks?.length === 0
}

function Home({ search: asked }: { search: DashboardSearch }) {
  const t = useTranslation()
  usePreloadedTaskPage()
  const compact = useCompactLayout()
  const page = useDashboardPage(asked)
  // From here on, what is drawn follows the search that `useDashboardPage` returns, not the one
  // that came in as a prop.
  const { search } = page
  const panels = useOpenPanels(page)
  const { 'agent-graph': AgentGraph } = useFlows()
  // Without that flow, a `graph` view falls back to the list, which `useListView` lays out in
  // rows.
  const Graph = search.view === 'graph' ? AgentGraph : undefined
  const hasPanels = panels.open.length > 0 && !Graph
  const isListUnwanted = usePageValue(listCollapsed)
  // The list can only be hidden while panels are open, or the page would be empty. Then one reason
  // is enough: a compact layout, a panel shown alone, or a person who collapsed the list.
  const isListHidden = hasPanels && (compact || panels.soloId !== null || isListUnwanted)
  // Without panels the list shows anyway, and in a compact layout open panels hide it anyway, so
  // the toggle would have no visible effect in either case.
  usePageCommand('toggle-dashboard-list', () => listCollapsed.update((now) => !now), hasPanels && !compact)
  // Open items have these keys to themselves, as they also become the active one.
  usePageCommand('region-cycle-next', () => findNextRegion(1)?.focus(), !hasPanels)
  usePageCommand('region-cycle-prev', () => findNextRegion(-1)?.focus(), !hasPanels)
  const isTodo = page.tab?.type === 'todo'
  const isEmpty = useHasNoTasks()
  // They have come through the set-up since the page was loaded.
  const isNewcomer = (useGuidedOnboarding()?.record?.start?.at ?? 0) > performance.timeOrigin
  useImportOnboardingRepos()
  const listSize = useStoredWidth('dashboard.list-width', listWidths)
  useStarterTabs()
  const view = useListView(search)
  const taskSearch = useTaskSearch(search)
  const handlers = useListHandlers(page, panels)
  const graphSettings = useDashboardGraphSettings(page.tab, useTabEdits())
  // State and not a ref, because the children need the element itself: it is null in the first
  // drawing, and setting it draws them again with the real one.
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  // While a task waits to be revealed, the list counts as settled only when the page does.
  // Otherwise it counts as settled at once.
  const isRevealing = usePageValue(taskToReveal) !== null
  // A board and the archive need the room. From there, a new task has a form of its own.
  const showsArchived = usePageValue(archivedShown)
  // Without any tasks the composer shows in every layout, as it is then the main thing on the
  // page. With tasks, it needs rows and no archive. The to-do tab never has it.
  const hasComposer = !isTodo && (isEmpty || (view.layout === 'rows' && !showsArchived))
  // This return has to stay below all the hooks, since switching between graph and list must not
  // change their order. The tab's id as key gives each tab a graph with fresh state.
  if (Graph) {
    return (
      <Suspense fallback={<LoadingStatus label={t('common.loading')} />}>
        <GraphSettingsContext value={graphSettings}>
          <Graph
            key={page.tab?.id}
            viewOptions={<ViewOptions layout="graph" onLayoutChange={(layout) => page.change({ view: layout })} />}
          />
        </GraphSettingsContext>
      </Suspense>
    )
  }
  // A hidden list stays mounted under its `hidden` attribute, so its state outlasts the time that
  // panels cover it. The `tabIndex` of -1 lets code focus the region without making it a tab stop.
  return (
    <div className={styles.home}>
      <div
        {...{ [focusRegionAttribute]: 'list' }}
        ref={setScroller}
        tabIndex={-1}
        className={mergeClassNames(styles.page, hasPanels && styles.beside)}
        style={hasPanels ? { width: listSize.width } : undefined}
        hidden={isListHidden}
      >
        <div className={mergeClassNames(styles.column, !hasComposer && styles.listed)}>
          <VisuallyHidden asChild>
            <h1>{t('home.title')}</h1>
          </VisuallyHidden>
          <DashboardListRegion label={page.tab?.name ?? t('home.title')} tabId={page.tab?.id}>
            {isTodo ? (
              <Suspense fallback={<LoadingStatus label={t('common.loading')} />}>
                <TodoTab search={search} onChange={page.change} scroller={scroller} panels={panels} />
              </Suspense>
            ) : (
              <>
                {isEmpty && <TasksEmptyHeading firstRun={isNewcomer} />}
                {hasComposer && <HomeComposer isGuided={isEmpty} page={scroller} />}
                {isEmpty && <ImportOffer />}
                {page.hasTabs && (
                  <HomeLists
                    isEmpty={isEmpty}
                    scroller={scroller}
                    tabId={page.tab?.id}
                    view={view}
                    search={taskSearch}
                    isSettled={page.isSettled || !isRevealing}
                    isCovered={isListHidden}
                    isReady={page.isReady}
                    openIds={panels.open}
                    activeId={panels.active}
                    hasRoom={!compact}
                    handlers={handlers}
                  />
                )}
              </>
            )}
          </DashboardListRegion>
        </div>
      </div>
      {hasPanels && (
        <>
          {!isListHidden && (
            <WidthSeparator
              aria-label={t('dashboard.resizeListAndPreview')}
              size={listSize}
              bounds={listWidths}
              className={styles.separator}
            />
          )}
          <Suspense
            fallback={
              <div className={styles.awaited}>
                <LoadingStatus label={t('common.loading')} />
              </div>
            }
          >
            <DashboardPreviewStrip panels={panels} compact={compact} />
          </Suspense>
        </>
      )}
    </div>
  )
}

/**
 * Finds a session by its id and shows it, or moves it to the assistant panel if it is a chat from
 * there. If neither works, the page tells what went wrong and offers a way back.
 */
function ShownSession({ sessionId }: { sessionId: string }) {
  const t = useTranslation()
  const navigate = useNavigate()
  const client = useBackendClient()
  const { data: sessions, error } = useAgentSessions()
  const live = sessions?.find(({ id }) => id === sessionId)
  // The archives are asked only once the live sessions are known and this one isn't among them.
  const enabled = sessions !== undefined && !live
  const archived = useQuery({ ...allArchivedSessionsQuery(client), enabled })
  const archivedChats = useQuery({ ...archivedPanelChatsQuery(client), enabled })
  const { data: agents } = useQuery(agentsQuery(client))
  const putAway = archived.data?.find((each) => each.sessionId === sessionId)
  // Empty until the agents have loaded or if the adapter is unknown; the archived session is shown
  // without waiting for the name.
  const agentName = agents?.find(({ id }) => id === putAway?.adapterId)?.name ?? ''
  const session = live ?? (putAway && recordOfArchived(putAway, agentName))
  // A live session tells its scope itself. An archived one counts as a panel chat when it is in
  // the list of archived chats.
  const isPanelChat = live?.scope === 'panel' || archivedChats.data?.some((each) => each.sessionId === sessionId)
  useEffect(() => {
    if (!isPanelChat) return
    openAskOrvane({ sessionId })
    // Replaces the history entry; otherwise going back would land on this address and be sent away
    // again.
    void navigate({ to: '/dashboard', replace: true })
  }, [isPanelChat, sessionId, navigate])
  // Draws nothing for the moment between opening the panel and leaving this address.
  if (isPanelChat) return null
  // Comes before the checks for loading and failure, so a session that was found shows even while
  // another query is pending or has failed. The key gives each session fresh state.
  if (session) return <LooseSession key={sessionId} session={session} />
  const failure = error ?? archived.error ?? archivedChats.error
  // Queries that aren't enabled stay pending, so this is also true before the live sessions
  // arrive. A failure ends the waiting: if those can't be loaded, the error shows instead of an
  // endless spinner.
  const isLooking = !sessions || archived.isPending || archivedChats.isPending
  if (isLooking && !failure) return <LoadingStatus label={t('common.loading')} />
  return (
    <div className={styles.missing}>
      <h1>{failure?.message ?? t('session.gone')}</h1>
      <p>{t('home.gone')}</p>
      <Button onClick={() => void navigate({ to: '/dashboard' })}>{t('home.back')}</Button>
    </div>
  )
}
