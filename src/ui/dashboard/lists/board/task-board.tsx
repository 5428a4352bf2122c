/*
 * Draws sections of tasks as a board: one column for each section or, once any section is an outer
 * one, lanes that cross shared columns. The rows of a column or cell go into a virtual list of
 * their own, whose handle is kept under its section's key. Through these handles the board passes
 * on focus requests from its parent and follows a held item to another list. Without lanes each
 * column scrolls by itself; with lanes the board is the one scroller for all lists.
 */
import { ChevronsLeftRight } from 'lucide-react'
import {
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
} from 'react'
import { useStoredWidth, type StoredWidth } from '#ui/components/panes/stored-width.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { WidthSeparator } from '#ui/components/resize/width-separator.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { DashboardSection } from '#ui/dashboard/model/grouping/sections.ts'
import type { TaskListGrouping } from '#ui/dashboard/model/grouping/task-sections.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import type { StoredFlags } from '#ui/shell/panels/stored-flags.ts'
import { GroupHeader } from '../group-header.tsx'
import { DashboardVirtualList, type RowDrawing, type VirtualListHandle } from '../navigation/dashboard-virtual-list.tsx'
import { rowFocusAttribute, type KeyboardLease } from '#ui/shell/panels/keyboard-lease.ts'
import type { Landing } from '../navigation/landing.ts'
import type { ItemRow, ListRow } from '../navigation/list-rows.ts'
import { useRememberedScroll } from '../navigation/use-remembered-scroll.ts'
import { boardFromRows } from './board.ts'
import styles from './board.module.css'
import { columnFoldKey } from './column-folds.ts'
import { laneKeyHandler } from './lane-keys.ts'
import { useHeldItemFollow } from './use-held-item-follow.ts'

type Section = DashboardSection<DashboardTaskRow>
type CardRow = ItemRow<DashboardTaskRow>

export interface TaskBoardProps {
  ref?: Ref<VirtualListHandle>
  'aria-label': string
  /** Each is a column. Where groups have cells, the groups are lanes across the columns. */
  sections: readonly Section[]
  groupBy: TaskListGrouping
  /** Which lanes are folded, and which columns, by `columnFoldKey`. */
  folds: Pick<StoredFlags, 'isCollapsed' | 'toggle'>
  labelOf: (sectionKey: string) => string
  lease: KeyboardLease
  renderCard: (row: CardRow, drawing: RowDrawing) => ReactNode
  sectionActions: (sectionKey: string) => ReactNode
  heightOf: (row: ListRow<DashboardTaskRow>) => number
  onFocusRow: (row: ListRow<DashboardTaskRow> | null) => void
  memoryKey: string
  /**
   * `groupKey` is the key of a section: only the list of that section is given the landing.
   */
  landing: (Landing & { groupKey: string }) | null
  onLanded: () => void
}

interface Column {
  /**
   * The key by which the column is folded. In a board without lanes it is the section's own key.
   */
  bucketKey: string
  /** The section whose label the column bears. */
  sectionKey: string
  count: number
}

/**
 * Shared by the stored width and the separators, so that both keep to the same limits.
 */
const columnBounds = { minimumPx: 200, maximumPx: 640, defaultPx: 288 }

