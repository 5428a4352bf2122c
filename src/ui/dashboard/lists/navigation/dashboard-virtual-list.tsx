import { defaultRangeExtractor, observeElementOffset, useVirtualizer, type Range } from '@tanstack/react-virtual'
import {
  memo,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
} from 'react'
import { flushSync } from 'react-dom'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { decideAnchoring, leastMovePx } from './anchoring.ts'
import { AttendedRowContext } from './attended-row.ts'
import { rowFocusAttribute, watchKeyboardLease, type KeyboardLease } from '#ui/shell/panels/keyboard-lease.ts'
import { playLocateCue, type Landing } from './landing.ts'
import { headerArrowAction, listRowKey, type ListRow } from './list-rows.ts'
import { markNarrowList } from './narrow-list.ts'
import { RowTopContext } from './row-top.ts'
import { isRowVisible } from './row-visibility.ts'
import { useListOffset } from './use-list-offset.ts'
import { useRememberedScroll } from './use-remembered-scroll.ts'
import styles from './virtual-list.module.css'

export interface VirtualListHandle {
  /** Gives the focus to the row that had it last, or to the one that has taken its place. */
  restoreFocus: () => void
  /** Moves the focus by so many rows from the one that has it. Answers whether there was one. */
  moveFocus: (steps: number) => boolean
  /** For an item that has come from another list with the focus. */
  focusItem: (itemId: string, reveals: boolean) => void
}

/** How a row is drawn at the moment. */
export interface RowDrawing {
  isTabStop: boolean
  /** False for a row that has come while the list moves, until it rests. */
  isWhole: boolean
}

export interface DashboardVirtualListProps<Item extends { id: string }> {
  ref?: Ref<VirtualListHandle>
  'aria-label': string
  rows: readonly ListRow<Item>[]
  /** What scrolls the list; it may hold more than the list. */
  scroller: HTMLElement | null
  /** In pixels, and the same for as long as the function is. */
  heightOf: (row: ListRow<Item>) => number
  lease: KeyboardLease
  /** The element that takes a row's focus carries `data-row-focus`. */
  renderRow: (row: ListRow<Item>, drawing: RowDrawing) => ReactNode
  onToggle: (groupKey: string) => void
  /** Null when the focus has left the list for another place. */
  onFocusRow: (row: ListRow<Item> | null) => void
  /** Whether another list beside this one has the item now, and takes the focus along. */
  isListedElsewhere: (itemId: string) => boolean
  /** Under which the list's place is remembered; without one, whoever gives the scroller does it. */
  memoryKey: string | undefined
  /** `groupKey`: the group in which the item stands. */
  landing: (Landing & { groupKey: string }) | null
  onLanded: () => void
}

/** With the frames between, the browser only moves what it has painted. */
const rowsAtOnce = 8
/** How many rows beside those on screen are whole: as far as a wheel turns at once. */
const rowsReady = 3

interface FocusRecord {
  key: string
  index: number
  itemId: string | undefined
}

/**
 * A grouped list of any length, of which only what is on screen is drawn. Its rows come, go and move while a person walks
 * through them: the row that has the focus keeps it, and its place on the screen.
 */
