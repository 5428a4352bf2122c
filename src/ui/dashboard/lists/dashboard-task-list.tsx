/*
 * Draws tasks in sections, either as one virtual list or as a board, and ties keyboard, row menus,
 * picking, clean-up, renaming and dragging to the same rows. Each render turns the sections and
 * folds into rows to draw and into the tasks listed, from which picks and targets are taken. Keys,
 * menu and drag all ask `targetsOf`, so what is done to a picked row reaches the whole pick. The
 * list or board reports its focused row into a ref and is asked through one handle to take the
 * focus back. Opening a task leaves its id in a module variable, which the next mount turns into a
 * landing.
 */
import { useNavigate, useRouter } from '@tanstack/react-router'
import { memo, useEffect, useMemo, useRef, useState, type MouseEvent } from 'react'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { KeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import type { KeyboardZoneRef } from '#ui/components/primitives/hotkeys/zones.ts'
import { BatchBar } from '#ui/components/primitives/toolbar/batch-bar.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { suppressSecondClick } from '#ui/shell/hooks/suppress-next-click.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTaskGroups } from '#ui/work/tasks/task-groups.ts'
import { useUpdateTask } from '#ui/work/tasks/tasks.ts'
import { contextMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { taskSectionLabel } from '../model/grouping/section-labels.ts'
import { TaskGroupMenuButton } from '../menus/groups/task-group-menu.tsx'
import { openRowMenu, TaskListMenu } from '../menus/task-list-menu.tsx'
import type { MenuLanding } from '../menus/task-row-items.tsx'
import { readCellKey, type DashboardSection } from '../model/grouping/sections.ts'
import type { TaskListGrouping } from '../model/grouping/task-sections.ts'
import type { SearchHits } from '#common/task-query/search-request.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import type { StoredFlags } from '#ui/shell/panels/stored-flags.ts'
import { DashboardDrag } from '../drag/dashboard-drag.tsx'
import { decideStageMove } from '../drag/rules/stage-moves.ts'
import { useManualOrder, type ListOrder } from '../drag/effects/use-manual-order.tsx'
import { useSendTaskStage } from '#ui/tasks/stages/use-send-task-stage.ts'
import { columnFoldKey } from './board/column-folds.ts'
import { TaskBoard } from './board/task-board.tsx'
import styles from './dashboard-task-list.module.css'
import { planOpenGroup } from '../page/open-items.ts'
import { CleanupStartButton, GroupHeader, OpenGroupButton } from './group-header.tsx'
import { groupMembership, planCleanup, visibleTaskItems } from './list-membership.ts'
import { DashboardVirtualList, type RowDrawing, type VirtualListHandle } from './navigation/dashboard-virtual-list.tsx'
import { createKeyboardLease } from '#ui/shell/panels/keyboard-lease.ts'
import { pendingLanding } from './navigation/landing.ts'
import { OrderItems } from './order/order-items.tsx'
import { listRowsOf, type ItemRow, type ListRow } from './navigation/list-rows.ts'
import { isAnswerable, TaskRow, type RowHandlers } from './rows/task-row.tsx'
import { useRowContext } from './rows/use-row-context.ts'
import { usePicks } from './selection/use-picks.ts'
import { useTaskActions } from './use-task-actions.tsx'
import { useTaskRowKeys } from './use-task-row-keys.ts'

export interface DashboardTaskListProps {
  'aria-label': string
  /**
   * Flat, also where groups have cells: a section with `outer` then stands for the whole group,
   * and its cells are sections of their own with `within`.
   */
  sections: readonly DashboardSection<DashboardTaskRow>[]
  groupBy: TaskListGrouping
  /** Where a search has found what a task's row doesn't show, by task. */
  searchPlaces: SearchHits
  /** `board`: the groups stand side by side; where they have cells, these do, and the groups lie below one another. */
  layout: 'list' | 'board'
  /** What scrolls the list, once it is there. */
  scroller: HTMLElement | null
  /**
   * Holds the folds of groups and, under keys made by `columnFoldKey`, those of a board's columns.
   */
  folds: Pick<StoredFlags, 'isCollapsed' | 'toggle'>
  /** False where one group is all there is. */
  hasHeaders: boolean
  /** The tasks that are shown beside the list. */
  openIds: ReadonlySet<string>
  onPreview: (row: DashboardTaskRow) => void
  /** Shows all tasks of a group there; null where there is no room for several. */
  onOpenGroup: ((taskIds: readonly string[]) => void) | null
  /** The one of them in which the person works. */
  activeId: string | null
  /** Shows a task in its place. */
  onStep: (row: DashboardTaskRow) => void
  order: ListOrder
  /** Under which the list's place is remembered while the page is open. */
  memoryKey: string
}

/** Tasks in groups: walked through, picked and dealt with by mouse, finger and keyboard. */
export const DashboardTaskList = memo(function DashboardTaskList(props: DashboardTaskListProps) {
  const { sections, groupBy, layout, scroller, folds, hasHeaders, openIds, onPreview } = props
  const t = useTranslation()
  const navigate = useNavigate()
  const context = useRowContext()
  const { data: repositories = [] } = useRepositoryList()
  const { mutateAsync: updateTask } = useUpdateTask()
  const list = useRef<VirtualListHandle>(null)
  // Made once per mount: the keys, the zone element and the drag must be given the very same
  // object.
  const [zone] = useState<KeyboardZoneRef>(() => ({ name: 'task-list' }))
  const [lease] = useState(createKeyboardLease)
  // A ref, since walking through the rows would otherwise draw the whole component anew at each
  // step. It is read only when something asks for the focused row.
  const focusedId = useRef<string>(undefined)
  const [renamedId, setRenamedId] = useState<string>()
  const [menuPart, setMenuPart] = useState<MenuLanding | null>(null)

  const { isCollapsed } = folds
  const listRows = listRowsOf(sections, { isCollapsed, openIds, hasHeaders })
  const rows = useSameRows(listRows)
  const isBoard = layout === 'board'
  const hasLanes = sections.some(({ outer }) => outer)
  // The tasks that picks, keys and stepping can reach. On a board the second argument is false,
  // and a column's folding is asked for by its own key.
  const listed = visibleTaskItems(sections, hasHeaders && !isBoard, isCollapsed, {
    kind: !isBoard ? 'list' : hasLanes ? 'lanes' : 'columns',
    openIds,
    // Folded columns count on a board alone: the store may still hold them while the list is
    // shown, where they must hide nothing.
    isColumnFolded: (bucketKey) => isBoard && isCollapsed(columnFoldKey(bucketKey)),
  })
  const rowsById = new Map(listed.map((row) => [row.id, row]))
  // A task whose launch is pending can't be picked. The second argument names the view, the list
  // and the grouping to which the picks belong.
  const picks = usePicks(
    listed.flatMap(({ id, pendingLaunch }) => (pendingLaunch ? [] : [id])),
    `${props.order.viewId} ${props.memoryKey} ${groupBy}`,
  )
  // Goes by the listed rows and keeps their order, so a picked id without a listed row is not
  // acted on.
  const picked = listed.filter(({ id }) => picks.ids.has(id))
  // A clean-up counts as picking even with nothing ticked. It can begin that way, when all its
  // candidates are being worked on, and the bar that ends it has to be there.
  const isPicking = picks.ids.size > 0 || picks.sectionKey !== null

  const sendStages = useSendTaskStage()
  const actions = useTaskActions(() => list.current?.restoreFocus())
  const { data: groups = noGroups } = useTaskGroups()
  // State and not a ref, because the drag needs another render once the element exists.
  const [root, setRoot] = useState<HTMLElement | null>(null)
  // Looks the row up when asked, so it yields undefined on a heading or when the focused task is
  // no longer listed.
  const focused = () => (focusedId.current === undefined ? undefined : rowsById.get(focusedId.current))
  /** All that are picked, if the row is among them. */
  const targetsOf = (id: string | undefined) => {
    const row = rowsById.get(id ?? '')
    // A task that is still being launched is no target of any action, even alone.
    if (!row || row.pendingLaunch) return []
    // With a and b picked, asking for a gives both, while asking for c gives c alone and leaves
    // the picks as they are.
    return picks.ids.has(row.id) ? picked : [row]
  }
  const targets = () => targetsOf(focusedId.current)
  function open({ id }: DashboardTaskRow) {
    // Has to be noted before leaving, as the effect of the next mount reads it to find the way
    // back.
    lastOpenedId = id
    void navigate({ to: '/task-detail/$taskId', params: { taskId: id } })
  }
  useTaskRowKeys(
    {
      star: actions.toggleStar,
      // One key for both directions: it restores only if all targets are archived. One archived
      // and one active task together are archived.
      archive: (some) =>
        some.every(({ task }) => task.status === 'archived')
          ? actions.restore(some)
          : actions.archive(some, picks.clear),
      // `picks.clear` is handed on and not called here, so the picks still stand while the action
      // is being decided.
      delete: (some) => actions.remove(some, picks.clear),
      toggleRead: actions.toggleRead,
      rename: ({ id }) => setRenamedId(id),
      open,
      pick: ({ id }) => picks.set(id, !picks.ids.has(id)),
      pickRange: ({ id }) => picks.setRange(id),
      clearPicks: picks.clear,
      showMenu({ id }, part) {
        setMenuPart(part)
        // The menu is drawn with its landing by the time it opens.
        requestAnimationFrame(() => openRowMenu(id))
      },
      hold(row) {
        // A held task is let go by sending the stage null. One that isn't held goes to `on-hold`
        // only where the rules for stage moves answer `pick`.
        const { hold, id, name } = row.task
        // What is done waits for nothing any more.
        if (!hold && decideStageMove(row, 'on-hold').kind !== 'pick') return
        void sendStages([{ request: { taskId: id, stage: hold ? null : 'on-hold' }, title: name }])
      },
      // With no list drawn nothing has moved, and the answer is false.
      moveFocus: (steps) => list.current?.moveFocus(steps) ?? false,
      previewNext(steps) {
        const shown = listed.filter(({ pendingLaunch }) => !pendingLaunch)
        // Steps are counted from the active task, not from the focused row. Of a, b, c with b
        // active, +1 shows c; from c, +1 reads past the end, and from a, -1 reads before the
        // start. Both give undefined, so nothing is shown and the answer is false. The same goes
        // for an active task that isn't listed.
        const active = shown.findIndex(({ id }) => id === props.activeId)
        const next = active < 0 ? undefined : shown[active + steps]
        if (next) props.onStep(next)
        return next !== undefined
      },
    },
    { zone, focused, targets, hasPicks: isPicking },
  )

  const asked = usePageValue(pendingLanding)
  // Stays undefined until some section holds the asked task. The landing is null for as long, so a
  // list whose tasks come later still lands.
  const landingKey = asked && sections.find(({ items }) => items.some(({ id }) => id === asked.id))?.key
  // Kept the same object across renders, so that the list isn't handed what looks like a new
  // landing each time.
  const landing = useMemo(() => (asked && landingKey ? { ...asked, groupKey: landingKey } : null), [asked, landingKey])
  // Runs on mount alone. The id goes into the page value, from which `asked` above picks it up.
  useEffect(() => {
    // Whoever comes back from a task goes on at its row.
    if (lastOpenedId !== undefined) pendingLanding.set({ id: lastOpenedId, focus: true, locate: true })
    // Used up at once, so that a later mount without a task opened in between doesn't jump to an
    // old row.
    lastOpenedId = undefined
    // A landing that was never reached goes with the list instead of waiting for another one.
    return () => pendingLanding.set(null)
  }, [])

  function onPress(row: DashboardTaskRow, event: MouseEvent): void {
    // A control within the row has already dealt with this press.
    if (event.defaultPrevented) return
    // The row is a real link. Without this the browser would load the address itself, or open a
    // tab on a press with Ctrl or Cmd, which picks here.
    event.preventDefault()
    // While a clean-up runs, a plain press on one of its candidates ticks it instead of opening
    // it. Rows that are no candidates still open.
    const isOwnPick = event.shiftKey || event.metaKey || event.ctrlKey || picks.candidates?.has(row.id)
    // A pending task can't be picked, so a press with a modifier opens it too.
    if (!isOwnPick || row.pendingLaunch) {
      suppressSecondClick()
      open(row)
    } else if (event.shiftKey) picks.setRange(row.id)
    else picks.set(row.id, !picks.ids.has(row.id))
  }
  const handlers = useStableHandlers({
    onPress,
    hrefOf: useTaskHref(),
    onPick: ({ id }, isPicked) => picks.set(id, isPicked),
    onPreview,
    // The row's own star and restore act on this row alone, even where it is one of several
    // picked. Keys and menu go by the targets instead.
    onStar: (row) => actions.toggleStar([row]),
    onRestore: (row) => actions.restore([row]),
    async onRename({ id, title }, name) {
      const trimmed = name.trim()
      // An empty or unchanged name is not sent: with the title `Plan`, typing ` Plan ` changes
      // nothing. The call is awaited, so a failed save reaches the row as a rejected promise.
      if (trimmed && trimmed !== title) await updateTask({ taskId: id, name: trimmed })
    },
    onRenameEnd({ id }, { refocus }) {
      // While it was being saved, the person may have begun to rename another one.
      setRenamedId((current) => (current === id ? undefined : current))
      // Waits for a later task, so that the end of renaming has had its turn before a row to focus
      // is looked for.
      if (refocus) setTimeout(() => list.current?.restoreFocus())
    },
  })

  const membership = useMemo(() => groupMembership(sections), [sections])
  const sectionsByKey = new Map(sections.map((section) => [section.key, section]))
  const repoNames = repoDisplayNames(repositories)
  /** What a heading is one of: around other sections stand the person's own groups. */
  const groupingOf = (groupKey: string) => (sectionsByKey.get(groupKey)?.outer ? 'groups' : groupBy)
  const labelOf = (groupKey: string) => {
    const section = sectionsByKey.get(groupKey)
    // A section that brings its own label keeps it; the others are named by their key.
    if (section?.label !== undefined) return section.label
    // A cell's key joins group and column, so the column's part is taken: the cell `group done` is
    // labelled as `done`. Without `within` the key itself is the bucket.
    return taskSectionLabel(t, groupingOf(groupKey), section?.within?.bucketKey ?? groupKey, repoNames)
  }

  // Has to come after `labelOf`, which it is given for naming the sections.
  const order = useManualOrder({ order: props.order, sections, labelOf })
  const groupsById = useMemo(() => new Map(groups.map((group) => [group.id, group])), [groups])
  const groupIds = useMemo(() => new Set(groupsById.keys()), [groupsById])

  function startCleanup(groupKey: string) {
    // Planned against the folds as they are now, before any of them is changed.
    const plan = planCleanup(sections, groupKey, { isBoard, isCollapsed })
    // `toggle` flips a fold, so the plan may name only what is folded at present. With `group` and
    // `group done` folded, both are opened; an open one in the plan would be closed.
    plan.unfolds.forEach(folds.toggle)
    picks.startCleanup(groupKey, plan.candidates, plan.picked)
  }

  const countOf = (groupKey: string) => {
    const section = sectionsByKey.get(groupKey)
    // The outer section of a lane can have no items of its own, as its tasks lie in the cells, so
    // its members are counted first.
    return section?.outer?.members.length ?? section?.items.length ?? 0
  }
  // Offered only while no clean-up runs, so a second one can't be started on top of it, and only
  // for groups that have tasks in `idsByGroup`.
  const cleanupButton = (groupKey: string, isTabStop = true) =>
    picks.sectionKey === null &&
    (membership.idsByGroup.get(groupKey)?.length ?? 0) > 0 && (
      <CleanupStartButton
        section={labelOf(groupKey)}
        tabIndex={isTabStop ? undefined : -1}
        onStart={() => startCleanup(groupKey)}
      />
    )
  const sectionActions = (groupKey: string, isTabStop = true) => {
    // Only headings of the person's own groups are looked up here. Another heading gives false,
    // which draws no menu button.
    const group = groupingOf(groupKey) === 'groups' && groups.find(({ id }) => id === groupKey)
    const openIdsOfGroup = membership.openIdsByGroup.get(groupKey) ?? []
    const plan = planOpenGroup(openIds, openIdsOfGroup)
    // The button goes when there are candidates but none of them can be opened, as with 3
    // candidates and an empty `toOpen`. With no candidates at all it stays and counts the whole
    // section.
    const canOpen = plan.toOpen.length > 0 || plan.candidates === 0
    return (
      <>
        {props.onOpenGroup && picks.sectionKey === null && openIdsOfGroup.length > 1 && canOpen && (
          <OpenGroupButton
            plan={plan}
            sectionCount={openIdsOfGroup.length}
            tabIndex={isTabStop ? undefined : -1}
            onOpen={() => props.onOpenGroup?.(openIdsOfGroup)}
          />
        )}
        {cleanupButton(groupKey, isTabStop)}
        {group && <TaskGroupMenuButton group={group} tabIndex={isTabStop ? undefined : -1} />}
      </>
    )
  }
  // Where the headings or lanes are the groups themselves, a chip on each row would only repeat
  // them.
  const showsGroups = !hasLanes && groupBy !== 'groups'
  // Serves list and board alike. A cell's key is read for its column, so that the stage is
  // compared with the heading the person sees. A row being renamed is drawn whole whatever the
  // list asks for. `isPicking` is null, not false, for rows that can't be picked now: pending ones
  // and, during a clean-up, those that are no candidates. Outside a clean-up `candidates` is
  // absent and `?? true` lets the others through.
  const renderItem = ({ id, item, groupKey }: ItemRow<DashboardTaskRow>, { isTabStop, isWhole }: RowDrawing) => (
    <TaskRow
      row={item}
      searchPlaces={props.searchPlaces.get(id)}
      groupChip={showsGroups ? groupsById.get(item.task.groupId ?? '') : undefined}
      hasStageHeading={item.stage === (readCellKey(groupKey)?.bucketKey ?? groupKey)}
      context={context}
      handlers={handlers}
      isCard={isBoard}
      hasGrip={order.isManual && !item.pendingLaunch}
      isTabStop={isTabStop}
      isWhole={isWhole || renamedId === id}
      isPicked={picks.ids.has(id)}
      isPicking={!item.pendingLaunch && (picks.candidates?.has(id) ?? true) ? isPicking : null}
      isOpen={openIds.has(id)}
      isRenamed={renamedId === id}
    />
  )

  const isCompact = useCompactLayout()
  // What list and board are both given. Only one of them is drawn at a time, so they can share the
  // handle and the lease.
  const shared = {
    ref: list,
    'aria-label': props['aria-label'],
    lease,
    memoryKey: props.memoryKey,
    landing,
    // Clears the request, so that the list doesn't land on the same row again later.
    onLanded: () => pendingLanding.set(null),
    // On a heading, or with no row focused, the id is cleared. Otherwise a key would still act on
    // the row focused before.
    onFocusRow: (row: ListRow | null) => {
      focusedId.current = row?.kind === 'item' ? row.id : undefined
    },
  }
  // `every` is true for an empty list, so the length is checked first. Without that, a clean-up
  // with nothing ticked would offer to restore.
  const areArchived = picked.length > 0 && picked.every(({ task }) => task.status === 'archived')
  return (
    <KeyboardZone zone={zone}>
      <TaskListMenu
        targetsOf={targetsOf}
        landing={menuPart}
        onClose={() => setMenuPart(null)}
        onFormClosed={() => list.current?.restoreFocus()}
        actions={{
          open,
          preview: onPreview,
          locate: null,
          rename: ({ id }) => setRenamedId(id),
          star: actions.toggleStar,
          toggleRead: actions.toggleRead,
          stopAgents: actions.stopAgents,
          archive: (some) => actions.archive(some, picks.clear),
          restore: actions.restore,
          remove: (some) => actions.remove(some, picks.clear),
          orderItems: ({ id }) => {
            const section = sections.find(({ items }) => items.some((item) => item.id === id))
            // Null leaves the ordering items out while the order isn't ready or the task stands in
            // no section.
            if (!order.isReady || !section) return null
            // Pending tasks have no place in the order. With one of them ahead of a and b, a still
            // counts as the first.
            const ids = section.items.flatMap((item) => (item.pendingLaunch ? [] : [item.id]))
            return (
              <OrderItems
                parts={contextMenuParts}
                isFirst={ids[0] === id}
                isLast={ids.at(-1) === id}
                sectionLabel={hasHeaders || isBoard ? labelOf(section.key) : null}
                onMove={(step) => order.step(id, section.key, step)}
              />
            )
          },
        }}
      >
        <div ref={setRoot} className={styles.draggable}>
          {isBoard ? (
            <TaskBoard
              {...shared}
              sections={sections}
              groupBy={groupBy}
              folds={folds}
              labelOf={labelOf}
              renderCard={renderItem}
              sectionActions={sectionActions}
              heightOf={cardHeight}
            />
          ) : (
            <DashboardVirtualList
              {...shared}
              rows={rows}
              scroller={scroller}
              heightOf={isCompact ? compactHeight : wideHeight}
              renderRow={(row, drawing) =>
                row.kind === 'item' ? (
                  renderItem(row, drawing)
                ) : (
                  <GroupHeader
                    groupKey={row.groupKey}
                    groupBy={groupingOf(row.groupKey)}
                    label={labelOf(row.groupKey)}
                    count={countOf(row.groupKey)}
                    collapsed={row.collapsed}
                    isTabStop={drawing.isTabStop}
                    onToggle={() => folds.toggle(row.groupKey)}
                  >
                    {sectionActions(row.groupKey, drawing.isTabStop)}
                  </GroupHeader>
                )
              }
              onToggle={folds.toggle}
              isListedElsewhere={nowhere}
            />
          )}
        </div>
      </TaskListMenu>
      <DashboardDrag
        root={root}
        scroller={scroller}
        isBoard={isBoard}
        view={{ groupBy, groupIds: hasLanes || groupBy === 'groups' ? groupIds : noGroupIds }}
        sections={sections}
        rowsById={rowsById}
        targetsOf={targetsOf}
        folds={folds}
        context={context}
        groups={groups}
        labelOf={labelOf}
        order={order}
        archive={actions.askToArchive}
        zone={zone}
        focusedRows={targets}
      />
      {isPicking && (
        <div className={styles.bar}>
          <BatchBar
            count={Math.max(1, picked.length)}
            label={
              picks.sectionKey === null
                ? t('dashboard.selection.count', { count: picked.length })
                : t('dashboard.cleanup.label', {
                    count: picked.length,
                    total: picks.candidates?.size ?? 0,
                    section: labelOf(picks.sectionKey),
                  })
            }
            onClear={picks.clear}
          >
            {areArchived && (
              <Button variant="ghost" onClick={() => actions.restore(picked)}>
                {t('dashboard.selection.restore')}
              </Button>
            )}
            {!areArchived && picks.sectionKey === null && (
              <Button variant="ghost" onClick={() => actions.markRead(picked)}>
                {t('dashboard.selection.markRead')}
              </Button>
            )}
            {!areArchived && (
              <Button
                variant={picks.sectionKey === null ? 'ghost' : 'primary'}
                disabled={picked.length === 0}
                onClick={() => actions.archive(picked, picks.clear)}
              >
                {t('dashboard.selection.archive')}
              </Button>
            )}
            {(areArchived || picks.sectionKey === null) && (
              <Button variant="ghost" onClick={() => actions.remove(picked, picks.clear)}>
                {t('dashboard.selection.delete')}
              </Button>
            )}
          </BatchBar>
        </div>
      )}
      {actions.dialog}
    </KeyboardZone>
  )
})

/**
 * Outside the component, because opening a task leaves the page and takes the component's state
 * with it.
 */
let lastOpenedId: string | undefined

/** Addresses of tasks' pages. A row has a plain link: one of the router's would cost more than the rest of the row. */
function useTaskHref(): (taskId: string) => string {
  const router = useRouter()
  return useMemo(() => {
    // Made of characters that need no escaping in an address, so it can be found again after the
    // router has built one.
    const mark = '-task-'
    // The router is asked once, and each row then only joins strings. If the address is
    // `/task-detail/-task-`, `before` is `/task-detail/` and `after` is empty.
    const { href } = router.buildLocation({ to: '/task-detail/$taskId', params: { taskId: mark } })
    const [before = '', after = ''] = router.history.createHref(href).split(mark)
    // The id is put in past the router, so it must be escaped here: `a/b` becomes `a%2Fb` and
    // stays one part of the path.
    return (taskId) => `${before}${encodeURIComponent(taskId)}${after}`
  }, [router])
}

const headerPx = 32
const wideHeight = (row: ListRow) => (row.kind === 'header' ? headerPx : 50)
/** For fingers; what an agent asks is answered below it. */
const compactHeight = (row: ListRow<DashboardTaskRow>) =>
  row.kind === 'header' ? headerPx : isAnswerable(row.item) ? 94 : 58
/** Two lines of title, one below, and the answers where an agent asks. */
const cardHeight = (row: ListRow<DashboardTaskRow>) => (row.kind === 'item' && isAnswerable(row.item) ? 108 : 84)

/**
 * This function and the two empty collections below stand outside the component, so that each
 * render passes the same ones. A fresh array for `groups` would undo the memos built on it.
 */
const nowhere = () => false
const noGroups: readonly TaskGroup[] = []
const noGroupIds: ReadonlySet<string> = new Set()

/**
 * Tasks are compared by identity, so a new object with equal content counts as a change. An
 * undefined `other` already fails at the kind.
 */
const isSameRow = (one: ListRow, other: ListRow | undefined) =>
  one.kind === other?.kind &&
  one.groupKey === other.groupKey &&
  (one.kind === 'header'
    ? one.collapsed === (other as typeof one).collapsed
    : (one as ListRow<DashboardTaskRow> & { kind: 'item' }).item ===
      (other as ListRow<DashboardTaskRow> & { kind: 'item' }).item)

/** Answers the earlier list while nothing in it has changed: a new one makes the list look for its focus. */
function useSameRows<Row extends ListRow>(rows: readonly Row[]): readonly Row[] {
  const [last, setLast] = useState(rows)
  // The lengths must be compared as well: `every` looks only at the new rows, so a list that lost
  // its last row would pass as the same.
  const isSame = rows.length === last.length && rows.every((row, index) => isSameRow(row, last[index]))
  // Setting state while rendering makes React render again at once. That pass finds equal rows and
  // stops, provided the items keep their identity between the two.
  if (!isSame) setLast(rows)
  return isSame ? last : rows
}

/** Rows are drawn anew only when something in them changes, so their handlers stay the same. */
function useStableHandlers(handlers: RowHandlers): RowHandlers {
  const latest = useLatest(handlers)
  // The ref is read when an event arrives, so a row drawn long ago still meets the current picks
  // and tasks.
  return useMemo(
    () => ({
      onPress: (row, event) => latest.current.onPress(row, event),
      hrefOf: (taskId) => latest.current.hrefOf(taskId),
      onPick: (row, picked) => latest.current.onPick(row, picked),
      onPreview: (row) => latest.current.onPreview(row),
      onStar: (row) => latest.current.onStar(row),
      onRestore: (row) => latest.current.onRestore(row),
      onRename: (row, name) => latest.current.onRename(row, name),
      onRenameEnd: (row, options) => latest.current.onRenameEnd(row, options),
    }),
    [latest],
  )
}