export function TaskBoard(props: TaskBoardProps) {
  const { ref, sections, folds, labelOf, lease, renderCard, heightOf, onFocusRow } = props
  // The handles of the lists that are mounted now, by section key. Folded columns and folded lanes
  // have none.
  const lists = useRef(new Map<string, VirtualListHandle>())
  // The list that last reported a focused row. It may have been unmounted since, so its handle has
  // to be looked up anew each time.
  const activeKey = useRef<string>(undefined)
  // State and not a ref: the lists in lanes need the element as their scroller, which is null on
  // the first render, and setting it renders them again.
  const [board, setBoard] = useState<HTMLElement | null>(null)
  const width = useStoredWidth('board-column', columnBounds)
  useRememberedScroll(board, [props.memoryKey, 'columns'], 'x')
  const hasLanes = sections.some(({ outer }) => outer)
  const layout = useMemo(() => boardFromRows(sections), [sections])
  // Kept for as long as `sections` is the same, so a render for another reason, such as a new
  // width, hands the lists the same arrays.
  const rowsByKey = useMemo(() => new Map(sections.map((section) => [section.key, cardRows(section)])), [sections])

  // With lanes, a column counts its cells in all of them, folded lanes included: cells of 2 and 3
  // tasks and a lane without that cell give 5. Its label comes from the sample cell.
  const columns: readonly Column[] = hasLanes
    ? layout.columns.map(({ bucketKey, sample }) => ({
        bucketKey,
        sectionKey: sample.key,
        count: layout.lanes.reduce((sum, { cells }) => sum + (cells.get(bucketKey)?.items.length ?? 0), 0),
      }))
    : sections.map(({ key, items }) => ({ bucketKey: key, sectionKey: key, count: items.length }))
  // Columns and lanes are folded in the same store. The prefix of `columnFoldKey` tells a column
  // from a lane, which is stored under its plain section key.
  const isFolded = (bucketKey: string) => folds.isCollapsed(columnFoldKey(bucketKey))

  const { onHeld, boardLists } = useHeldItemFollow({
    change: sections,
    lease,
    locate: (itemId) => sections.find(({ items }) => items.some(({ id }) => id === itemId))?.key,
    // When the item has come into a folded column or lane, no list is mounted there and nothing is
    // focused.
    onFollow: (listKey, itemId, reveals) => lists.current.get(listKey)?.focusItem(itemId, reveals),
  })
  useImperativeHandle(ref, () => {
    // Falls back to the first mounted list when no row was focused yet, or when the list that had
    // the focus is gone.
    const active = () => lists.current.get(activeKey.current ?? '') ?? lists.current.values().next().value
    return {
      restoreFocus: () => active()?.restoreFocus(),
      moveFocus: (steps) => active()?.moveFocus(steps) ?? false,
      // The caller names an item but not its section, so each mounted list is asked.
      focusItem: (itemId, reveals) => lists.current.forEach((list) => list.focusItem(itemId, reveals)),
    }
  })

  // `key` is a section's key, and it ties the list to its rows, its handle and its landing. In
  // lanes the lists get no memory key, as they share the board's scroller and have no scroll
  // position of their own.
  const listOf = (key: string, label: string, scroller: HTMLElement | null) => (
    <DashboardVirtualList
      ref={(handle) => {
        // The cleanup removes the entry on unmount; otherwise `active` could pick a list that is
        // no longer there.
        if (handle) lists.current.set(key, handle)
        return () => void lists.current.delete(key)
      }}
      aria-label={label}
      rows={rowsByKey.get(key) ?? noRows}
      scroller={scroller}
      heightOf={heightOf}
      lease={lease}
      renderRow={(row, drawing) => row.kind === 'item' && renderCard(row, drawing)}
      onToggle={folds.toggle}
      onFocusRow={(row) => {
        // A null row leaves the key as it is, so `restoreFocus` still finds the list that the
        // focus has left.
        if (row) activeKey.current = key
        onHeld(row?.kind === 'item' ? row.id : undefined)
        onFocusRow(row)
      }}
      isListedElsewhere={boardLists}
      memoryKey={hasLanes ? undefined : `${props.memoryKey} ${key}`}
      landing={props.landing?.groupKey === key ? props.landing : null}
      onLanded={props.onLanded}
    />
  )
  // With lanes a column runs through several sections, so the actions stand in the headings of the
  // lanes instead.
  const headOf = (column: Column) => (
    <BoardColumnHead
      key={column.bucketKey}
      column={column}
      groupBy={props.groupBy}
      label={labelOf(column.sectionKey)}
      isFolded={isFolded(column.bucketKey)}
      onToggle={() => folds.toggle(columnFoldKey(column.bucketKey))}
      width={width}
    >
      {!hasLanes && props.sectionActions(column.sectionKey)}
    </BoardColumnHead>
  )
  // The width is set once, as a CSS variable on the board, so a drag at one column's edge resizes
  // all of them.
  const shared = {
    ref: setBoard,
    role: 'group',
    'data-board': '',
    // Its headings stay on top of what it scrolls.
    ...(hasLanes && { 'data-column-scroller': '', 'data-scroll-inset-top': 32 }),
    'aria-label': props['aria-label'],
    className: hasLanes ? styles.lanes : styles.board,
    style: { '--board-column-width': `${width.width}px` } as CSSProperties,
  }
  if (!hasLanes) {
    // `moveBetweenColumns` takes the direct children of this element for the columns, so nothing
    // else may be put between them.
    return (
      <div {...shared} onKeyDown={moveBetweenColumns}>
        {columns.map((column) => {
          const { bucketKey, sectionKey } = column
          return (
            <section
              key={bucketKey}
              aria-label={labelOf(sectionKey)}
              data-drop-key={sectionKey}
              data-drop-folded={isFolded(bucketKey) ? '' : undefined}
              className={styles.column}
            >
              {headOf(column)}
              {!isFolded(bucketKey) && (
                <ColumnBody>{(scroller) => listOf(sectionKey, labelOf(sectionKey), scroller)}</ColumnBody>
              )}
            </section>
          )
        })}
      </div>
    )
  }
  return (
    <div {...shared} onKeyDown={(event) => laneKeyHandler(event, folds)}>
      <div className={styles.content}>
        <div className={styles.heads}>{columns.map(headOf)}</div>
        {layout.lanes.map(({ outer, cells }) => {
          const label = labelOf(outer.key)
          const isCollapsed = folds.isCollapsed(outer.key)
          return (
            <section key={outer.key} aria-label={label} data-lane={outer.key}>
              <div data-lane-header="" data-drop-key={outer.key} className={styles.laneHeader}>
                <GroupHeader
                  groupKey={outer.key}
                  groupBy="groups"
                  label={label}
                  count={outer.outer?.members.length ?? 0}
                  collapsed={isCollapsed}
                  onToggle={() => folds.toggle(outer.key)}
                >
                  {props.sectionActions(outer.key)}
                </GroupHeader>
              </div>
              {!isCollapsed && (
                <div className={styles.cells}>
                  {columns.map(({ bucketKey, sectionKey }) => {
                    // A lane may lack the cell of a column that another lane brought. Its box is
                    // drawn all the same, to keep the later cells under their headings, but
                    // without a drop key.
                    const cell = cells.get(bucketKey)
                    const isRail = isFolded(bucketKey)
                    return (
                      <div key={bucketKey} data-drop-key={cell?.key} className={isRail ? styles.railCell : styles.cell}>
                        {cell !== undefined &&
                          cell.items.length > 0 &&
                          !isRail &&
                          listOf(cell.key, `${label}, ${labelOf(sectionKey)}`, board)}
                      </div>
                    )
                  })}
                </div>
              )}
            </section>
          )
        })}
      </div>
    </div>
  )
}