export function DashboardVirtualList<Item extends { id: string }>(props: DashboardVirtualListProps<Item>) {
  const { ref, rows, scroller, heightOf, lease, renderRow, onToggle, onFocusRow, isListedElsewhere } = props
  const { landing, memoryKey, onLanded } = props
  const [list, setList] = useState<HTMLUListElement | null>(null)
  const offset = useListOffset(scroller, list)
  const [heldKey, setHeldKey] = useState<string>()
  const { starts, indexes } = useMemo(() => measureRows(rows, heightOf), [rows, heightOf])
  const heldIndex = (heldKey === undefined ? undefined : indexes.get(heldKey)) ?? -1

  /** Tells apart the places of the scroller at which other rows are drawn. */
  const latestRowsAt = useLatest((top: number, height: number) => {
    const rowAt = (place: number) => findRowAt(starts, place - offset)
    const first = rowAt(top)
    const { startIndex, endIndex } = inBatches({ startIndex: first, endIndex: rowAt(top + height) })
    return `${startIndex} ${endIndex} ${pinnedHeaderIndex(rows, first)}`
  })

  // Before the library first reads where the scroller stands.
  useRememberedScroll(scroller, [memoryKey, 'rows'], 'y')
  // oxlint-disable-next-line react/incompatible-library -- no React compiler is configured
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller,
    estimateSize: (index) => heightOf(rows[index]!),
    // Another function makes the library ask for the heights anew.
    // oxlint-disable-next-line react/exhaustive-deps -- so other heights need one too
    getItemKey: useCallback((index: number) => listRowKey(rows[index]!), [rows, heightOf]),
    scrollMargin: offset,
    // The library draws the list for each row that comes or goes, and here they do so in batches.
    observeElementOffset: useCallback<typeof observeElementOffset>(
      (instance, report) => {
        let last: string | undefined
        return observeElementOffset(instance, (top, isScrolling) => {
          const next = `${isScrolling} ${latestRowsAt.current(top, instance.scrollRect?.height ?? 0)}`
          if (next !== last) report(top, isScrolling)
          last = next
        })
      },
      [latestRowsAt],
    ),
    overscan: 6,
    rangeExtractor: (range) => {
      const kept = [heldIndex, pinnedHeaderIndex(rows, range.startIndex)].filter((index) => index >= 0)
      return [...new Set([...kept, ...defaultRangeExtractor(inBatches(range))])].toSorted((one, other) => one - other)
    },
  })
  const shown = virtualizer.getVirtualItems()
  const { startIndex: firstSeen = 0, endIndex: lastSeen = 0 } = virtualizer.range ?? {}
  const pinnedIndex = pinnedHeaderIndex(rows, firstSeen)
  const isNear = (index: number) => index >= firstSeen - rowsReady && index <= lastSeen + rowsReady

  /** Where the scroller stood when the person last saw it. A shorter list makes the browser move it. */
  const seenOffset = useRef(0)
  const focused = useRef<FocusRecord>(undefined)
  const hadFocus = useRef(false)
  const drawn = useRef<{ rows: typeof rows; held: { key: string; index: number; start: number } | undefined }>(
    undefined,
  )

  const scrollTo = (top: number) => {
    if (!scroller) return
    scroller.scrollTop = top
    seenOffset.current = scroller.scrollTop
  }
  const coveredAbove = (index: number) => {
    const header = rows[index]?.kind === 'item' ? rows[pinnedHeaderIndex(rows, index)] : undefined
    return header ? heightOf(header) : 0
  }

  function reveal(index: number): void {
    if (!scroller) return
    const top = offset + starts[index]! - coveredAbove(index)
    const bottom = offset + starts[index + 1]!
    const room = scroller.clientHeight - (parseFloat(getComputedStyle(scroller).scrollPaddingBottom) || 0)
    if (top < scroller.scrollTop) scrollTo(top)
    else if (bottom > scroller.scrollTop + room) scrollTo(bottom - room)
  }

  const wrapperOf = (element: Element | null) => element?.closest<HTMLElement>('[data-index]')
  const focusTargetAt = (index: number) =>
    list?.querySelector<HTMLElement>(`:scope > [data-index="${index}"] [${rowFocusAttribute}]`)

  function remember(index: number): void {
    const row = rows[index]
    if (!row) return
    focused.current = { key: listRowKey(row), index, itemId: row.kind === 'item' ? row.id : undefined }
    setHeldKey(focused.current.key)
  }

  function land(index: number, reveals = true): void {
    const row = rows[index]
    if (!row) return
    flushSync(() => setHeldKey(listRowKey(row)))
    const target = focusTargetAt(index)
    if (target) lease.focus(target)
    if (reveals) reveal(index)
  }

  /** Keeps a row that has moved where it was on the screen. */
  function anchor(index: number): void {
    const before = drawn.current?.held
    const row = rows[index]
    if (!scroller || !row || before?.key !== listRowKey(row)) return
    const start = starts[index]!
    const wanted = seenOffset.current + start - before.start
    const end = scroller.scrollHeight - scroller.clientHeight
    const top = offset + before.start
    const decision = decideAnchoring({
      leased: lease.held(),
      moved: before.index !== index || Math.abs(start - before.start) >= leastMovePx,
      wasInView:
        top + heightOf(row) > seenOffset.current + coveredAbove(index) &&
        top < seenOffset.current + scroller.clientHeight,
      sameRun: true,
      clamps: wanted < -leastMovePx || wanted > end + leastMovePx,
    })
    if (decision === 'reveal') reveal(index)
    if (decision === 'anchor' && Math.abs(wanted - scroller.scrollTop) >= leastMovePx) scrollTo(wanted)
  }

  function focusNearest(from: number): void {
    const near = shown
      .map(({ index }) => index)
      .toSorted((one, other) => Math.abs(one - from) - Math.abs(other - from))
      .find((index) => focusTargetAt(index))
    const target = near === undefined ? list : focusTargetAt(near)
    if (target) lease.focus(target)
    if (near !== undefined) remember(near)
  }

  function followFocus(): void {
    const active = document.activeElement
    if (list?.contains(active)) {
      const index = Number(wrapperOf(active)?.dataset.index ?? -1)
      remember(index)
      anchor(index)
      return
    }
    const record = focused.current
    if (!record) return
    const index = indexes.get(record.key)
    if (index !== undefined) record.index = index
    if (!hadFocus.current || !isFocusLost()) return
    if (index !== undefined) {
      const target = focusTargetAt(index)
      if (target) lease.focus(target)
      if (lease.held()) reveal(index)
    } else if (record.itemId !== undefined && isListedElsewhere(record.itemId)) {
      hadFocus.current = false
    } else focusNearest(record.index)
  }

  /** Leads the person to a task that was asked for, or to its group where it can't be seen. */
  function revealRequestedRow(): void {
    if (!landing || shown.length === 0) return
    const index = indexes.get(listRowKey({ kind: 'item', id: landing.id, item: landing, groupKey: '' }))
    const header = indexes.get(listRowKey({ kind: 'header', groupKey: landing.groupKey, collapsed: true }))
    // Another list beside this one has it.
    if (index === undefined && header === undefined) return
    if (landing.reveals) {
      reveal(index ?? header!)
      // It is drawn once the list has taken note of that.
      if (!focusTargetAt(index ?? header!)) return
    }
    const row = index === undefined ? undefined : focusTargetAt(index)
    if (!row && !landing.locate) return
    const mayFocus = landing.focus && (isFocusLost() || list!.contains(document.activeElement))
    if (mayFocus) lease.arm()
    if (row && (!landing.locate || isRowVisible(row))) {
      if (mayFocus) lease.focus(row)
      const card = row.closest('[data-stage-card]')
      if (card && landing.locate) playLocateCue(card)
    } else if (mayFocus) lease.focus((header === undefined ? undefined : focusTargetAt(header)) ?? list!)
    onLanded()
  }

  useLayoutEffect(() => {
    if (drawn.current && drawn.current.rows !== rows) followFocus()
    const key = focused.current?.key
    const index = key === undefined ? undefined : indexes.get(key)
    const held = key !== undefined && index !== undefined ? { key, index, start: starts[index]! } : undefined
    drawn.current = { rows, held }
    revealRequestedRow()
  })

  useEffect(() => {
    if (!scroller) return
    const note = () => void (seenOffset.current = scroller.scrollTop)
    note()
    // Before the library draws rows: after that, the question makes the browser lay out the list in the middle of the step.
    const options = { passive: true, capture: true } as const
    scroller.addEventListener('scroll', note, options)
    return () => scroller.removeEventListener('scroll', note, options)
  }, [scroller])
  useEffect(() => (list ? watchKeyboardLease(list, lease) : undefined), [list, lease])
  useEffect(() => (list ? markNarrowList(list) : undefined), [list])

  function moveFocus(steps: number): boolean {
    const from = focused.current && indexes.get(focused.current.key)
    const to = from === undefined ? (steps > 0 ? 0 : -1) : from + steps
    if (!rows[to]) return false
    lease.arm()
    land(to)
    return true
  }

  useImperativeHandle(ref, () => ({
    restoreFocus() {
      const record = focused.current
      if (!record || !isFocusLost()) return
      const index = indexes.get(record.key)
      if (index === undefined) focusNearest(record.index)
      else land(index)
    },
    moveFocus,
    focusItem(itemId, reveals) {
      const index = indexes.get(listRowKey({ kind: 'item', id: itemId, item: { id: itemId }, groupKey: '' }))
      if (index !== undefined) land(index, reveals)
    },
  }))

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { key, target } = event
    if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    if (!(target instanceof Element) || !target.closest('a, button') || !wrapperOf(target)) return
    const index = Number(wrapperOf(target)!.dataset.index)
    const steps = { ArrowDown: 1, ArrowUp: -1, Home: -index, End: rows.length - 1 - index }[key]
    if (steps !== undefined && rows[index + steps]) {
      event.preventDefault()
      land(index + steps)
    }
    const action =
      key === 'ArrowLeft' || key === 'ArrowRight' ? headerArrowAction(rows, index, key === 'ArrowLeft' ? -1 : 1) : null
    if (!action) return
    event.preventDefault()
    if (action.kind === 'toggle') onToggle(action.groupKey)
    else land(action.index)
  }

  function onFocus({ target }: FocusEvent<HTMLElement>) {
    const index = Number(wrapperOf(target)?.dataset.index ?? -1)
    hadFocus.current = true
    remember(index)
    onFocusRow(rows[index] ?? null)
  }

  function onBlur({ currentTarget, relatedTarget }: FocusEvent<HTMLElement>) {
    // Without another target the window was left, or the person has pressed beside everything.
    if (currentTarget.contains(relatedTarget) || (!relatedTarget && !document.hasFocus())) return
    hadFocus.current = false
    onFocusRow(null)
  }

  return (
    <ul
      ref={setList}
      aria-label={props['aria-label']}
      tabIndex={-1}
      className={styles.list}
      style={{ height: starts.at(-1) }}
      onKeyDown={onKeyDown}
      onFocus={onFocus}
      onBlur={onBlur}
    >
      {shown.map(({ index }) => {
        const row = rows[index]!
        const isPinned = index === pinnedIndex
        return (
          <DrawnRow
            key={listRowKey(row)}
            row={row}
            index={index}
            count={rows.length}
            top={isPinned ? undefined : starts[index]}
            below={isPinned ? starts.at(-1)! - starts[nextHeaderIndex(rows, index)]! : 0}
            height={heightOf(row)}
            isTabStop={heldIndex < 0 || index === heldIndex}
            rests={(!virtualizer.isScrolling && isNear(index)) || index === heldIndex}
            renderRow={renderRow}
          />
        )
      })}
    </ul>
  )
}

