/*
 * Lets the columns of a strip be resized, either all to one shared width or each to its own.
 * `press` measures the strip and starts a gesture, `drag` keeps provisional sizes in React state,
 * and `commit` stores the final ones; a `commit` without a drag before it counts as a single step
 * and presses for itself. After each change of sizes a layout effect scrolls the strip so that the
 * moved column stays in place, and ends the gesture once nothing is dragged any more.
 */
import { useLayoutEffect, useRef, useState, type CSSProperties, type RefObject } from 'react'
import { finiteNumberOf, recordOf } from '#common/json/read.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { panelIdAttribute } from '#ui/shell/panels/panel-focus.ts'
import { evenSizes, narrowestPx, sharedWidth, steppedWidth, type ColumnEdge, type ColumnSizes } from './column-sizes.ts'

const mostSizes = 100

/**
 * Anything that isn't a finite number of at least `narrowestPx` becomes null, which means no size.
 */
const readSize = (value: unknown) => {
  const size = finiteNumberOf(value)
  return size !== undefined && size >= narrowestPx ? size : null
}

const columnSizes = createStoredValue('dashboardColumns', (stored): ColumnSizes => {
  const { shared, own } = recordOf(stored) ?? {}
  const sizes = Object.entries(recordOf(own) ?? {}).flatMap(([id, value]): [string, number][] => {
    const size = readSize(value)
    return size === null ? [] : [[id, size]]
  })
  // Only the last entries are kept: of 103 sizes the first three go.
  return { shared: readSize(shared), own: Object.fromEntries(sizes.slice(-mostSizes)) }
})

interface Gesture extends ColumnEdge {
  id: string
  isShared: boolean
  /** What the other columns measured at first: they keep it while one changes. */
  others: Readonly<Record<string, number>>
}

export interface ColumnResize {
  styleOf: (id: string, isLast: boolean) => CSSProperties | undefined
  measure: (id: string) => { width: number; viewPx: number } | undefined
  press: (id: string) => void
  drag: (id: string, width: number, isShared: boolean) => void
  commit: (id: string, width: number, isShared: boolean) => void
  reset: () => void
}

/** The widths of a strip's columns. `spacer` is an element behind the last one. */
export function useColumnResize(
  strip: RefObject<HTMLElement | null>,
  spacer: RefObject<HTMLElement | null>,
): ColumnResize {
  const stored = usePageValue(columnSizes)
  const [dragged, setDragged] = useState<ColumnSizes | null>(null)
  const gesture = useRef<Gesture | null>(null)
  // While a drag lasts its sizes hide the stored ones, and nothing is written until `commit`.
  const sizes = dragged ?? stored

  // The moved column keeps its left edge, also where the strip becomes too short for that.
  useLayoutEffect(() => {
    const [root, room, held] = [strip.current, spacer.current, gesture.current]
    if (!root || !room || !held) return
    // The spacer has to be flat before measuring, else its old width would count in `scrollWidth`.
    room.style.width = '0'
    const column = columnsOf(root)[held.index]
    if (!column) return
    const offset = Math.max(0, column.offsetLeft - held.anchorLeft)
    // Room for the scroll position: with an offset of 500, a view of 800 and a content of 1200 the
    // strip could scroll only to 400, so the spacer gets 100.
    if (dragged) room.style.width = `${Math.max(0, offset + root.clientWidth - root.scrollWidth)}px`
    else gesture.current = null
    root.scrollLeft = offset
  }, [sizes, dragged, strip, spacer])

  function press(id: string): void {
    const root = strip.current
    if (!root) return
    const columns = columnsOf(root)
    const index = columns.findIndex((column) => column.getAttribute(panelIdAttribute) === id)
    const measured = columns.map((column) => [column.getAttribute(panelIdAttribute)!, column.offsetWidth] as const)
    // The anchor is the distance from the visible left edge: a column at 900 in a strip scrolled
    // by 600 has 300. If it later lies at 950, the effect scrolls to 650.
    gesture.current = {
      id,
      index,
      anchorLeft: (columns[index]?.offsetLeft ?? 0) - root.scrollLeft,
      viewPx: root.clientWidth,
      isShared: false,
      // The last one takes what room is left.
      others: Object.fromEntries(measured.slice(0, -1)),
    }
  }

  function sizesFor(width: number, isShared: boolean): ColumnSizes {
    const held = gesture.current
    if (!held) return sizes
    // Once shared, a gesture stays so until it ends, even if a later call says otherwise.
    held.isShared ||= isShared
    if (held.isShared) return { shared: sharedWidth(width, held), own: {} }
    // The measured widths pin the other columns. If the first of 400, 300 and 500 is dragged to
    // 450, the first two get 450 and 300, and the last has no entry. Stored sizes of columns that
    // aren't in the strip are kept.
    return { shared: null, own: { ...stored.own, ...held.others, [held.id]: width } }
  }

  return {
    styleOf(id, isLast) {
      const width = sizes.own[id] ?? sizes.shared
      // Among own sizes the last column ignores its entry and fills the rest, but never shrinks
      // below the minimum.
      if (isLast && Object.keys(sizes.own).length > 0) return { flex: `1 0 ${narrowestPx}px` }
      return width === null ? undefined : { flex: `${isLast ? 1 : 0} 0 ${width}px` }
    },
    measure(id) {
      const root = strip.current
      const column = root && columnsOf(root).find((each) => each.getAttribute(panelIdAttribute) === id)
      return column ? { width: column.offsetWidth, viewPx: root.clientWidth } : undefined
    },
    press,
    drag: (id, width, isShared) => setDragged(sizesFor(width, isShared)),
    commit(id, width, isShared) {
      // Has to be read before `press`, which needs a gesture of its own only where no drag has
      // begun one.
      const isStep = dragged === null
      if (isStep) press(id)
      const root = strip.current
      const next =
        isStep && isShared && root
          ? { shared: stepAll(root, gesture.current!, width), own: {} }
          : sizesFor(width, isShared)
      setDragged(null)
      columnSizes.update(() => next)
    },
    reset() {
      // Without a gesture the layout effect leaves the scroll position alone.
      gesture.current = null
      columnSizes.update(() => evenSizes)
    },
  }
}

/**
 * Hidden columns are left out, so indexes and counts mean the visible ones.
 */
const columnsOf = (strip: HTMLElement) => [
  ...strip.querySelectorAll<HTMLElement>(`:scope > [${panelIdAttribute}]:not([hidden])`),
]

/**
 * Here `width` gives only the direction: more than the present width is a step up, anything else a
 * step down.
 */
function stepAll(strip: HTMLElement, { index, viewPx }: Gesture, width: number): number {
  const columns = columnsOf(strip)
  const current = columns[index]?.offsetWidth ?? viewPx
  return steppedWidth(current, width > current, viewPx, columns.length)
}