/**
 * One array for all sections without rows, so the list doesn't get a new one on each render.
 */
const noRows: readonly CardRow[] = []
const cardRows = ({ key: groupKey, items }: Section): readonly CardRow[] =>
  items.map((item) => ({ kind: 'item', id: item.id, item, groupKey }))

/**
 * Hands its own scrolling element to the list inside it. The children are called with null at
 * first, and again once the element is mounted.
 */
function ColumnBody({ children }: { children: (scroller: HTMLElement | null) => ReactNode }) {
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  return (
    <div ref={setScroller} data-column-scroller="" className={styles.columnBody}>
      {children(scroller)}
    </div>
  )
}

interface BoardColumnHeadProps {
  column: Column
  groupBy: TaskListGrouping
  label: string
  isFolded: boolean
  onToggle: () => void
  width: StoredWidth
  children: ReactNode
}

/** A folded column is a narrow rail, which unfolds it again. */
function BoardColumnHead({ column, groupBy, label, isFolded, onToggle, width, children }: BoardColumnHeadProps) {
  const t = useTranslation()
  const { bucketKey, count } = column
  const head = useRef<HTMLDivElement>(null)
  // Tells a press on this heading from a fold that was changed elsewhere, which must not draw the
  // focus here.
  const isToggled = useRef(false)
  const toggle = () => {
    isToggled.current = true
    onToggle()
  }
  // Runs after the buttons were exchanged and before the browser paints. The focus goes to the
  // first button in the heading, and only if it was lost: if it has moved elsewhere meanwhile, it
  // stays there.
  useLayoutEffect(() => {
    // The button that was pressed has gone, and the other one stands for it.
    if (isToggled.current && isFocusLost()) head.current?.querySelector('button')?.focus()
    isToggled.current = false
  }, [isFolded])
  if (isFolded) {
    return (
      <div ref={head} data-column-rail={bucketKey} data-group-heading={bucketKey} className={styles.rail}>
        <IconButton
          size="xs"
          aria-expanded={false}
          label={t('dashboard.column.expand', { label, count })}
          onClick={toggle}
        >
          <ChevronsLeftRight aria-hidden />
        </IconButton>
        <span aria-hidden className={styles.railName}>
          {label} <span>{count}</span>
        </span>
      </div>
    )
  }
  return (
    <div ref={head} className={styles.head}>
      <GroupHeader
        groupKey={bucketKey}
        groupBy={groupBy}
        label={label}
        count={count}
        collapsed={false}
        onToggle={toggle}
      >
        {children}
      </GroupHeader>
      <WidthSeparator
        aria-label={t('dashboard.column.resize', { label })}
        size={width}
        bounds={columnBounds}
        className={styles.resize}
      />
    </div>
  )
}

/** The left and right keys go to the row of the next column that is nearest in height. */
function moveBetweenColumns(event: KeyboardEvent<HTMLElement>) {
  const { altKey, ctrlKey, currentTarget, defaultPrevented, key, metaKey, shiftKey, target } = event
  // Any other key gives undefined and is left alone.
  const steps = { ArrowLeft: -1, ArrowRight: 1 }[key]
  if (!steps || defaultPrevented || altKey || ctrlKey || metaKey || shiftKey || !(target instanceof Element)) return
  // The target must be the focusable part of a row itself, so the arrow keys still work as usual
  // in a field or button within a card.
  if (!target.matches(`[data-index] [${rowFocusAttribute}]`)) return
  const columns = [...currentTarget.children]
  const { top } = target.getBoundingClientRect()
  const distance = (row: Element) => Math.abs(row.getBoundingClientRect().top - top)
  // Goes on past columns that are folded or empty, and ends when the index leaves the board at
  // either side.
  for (let at = columns.findIndex((column) => column.contains(target)) + steps; columns[at]; at += steps) {
    const rows = [...columns[at]!.querySelectorAll<HTMLElement>(`[data-index] [${rowFocusAttribute}]`)]
    // With the focused row at 300 and rows at 120, 260 and 390 in the next column, the distances
    // are 180, 40 and 90, so the one at 260 is taken. The sort is stable: of two equally near rows
    // the earlier wins.
    const nearest = rows.toSorted((one, other) => distance(one) - distance(other))[0]
    if (!nearest) continue
    // Prevented only once a row is found, so at the edge of the board the key keeps its default
    // effect.
    event.preventDefault()
    nearest.focus()
    return
  }
}