interface DrawnRowProps<Item extends { id: string }> {
  row: ListRow<Item>
  index: number
  count: number
  /** Without one, the row is the heading that stays on top. */
  top: number | undefined
  /** How much of the list follows its group. The next heading pushes it away there, and is never covered. */
  below: number
  height: number
  isTabStop: boolean
  /** The list stands still and the row is in sight, or the person is at this row. */
  rests: boolean
  renderRow: (row: ListRow<Item>, drawing: RowDrawing) => ReactNode
}

const hovers = matchMedia('(hover: hover)')

/** Once it is whole a row stays so, however the list moves. */
const DrawnRow = memo(function DrawnRow<Item extends { id: string }>(props: DrawnRowProps<Item>) {
  const { row, index, count, top, below, height, isTabStop, rests, renderRow } = props
  const [isWhole, setWhole] = useState(rests)
  if (rests && !isWhole) setWhole(true)
  const line = useRef<HTMLLIElement>(null)
  const [isAttended, setAttended] = useState(false)
  // Rows that only pass below the pointer aren't, and one that has come to rest there is.
  const attend = rests && !isAttended ? () => setAttended(true) : undefined
  useLayoutEffect(() => {
    if (rests && line.current?.matches(':hover, :focus-within')) setAttended(true)
  }, [rests])
  const isPinned = top === undefined
  return (
    <li
      ref={line}
      onPointerEnter={attend}
      onFocus={attend}
      data-index={index}
      data-pinned-header={isPinned ? '' : undefined}
      data-drop-key={row.groupKey}
      data-drop-folded={row.kind === 'header' && row.collapsed ? '' : undefined}
      aria-setsize={count}
      aria-posinset={index + 1}
      className={isPinned ? styles.pinned : styles.row}
      style={isPinned ? { height, marginBlockEnd: below } : { height, top }}
    >
      <AttendedRowContext value={isAttended || !hovers.matches}>
        <RowTopContext value={top}>{renderRow(row, { isTabStop, isWhole })}</RowTopContext>
      </AttendedRowContext>
    </li>
  )
}) as <Item extends { id: string }>(props: DrawnRowProps<Item>) => ReactNode

