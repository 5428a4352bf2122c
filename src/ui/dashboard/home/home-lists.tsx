/*
 * Lists the tasks of the home page and, below them, the sessions without a task. Task data passes
 * through two stages: useTaskLists gathers rows, groups, order and pending changes regardless of
 * the search, then FoundTasks filters them, cuts them into sections and hands these to
 * DashboardTaskList. Both stages depend on archivedShown, a value of the page that swaps the open
 * tasks for the archived ones. The loose sessions have their own queries and their own switch for
 * the archive, and go through a simpler list that grows on request.
 */
import { useQuery } from '@tanstack/react-query'
import { Link } from '@tanstack/react-router'
import { ArchiveRestore } from 'lucide-react'
import { memo, useLayoutEffect, useMemo, useState, type ReactNode } from 'react'
import type { TaskBucket } from '#common/attention/task-rows.ts'
import type { ArchiveOrder } from '#common/task-query/archive-search.ts'
import { noHits } from '#common/task-query/search-request.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { baseName } from '#common/text/base-name.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { StatusDot, type StatusDotProps } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { LoadMoreSentinel } from '#ui/components/primitives/status/load-more-sentinel.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { looseArchivedSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { archivedTaskCountQuery } from '#ui/foundation/cache/tasks-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLooseSessions } from '#ui/session/data/roster.ts'
import { sessionStatusDot } from '#ui/session/status/status-dot.ts'
import { useRestoreArchivedSession } from '#ui/session/view/actions/lifecycle.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { formatRelativeTimeShort } from '#ui/shell/hooks/relative-age.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTaskGroups } from '#ui/work/tasks/task-groups.ts'
import { useArchiveSearch } from '#ui/work/tasks/archive.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { usePendingLaunches } from '#ui/tasks/launch/pending-launches.ts'
import { DashboardTaskList } from '../lists/dashboard-task-list.tsx'
import { useSearchMatchAnnouncement } from '../filters/use-search-match-announcement.ts'
import { SearchNotice } from '../filters/search-notice.tsx'
import { DashboardEmptyState, LoadingRow } from '../lists/list-states.tsx'
import { useDashboardViewTaskOrder } from '../lists/order/view-task-order.ts'
import { usePendingDrops } from '../drag/effects/pending-drops.ts'
import { useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import { createListKeeper, readCellKey } from '../model/grouping/sections.ts'
import { groupTaskCells, groupTaskRows, groupTaskRowsByTaskGroup } from '../model/grouping/task-sections.ts'
import {
  applyDashboardFilters,
  hasFilters,
  hiddenSearchPlaces,
  searchedTaskGroups,
  searchMatchCounts,
  type TaskSearch,
} from '../model/search/task-filters.ts'
import { useQueryNames } from '../model/search/use-query-names.ts'
import { useShownSearchAnswer } from '../model/search/use-shown-answer.ts'
import { useHeldUnreadRows, useRunningPresence } from '../model/presence/running-presence.ts'
import { taskRowComparator, type TaskSortMode } from '#ui/tasks/rows/task-order.ts'
import { pendingLaunchRows, type DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { archivedShown } from '../page/archived-shown.ts'
import { ListToolbar, type TaskListChanges, type TaskListView } from '../page/list-toolbar.tsx'
import { useRevealedTask } from '../page/use-revealed-task.ts'
import { useTypedSearch } from '../page/use-typed-search.ts'
import { useStoredFlags } from '#ui/shell/panels/stored-flags.ts'
import styles from './home.module.css'

/**
 * The number of rows a list of sessions starts with, and the number that each press of the button
 * adds.
 */
const rowsAtOnce = 50
/**
 * Shared empty values. A [] written as a default in place would be a new array on each render, and
 * the memos that depend on it would run again each time.
 */
const noRepositories: readonly RepoRecord[] = []
const noGroups: readonly TaskGroup[] = []

/** Everything that a person can go on with. */
export const HomeLists = ({ isEmpty, ...props }: TasksProps & { isEmpty: boolean }) => (
  <div className={styles.lists}>
    {!isEmpty && <Tasks {...props} />}
    <LooseSessions />
  </div>
)

interface TasksProps {
  /** What scrolls the lists, once it is there. */
  scroller: HTMLElement | null
  /** The tab, which keeps the order that the person gives its tasks. */
  tabId: string | undefined
  /**
   * What the person chose. The grouping that is really used can differ, see useTaskLists.
   */
  view: TaskListView
  /** What the person is known to look for. */
  search: TaskSearch
  /** False while another tab or search is on its way, and somebody has asked for a task. */
  isSettled: boolean
  /** Nothing of the list is to be seen. */
  isCovered: boolean
  /** Changes of the view are taken. */
  isReady: boolean
  /** The tasks that are open beside the list. */
  openIds: readonly string[]
  /** The one of them in which the person works. */
  activeId: string | null
  /** The page has room for several panels. */
  hasRoom: boolean
  /** The handlers, which stay the same for as long as the page is there. */
  handlers: ListHandlers
}

/**
 * Their identity matters: Tasks is a memo and listOrder depends on this object, so a new one on
 * each render would undo both.
 */
export interface ListHandlers {
  /**
   * Called when a task is to be revealed while the list is covered.
   */
  onUncover: () => void
  /** Opens a task beside the list, or closes it. */
  onPreview: (row: DashboardTaskRow) => void
  /**
   * The list gets null in its place when the page has no room for several panels.
   */
  onOpenGroup: (taskIds: readonly string[]) => void
  /** Shows a task in place of the active one. */
  onStep: (row: DashboardTaskRow) => void
  onSearch: (search: TaskSearch) => void
  /**
   * Takes just the settings that change, as in { sort: next }.
   */
  onView: (changes: TaskListChanges) => void
}

/**
 * Built as a set of buckets, so that a misspelt one fails to compile, but typed as strings, so
 * that the key of any section can be looked up.
 */
const foldedAtFirst: ReadonlySet<string> = new Set<TaskBucket>(['earlier', 'on-hold', 'later', 'done'])
/**
 * The key of a cell, which joins a group and a bucket, is judged by its bucket. A key in which
 * readCellKey finds no bucket is looked up as it stands, so a section with the key done starts
 * folded.
 */
const isFoldedAtFirst = (key: string) => foldedAtFirst.has(readCellKey(key)?.bucketKey ?? key)
const noRows: readonly DashboardTaskRow[] = []
/** Nothing there wants the person, and nobody has put it in an order. */
const archiveOrders: Record<TaskSortMode, ArchiveOrder> = {
  smart: 'updated',
  updated: 'updated',
  created: 'created',
  name: 'name',
  manual: 'created',
}

/** All tasks, in groups. */
const Tasks = memo(function Tasks(props: TasksProps) {
  return <FoundTasks {...props} lists={useTaskLists(props)} />
})

/** What is to be listed, whatever somebody looks for. */
function useTaskLists({ tabId, view, openIds, handlers }: TasksProps) {
  const { sort } = view
  const now = useNow()
  const showsArchived = usePageValue(archivedShown)
  const { data: tasks, error } = useTasks()
  // Undefined until it is read; archivedNow then falls back to counting the archived rows at hand.
  // A total of 0 is kept, since ?? replaces only null and undefined.
  const { data: archivedTotal } = useQuery(archivedTaskCountQuery(useBackendClient()))
  const known = useDashboardRows()
  // While the groups are being read, the empty default would make the grouping below fall back to
  // the inbox. awaitsGroups keeps the loading row up for that time.
  const { data: taskGroups = noGroups, isPending: awaitsGroups } = useTaskGroups()
  const hasGroups = taskGroups.length > 0 && !showsArchived
  // The view can ask for groups when there are none, or while the archive is shown. The inbox then
  // steps in for this render only: the view itself is not changed, so the person's choice is back
  // as soon as groups can be shown.
  const groupBy = view.groupBy === 'groups' && !hasGroups ? 'inbox' : view.groupBy
  const groupIds = useMemo(() => new Set(taskGroups.map(({ id }) => id)), [taskGroups])
  // Here, tasks that have not been read look the same as no tasks. That is why known is handed on
  // as well: isLoading and the effects in FoundTasks need the difference.
  const { rows, placements } = usePendingDrops(known ?? noRows, groupIds, now)
  const launches = usePendingLaunches()
  const { data: repositories = noRepositories } = useRepositoryList()
  const runningPresence = useRunningPresence(rows)
  const { viewId, keys: orderKeys, status: orderStatus } = useDashboardViewTaskOrder(tabId)
  // Without a value, viewId and keys are left out and not set to undefined. The memo keeps the
  // object the same until one of its parts changes.
  const listOrder = useMemo(
    () => ({
      ...(viewId !== undefined && { viewId }),
      ...(orderKeys && { keys: orderKeys }),
      status: orderStatus,
      sort,
      // Goes through the view's own handler, so that sorting from within the list and from the
      // toolbar end in the same setting.
      setSort: (next: TaskSortMode) => handlers.onView({ sort: next }),
    }),
    [viewId, orderKeys, orderStatus, sort, handlers],
  )
  const names = useQueryNames()
  const openSet = useMemo(() => new Set(openIds), [openIds])
  // Rows are held for the inbox alone; with any other grouping this is switched off.
  const heldUnread = useHeldUnreadRows(rows, {
    openIds: openSet,
    lingering: runningPresence.lingering,
    blockedTerminalTaskIds: names.blockedTerminalTaskIds,
    placements,
    enabled: groupBy === 'inbox',
    holdThroughRunning: false,
  })
  // Used here to sort the rows and again in FoundTasks within the sections, so both follow the
  // same order.
  const order = useMemo(() => taskRowComparator(sort, orderKeys), [sort, orderKeys])
  // Sorts once and then splits, so that both halves keep the order. Launches that are still
  // pending go ahead of the sorted open tasks, whatever the sort mode, and never into the archived
  // ones. toSorted makes a copy and leaves the given rows as they are.
  const { all, archived } = useMemo(() => {
    const pending = pendingLaunchRows(
      launches.map(({ launch }) => launch),
      new Set(tasks?.map(({ id }) => id)),
      repoDisplayNames(repositories),
      now,
    )
    const isArchived = ({ bucket }: DashboardTaskRow) => bucket === 'archived'
    const sorted = rows.toSorted(order)
    return { all: [...pending, ...sorted.filter((row) => !isArchived(row))], archived: sorted.filter(isArchived) }
  }, [rows, order, tasks, launches, repositories, now])
  return {
    error,
    isLoading: !tasks || !known || awaitsGroups,
    known,
    hasRows: rows.length > 0,
    all,
    archived,
    archivedNow: archivedTotal ?? archived.length,
    showsArchived,
    taskGroups,
    groupBy,
    together: view.together && hasGroups,
    placements,
    runningPresence,
    heldUnread,
    names,
    openSet,
    order,
    listOrder,
  }
}

/** Each letter of a search draws it anew, and only it. */
function FoundTasks({ lists, ...props }: TasksProps & { lists: ReturnType<typeof useTaskLists> }) {
  // All hooks of this component have to stay above its two early returns, because React needs them
  // to run in the same order on each render.
  const { scroller, view, activeId, handlers } = props
  const { layout, sort } = view
  const { known, all, archived, archivedNow, showsArchived, names, openSet, order } = lists
  const { groupBy, together, taskGroups, placements, runningPresence, heldUnread } = lists
  // Two searches stand side by side: search follows the typing, while props.search is what the
  // page has been told so far. The open tasks are filtered by the first. settle runs on blur,
  // which in React bubbles, so leaving any field in the heading triggers it.
  const { search, isTyping, change: onSearch, settle } = useTypedSearch(props.tabId, props.search, handlers.onSearch)
  const t = useTranslation()
  const answer = useShownSearchAnswer(search, isTyping)
  // Blanks alone are no search: a q of two spaces without filters gives false.
  const isSearching = hasFilters(search) || Boolean(search.q?.trim())
  // Whoever searches is told what the archive has, too.
  const archive = useArchiveSearch(
    // What is being typed would leave a read behind with each letter.
    { search: isTyping ? props.search : search, order: archiveOrders[sort] },
    { isWanted: showsArchived || isSearching, isTyping },
  )
  // Undefined until the archive has answered, so each use below has a fallback for that time.
  const { findings } = archive
  const isBoard = layout === 'columns'
  // Handed over without being called: React runs it once as the initializer, and the function it
  // returns is kept for as long as the component is there.
  const [keepListed] = useState(createListKeeper<DashboardTaskRow>)
  // What is folded is stored for each grouping separately. On a board nothing starts folded.
  const folds = useStoredFlags('home', groupBy, isBoard ? undefined : isFoldedAtFirst)
  const { hits: asyncSearchHits, sessionTaskId } = answer
  // The list and the count of hidden matches both depend on this object, so the memo spares them
  // work when nothing of the search has changed.
  const filter = useMemo(
    () => ({ search, context: names, asyncSearchHits, sessionTaskId }),
    [search, names, asyncSearchHits, sessionTaskId],
  )
  // In the archive, the archive's own search decides, and the rows are merely picked by its ids.
  // Until findings arrive no row passes, and the empty sections lead to the loading row below as
  // long as the read is pending.
  const listed = keepListed(
    useMemo(
      () => (showsArchived ? archived.filter(({ id }) => findings?.ids.has(id)) : applyDashboardFilters(all, filter)),
      [showsArchived, archived, all, findings, filter],
    ),
  )
  // Judged by the whole archive and not by what was found, so that the button does not vanish when
  // a search has no archived match.
  const hasArchived = archivedNow > 0
  // With 40 archived tasks of which a search finds 3, the button says 3. Before the findings are
  // there, and without a search, it says 40.
  const archivedCount = isSearching && findings ? findings.total : archivedNow
  const places = useMemo(
    () => hiddenSearchPlaces(listed, search, showsArchived ? (findings?.places ?? noHits) : asyncSearchHits),
    [listed, search, showsArchived, findings, asyncSearchHits],
  )
  // Goes to the notice under the list, whose search everywhere keeps the words and drops the
  // filters.
  const hidden = useMemo(
    () => (showsArchived ? (findings?.hidden ?? 0) : searchMatchCounts(all, filter, listed.length).searchMatchesHidden),
    [showsArchived, findings, all, filter, listed],
  )
  // Which task groups fit the search matters only when groups are shown, be it as the grouping
  // itself or around another one.
  const wantsGroups = isSearching && (together || groupBy === 'groups')
  const taskGroupSelection = useMemo(
    () => (wantsGroups ? searchedTaskGroups(search) : undefined),
    [wantsGroups, search],
  )
  // On a board, a card can be dropped where nothing stands yet.
  const keepsEmpty = isBoard && !isSearching
  const { blockedTerminalTaskIds } = names
  // Cuts the listed rows in one of three ways. Grouping by groups comes first, whatever together
  // says, and gives one level. With together, each group is divided again by groupBy, which gives
  // cells. Otherwise groupBy alone divides the rows.
  const sections = useMemo(() => {
    const options = {
      runningPresence,
      heldUnread,
      blockedTerminalTaskIds,
      placements,
      keepEmptyStages: keepsEmpty,
      // Open tasks are put there by the bar that comes with a drag.
      keepDispositionStages: keepsEmpty && showsArchived,
    }
    // The selection is left out entirely when there is none, so without a search the grouping gets
    // just the task groups.
    const groupsShown = { taskGroups, ...(taskGroupSelection && { taskGroupSelection }) }
    return groupBy === 'groups'
      ? groupTaskRowsByTaskGroup(listed, order, { ...groupsShown, placements })
      : together
        ? groupTaskCells(listed, groupBy, sort, order, { ...options, ...groupsShown, everyCell: keepsEmpty })
        : groupTaskRows(listed, groupBy, sort, order, options)
  }, [
    listed,
    showsArchived,
    runningPresence,
    heldUnread,
    placements,
    groupBy,
    sort,
    order,
    blockedTerminalTaskIds,
    keepsEmpty,
    together,
    taskGroups,
    taskGroupSelection,
  ])
  // Runs before the browser paints, so an emptied archive is not seen in between. The check for
  // known matters: before the rows are read, the fallback count is 0 too, and the person would be
  // taken out of the archive for no reason.
  useLayoutEffect(() => {
    // Whoever has restored the last one goes on among the others.
    if (known && !hasArchived) archivedShown.set(false)
  }, [known, hasArchived])
  // The search is passed as text, so two equal searches count as the same request even if they are
  // different objects. Null means that nobody is searching.
  useSearchMatchAnnouncement({
    request: isSearching ? JSON.stringify(search) : null,
    pending: answer.pending || (showsArchived && archive.isPending),
    count: showsArchived ? archivedCount : listed.length,
    total: showsArchived ? archivedNow : all.length,
    filtersActive: hasFilters(search),
  })
  // Gets no rows until the tab has settled and the search has its answer; before that, a task
  // could seem to be missing from a list that is still changing.
  useRevealedTask({
    rows: props.isSettled && !answer.pending ? known : undefined,
    // Looks through the sections and not through the filtered rows, because the sections are what
    // is handed to the list.
    isListed: (id) => sections.some(({ items }) => items.some((item) => item.id === id)),
    isCovered: props.isCovered || showsArchived,
    // The archive and a cover from outside both count as covered, but they are undone separately:
    // the first always, the second only if it is there.
    uncover() {
      archivedShown.set(false)
      if (props.isCovered) handlers.onUncover()
    },
    context: names,
    clearSearch: isSearching ? () => onSearch({}) : null,
  })
  // The error comes first: a failed first read leaves the tasks undefined, so isLoading would stay
  // true and the message would never be seen.
  if (lists.error) return <p role="alert">{lists.error.message}</p>
  if (lists.isLoading) return <LoadingRow label={t('common.loading')} />

  const title = t(showsArchived ? 'home.archivedTasks' : 'home.tasks')
  // A lone inbox section needs no header. With any other grouping, even a single section keeps its
  // header, since that tells what its tasks have in common. The archive has none.
  const hasHeaders = !showsArchived && (sections.length > 1 || groupBy !== 'inbox')
  return (
    <section aria-label={title} className={mergeClassNames(styles.section, isBoard && styles.wide)}>
      <div
        data-drop-bar-place=""
        className={mergeClassNames(styles.heading, !hasHeaders && styles.apart)}
        onBlur={settle}
      >
        <h2>{title}</h2>
        {lists.hasRows && props.isReady && (
          <ListToolbar view={view} search={search} onSearch={onSearch} onChange={handlers.onView} />
        )}
        {hasArchived && (
          <Button
            variant="ghost"
            size="xs"
            aria-pressed={showsArchived}
            onClick={() => archivedShown.set(!showsArchived)}
          >
            {t('home.archived', { count: archivedCount })}
          </Button>
        )}
      </div>
      {sections.length === 0 && (answer.pending || archive.isPending) ? (
        <LoadingRow label={t('common.loading')} />
      ) : sections.length === 0 ? (
        <DashboardEmptyState
          message={t(
            emptyKey({
              isSearching,
              showsArchived,
              archivedCount: findings?.total ?? 0,
              isAllSearched: answer.leftOut.length === 0 && !archive.isFailed,
            }),
          )}
          noMatch={isSearching}
          queryActive={Boolean(search.q?.trim())}
          filtersActive={hasFilters(search)}
          onClearFilters={isSearching ? () => onSearch({}) : undefined}
        />
      ) : (
        <DashboardTaskList
          aria-label={title}
          sections={sections}
          groupBy={groupBy}
          searchPlaces={places}
          layout={isBoard ? 'board' : 'list'}
          scroller={scroller}
          folds={folds}
          hasHeaders={hasHeaders}
          openIds={openSet}
          activeId={activeId}
          onStep={handlers.onStep}
          order={lists.listOrder}
          memoryKey={`home ${layout} ${showsArchived}`}
          onPreview={handlers.onPreview}
          onOpenGroup={props.hasRoom ? handlers.onOpenGroup : null}
        />
      )}
      {showsArchived && isBoard && archive.hasMore && (
        <Button variant="ghost" size="sm" disabled={archive.isReadingMore} onClick={() => void archive.readMore()}>
          {t('home.showMore')}
        </Button>
      )}
      {showsArchived && !isBoard && (
        <LoadMoreSentinel
          hasMore={archive.hasMore}
          loading={archive.isReadingMore}
          loadingLabel={t('common.loading')}
          onMore={archive.readMore}
        />
      )}
      <SearchNotice
        answer={answer}
        isSearching={Boolean(search.q?.trim())}
        hidden={hidden}
        onSearchEverywhere={() => onSearch({ q: search.q ?? '' })}
      />
    </section>
  )
}

/** Whoever looks for old work must not take it for gone. */
function emptyKey({ isSearching, showsArchived, archivedCount, isAllSearched }: EmptyListFacts): PlainMessageKey {
  // Without a search, the doubt about an unfinished reading concerns the archive alone. The open
  // list simply has no tasks.
  if (!isSearching) return showsArchived && !isAllSearched ? 'home.nothingFoundSoFar' : 'home.noTasks'
  // Comes before the check for completeness: with 3 matches in the archive and none among the open
  // tasks, pointing to the archive helps even if some places could not be searched.
  if (!showsArchived && archivedCount > 0) return 'home.onlyArchivedFound'
  if (!isAllSearched) return 'home.nothingFoundSoFar'
  return showsArchived ? 'home.nothingArchivedFound' : 'dashboard.toolbar.nothingFound'
}

interface EmptyListFacts {
  isSearching: boolean
  showsArchived: boolean
  /** How many of the tasks that were looked for are archived. */
  archivedCount: number
  /**
   * False when the answer left something out or the archive could not be read. The message then
   * says that nothing was found so far, not that there is nothing.
   */
  isAllSearched: boolean
}

/** Sessions that belong to no task. */
const LooseSessions = memo(function LooseSessions() {
  const t = useTranslation()
  // Separate from the archive switch of the tasks, so either list can show its archive without the
  // other.
  const [showsArchived, setShowsArchived] = useState(false)
  const now = useNow()
  // Sorted further down by their last activity, newest first, which is also the time that their
  // rows show. The sorting works on a copy, so the data of the query stays untouched.
  const { data: sessions, error: sessionsError } = useLooseSessions()
  const { data: archived = [], error: archivedError } = useQuery({
    ...looseArchivedSessionsQuery(useBackendClient()),
  })
  const { mutate: restore } = useRestoreArchivedSession()
  // While the sessions load, nothing is shown, and after a failed read just the message. The note
  // that there are none is thus never shown before it is known to be true.
  if (!sessions) return sessionsError && <p role="alert">{sessionsError.message}</p>
  // With no session of either kind the whole part disappears, unless reading the archive failed,
  // because that message needs a place.
  if (sessions.length + archived.length === 0 && !archivedError) return null
  // The switch stays while the archive is shown, even with nothing left in it; otherwise restoring
  // the last session would leave no way back. The archive's error takes the place of the switch,
  // and so appears only when there is no switch.
  return (
    <List
      title={t(showsArchived ? 'home.archivedSessions' : 'home.sessions')}
      empty={t(showsArchived ? 'home.noArchivedSessions' : 'home.noSessions')}
      action={
        archived.length > 0 || showsArchived ? (
          <Button
            variant="ghost"
            size="xs"
            aria-pressed={showsArchived}
            onClick={() => setShowsArchived(!showsArchived)}
          >
            {t('home.archived', { count: archived.length })}
          </Button>
        ) : (
          archivedError && <span role="alert">{archivedError.message}</span>
        )
      }
    >
      {showsArchived
        ? archived.map(({ sessionId, label, worktreePath, archivedAt, lastActiveAt }) => (
            <Row
              key={sessionId}
              place={{ session: sessionId }}
              title={label}
              about={baseName(worktreePath)}
              at={Date.parse(archivedAt ?? lastActiveAt)}
            >
              <IconButton label={t('home.restore')} onClick={() => restore({ sessionId })}>
                <ArchiveRestore aria-hidden />
              </IconButton>
            </Row>
          ))
        : sessions
            .toSorted((one, other) => lastActivityAt(other) - lastActivityAt(one))
            .map((session) => (
              <Row
                key={session.id}
                place={{ session: session.id }}
                title={session.label}
                about={`${agentStateLabel(t, session, now)} · ${baseName(session.worktreePath)}`}
                {...sessionStatusDot(session)}
                at={lastActivityAt(session)}
              />
            ))}
    </List>
  )
})

interface ListProps {
  title: string
  empty: string
  action: ReactNode
  /**
   * An array, because the rows are counted and cut; each one is expected to be a list item.
   */
  children: ReactNode[]
}

/**
 * Draws only the first rows and adds more on request. Of 120 rows it shows 50, then 100, then all
 * 120, and the button goes because 150 exceeds the total.
 */
function List({ title, empty, action, children }: ListProps) {
  const t = useTranslation()
  // Belongs to this place in the page, not to the rows: after switching to the archived sessions,
  // a list that was extended to 100 stays at 100.
  const [count, setCount] = useState(rowsAtOnce)
  // Flattened so that a row counts as one even when several lists of rows are passed; otherwise
  // the cut would fall between lists and not between rows.
  const rows = children.flat()
  return (
    <section aria-label={title} className={styles.section}>
      <div className={styles.heading}>
        <h2>{title}</h2>
        {action}
      </div>
      {rows.length === 0 ? (
        <p className={styles.note}>{empty}</p>
      ) : (
        <ul className={styles.list}>{rows.slice(0, count)}</ul>
      )}
      {rows.length > count && (
        <Button variant="ghost" size="sm" onClick={() => setCount(count + rowsAtOnce)}>
          {t('home.showMore')}
        </Button>
      )}
    </section>
  )
}

interface RowTextProps {
  title: string
  about: string
  /**
   * In milliseconds, as Date.parse gives them. Without it, the row shows no age.
   */
  at?: number
}

function RowText({ title, about, at }: RowTextProps) {
  const t = useTranslation()
  const now = useNow()
  // The age is tested against undefined and not for truth, so a time of 0 would still be shown.
  return (
    <>
      <TruncationTooltip content={title}>
        <span className={styles.title}>{title}</span>
      </TruncationTooltip>
      <span className={styles.about}>{about}</span>
      {at !== undefined && <span className={styles.age}>{formatRelativeTimeShort(t, at, now)}</span>}
    </>
  )
}

interface RowProps extends RowTextProps {
  /** Where the row leads: to a task, or to a session that has none. */
  place: { taskId: string } | { session: string }
  /**
   * The spread of sessionStatusDot fills in the dot for live sessions. Archived ones pass nothing
   * and get a dot that doesn't pulse.
   */
  tone?: StatusDotProps['tone']
  pulse?: boolean | undefined
  /** Beside the link. */
  children?: ReactNode
}

function Row({ place, tone, pulse = false, children, ...text }: RowProps) {
  // The place is used as it is for the route's params or search, so its key has to match the name
  // in the route: { session: 'a' } leads to /dashboard?session=a.
  const target =
    'taskId' in place
      ? ({ to: '/task-detail/$taskId', params: place } as const)
      : ({ to: '/dashboard', search: place } as const)
  // The children stand after the link and not inside it, so that pressing a button such as the one
  // for restoring does not also open the session.
  return (
    <li className={styles.item}>
      <Link {...target} className={styles.row}>
        <StatusDot aria-hidden size="sm" pulse={pulse} tone={tone} />
        <RowText {...text} />
      </Link>
      {children}
    </li>
  )
}
