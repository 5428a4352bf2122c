/*
 * Flattens the grouped to-do items into one virtual list and ties its rows to the dashboard's
 * panels, tasks and starts. Sections and stored folds become `rows`; `renderRow` turns each of
 * them into a header, a loose row or a provider row, and the page commands step through the same
 * `rows`. Row callbacks are created once and look up their behaviour through `latest` when an
 * event arrives, so they act on current panels and open ids without changing identity.
 */
import { useRouter } from '@tanstack/react-router'
import { useMemo, useRef, useState } from 'react'
import { KeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import type { KeyboardZoneRef } from '#ui/components/primitives/hotkeys/zones.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { showSession, useRevealTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useCreateTaskFromExternal } from '#ui/tasks/dialogs/external/use-external-menu.ts'
import { usePageCommand } from '#ui/tasks/page/commands/use-workspace-commands.ts'
import { itemSectionLabel, looseKeys, type ItemGroupBy } from '../items/item-sections.ts'
import { openItemLinks, rememberOpenItem } from '../items/open-item-links.ts'
import { linkedTaskOf } from '../items/provider-items.ts'
import { isProviderItem, type ResumableSessionItem, type SessionItem, type TodoItem } from '../items/todo-item.ts'
import { GroupHeader } from '../lists/group-header.tsx'
import {
  DashboardVirtualList,
  type RowDrawing,
  type VirtualListHandle,
} from '../lists/navigation/dashboard-virtual-list.tsx'
import { createKeyboardLease } from '#ui/shell/panels/keyboard-lease.ts'
import { listRowsOf, type ListRow } from '../lists/navigation/list-rows.ts'
import { useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import type { DashboardSection } from '../model/grouping/sections.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'
import type { OpenPanels } from '../page/use-open-panels.ts'
import { useStoredFlags } from '#ui/shell/panels/stored-flags.ts'
import { actionsForItem, useItemActions } from './item-actions.ts'
import { LooseRow, TodoRow, type TodoRowHandlers } from './todo-row.tsx'
import { useItemStarts } from './use-item-starts.ts'

interface TodoRowsProps {
  sections: readonly DashboardSection<TodoItem>[]
  groupBy: ItemGroupBy
  scroller: HTMLElement | null
  panels: OpenPanels
  /**
   * Holds the ids of items and of tasks alike: a row looks up its own id here and also that of its
   * linked task.
   */
  openIds: ReadonlySet<string>
}

/**
 * Starting state handed to the stored folds: the group of resumable sessions begins closed, the
 * other groups open.
 */
const isFoldedAtFirst = (key: string) => key === looseKeys['resumable-session']

/** The items in their groups, walked through and started from by mouse, finger and keyboard. */
export function TodoRows({ sections, groupBy, scroller, panels, openIds }: TodoRowsProps) {
  const t = useTranslation()
  const router = useRouter()
  const revealTask = useRevealTask()
  const taskRows = useDashboardRows()
  const actions = useItemActions()
  const starts = useItemStarts()
  const { createTask } = useCreateTaskFromExternal(revealTask)
  const isCompact = useCompactLayout()
  const list = useRef<VirtualListHandle>(null)
  // Kept in state so that the zone stays one object for the component's life; a literal in the
  // markup would be a new one on each render.
  const [zone] = useState<KeyboardZoneRef>(() => ({ name: 'todo-list' }))
  const [lease] = useState(createKeyboardLease)
  const folds = useStoredFlags('todo', groupBy, isFoldedAtFirst)

  // A new list of rows makes the virtual list look for its focus.
  const foldKey = sections.map(({ key }) => Number(folds.isCollapsed(key))).join('')
  // `foldKey` is compared by value: three sections with the second folded give '010', and a render
  // that leaves the folds alone gives '010' again, so `rows` keeps its identity.
  const rows = useMemo(
    () => listRowsOf(sections, { isCollapsed: folds.isCollapsed, openIds, hasHeaders: groupBy !== 'none' }),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- `foldKey` tells whether the folds have changed
    [sections, openIds, groupBy, foldKey],
  )
  const tasksById = useMemo(() => new Map(taskRows?.map((row) => [row.id, row])), [taskRows])
  // Undefined as well when the linked task is not among the loaded rows, so callers must cope with
  // a missing task.
  const taskOf = (item: DashboardItem) => tasksById.get(linkedTaskOf(item)?.id ?? '')

  // Counts provider items only, so headers and loose rows are stepped over. At either end the
  // index falls outside the array, `next` is undefined and the panel stays as it is. The null
  // check matters too: with nothing active, `findIndex` gives -1, and a step of 1 would otherwise
  // open the first item.
  function step(steps: number): void {
    const items = rows.flatMap((row) => (row.kind === 'item' && isProviderItem(row.item) ? [row.item] : []))
    const next = items[items.findIndex(({ id }) => id === panels.active) + steps]
    if (!next || panels.active === null) return
    rememberOpenItem(next)
    panels.replaceActive(next.id)
  }
  const hasActiveItem = rows.some((row) => row.kind === 'item' && row.id === panels.active)
  usePageCommand('list-next-item', () => step(1), hasActiveItem)
  usePageCommand('list-prev-item', () => step(-1), hasActiveItem)

  const latest = useLatest<TodoRowHandlers & { onOpen: (item: SessionItem | ResumableSessionItem) => void }>({
    // While item A is active, a plain click on B swaps A for B. Holding Cmd, Ctrl or Shift, having
    // nothing active, or having a task active makes the click go through `toggle` instead, and so
    // does clicking an item that is already open.
    onSelect(item, { metaKey, ctrlKey, shiftKey }) {
      rememberOpenItem(item)
      // A task that is open beside the list stays there.
      const isInPlaceOfItem = panels.active !== null && panels.active in openItemLinks.read()
      const isAdded = metaKey || ctrlKey || shiftKey || !isInPlaceOfItem
      if (openIds.has(item.id) || isAdded) panels.toggle(item.id)
      else panels.replaceActive(item.id)
    },
    onRun: starts.run,
    onCompose: starts.compose,
    onOpenTask: (taskId) => revealTask({ taskId }),
    onOpen: (item) =>
      item.kind === 'session'
        ? void showSession(router, { sessionId: item.session.id })
        : createTask({ kind: 'discovered', discovered: item.discovered }),
  })
  // Rows receive this same object on each render. Reading `panels` or `openIds` directly in here
  // would freeze them at their values from the first render, which is why each call goes through
  // `latest.current`.
  const [handlers] = useState<TodoRowHandlers>(() => ({
    onSelect: (item, event) => latest.current.onSelect(item, event),
    onRun: (item, action) => latest.current.onRun(item, action),
    onCompose: (item) => latest.current.onCompose(item),
    onOpenTask: (taskId) => latest.current.onOpenTask(taskId),
  }))
  const [onOpen] = useState(() => (item: SessionItem | ResumableSessionItem) => latest.current.onOpen(item))

  // Counted from the sections and not from `rows`, so a folded group still shows how many items it
  // holds.
  const countOf = (groupKey: string) => sections.find(({ key }) => key === groupKey)?.items.length ?? 0
  const renderRow = (row: ListRow<TodoItem>, { isTabStop }: RowDrawing) => {
    if (row.kind === 'header') {
      return (
        <GroupHeader
          groupKey={row.groupKey}
          groupBy={null}
          label={itemSectionLabel(t, groupBy, row.groupKey)}
          count={countOf(row.groupKey)}
          collapsed={row.collapsed}
          isTabStop={isTabStop}
          onToggle={() => folds.toggle(row.groupKey)}
        />
      )
    }
    const { id, item } = row
    // Sessions leave here, which also narrows `item` to a provider item for the task lookup and
    // the actions below.
    if (!isProviderItem(item)) return <LooseRow item={item} isTabStop={isTabStop} onOpen={onOpen} />
    const task = taskOf(item)
    return (
      <TodoRow
        item={item}
        task={task}
        actions={actionsForItem(item, actions)}
        isTabStop={isTabStop}
        isOpen={openIds.has(id)}
        isTaskOpen={task !== undefined && openIds.has(task.id)}
        isStarting={starts.startingItemIds.includes(id)}
        showsRole={groupBy !== 'role'}
        handlers={handlers}
      />
    )
  }
  return (
    <KeyboardZone zone={zone}>
      <DashboardVirtualList
        ref={list}
        aria-label={t('dashboard.tabs.starterTodo')}
        rows={rows}
        scroller={scroller}
        heightOf={isCompact ? compactHeight : wideHeight}
        lease={lease}
        renderRow={renderRow}
        onToggle={folds.toggle}
        onFocusRow={ignoreFocus}
        isListedElsewhere={nowhere}
        memoryKey="todo"
        landing={null}
        onLanded={ignoreFocus}
      />
      {starts.dialog}
    </KeyboardZone>
  )
}

/**
 * These stand outside the component so that the list gets the same functions on each render.
 */
const nowhere = () => false
const ignoreFocus = () => {}
/**
 * Heights depend on the row's kind alone and are not measured: a header with three items takes 32
 * + 3 × 50 = 182 pixels wide, or 32 + 3 × 58 = 206 when compact. Restyling a row therefore means
 * changing its number here.
 */
const headerPx = 32
const wideHeight = (row: ListRow) => (row.kind === 'header' ? headerPx : 50)
/** For fingers. */
const compactHeight = (row: ListRow) => (row.kind === 'header' ? headerPx : 58)