/** Rows come and go `rowsAtOnce` at a time, in place of one or two with each frame. */
const inBatches = <Rows extends Pick<Range, 'startIndex' | 'endIndex'>>(range: Rows): Rows => ({
  ...range,
  startIndex: range.startIndex - (range.startIndex % rowsAtOnce),
  endIndex: Math.ceil(range.endIndex / rowsAtOnce) * rowsAtOnce,
})

/** Where each row begins, and behind them where the last one ends. */
function measureRows<Item extends { id: string }>(
  rows: readonly ListRow<Item>[],
  heightOf: (row: ListRow<Item>) => number,
) {
  const starts = [0]
  const indexes = new Map<string, number>()
  rows.forEach((row, index) => {
    starts.push(starts[index]! + heightOf(row))
    indexes.set(listRowKey(row), index)
  })
  return { starts, indexes }
}

/** The last row that begins at or above a place. */
function findRowAt(starts: readonly number[], place: number): number {
  let [first, last] = [0, starts.length - 1]
  while (first < last) {
    const middle = Math.ceil((first + last) / 2)
    if (starts[middle]! <= place) first = middle
    else last = middle - 1
  }
  return first
}

/** The heading that stays on top while its group is scrolled through; -1 without one. */
function pinnedHeaderIndex(rows: readonly ListRow[], firstShown: number): number {
  let index = Math.min(firstShown, rows.length - 1)
  while (index >= 0 && rows[index]!.kind !== 'header') index--
  return index
}

/** The heading of the next group, or the number of rows. */
function nextHeaderIndex(rows: readonly ListRow[], header: number): number {
  const index = rows.findIndex(({ kind }, at) => at > header && kind === 'header')
  return index < 0 ? rows.length : index
}
