/*
 * Draws the rail as one virtual list in which headings and rows are lines of known height. Clicks
 * go through `openRow`, which either runs an added row or hands the row to `useRailRowOpening`;
 * keys go through `moveFocus`, which moves a single tab stop. Focus and right clicks first tell
 * the parent which item is meant, and the parent answers with the sections of the shared context
 * menu. Two lists run side by side: `lines` with the headings, for scrolling, and `rows` without
 * them, for focus and ranges.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { useRef, useState, type KeyboardEvent, type MouseEvent } from 'react'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SectionedContextMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { selectionKey, type OpenMode, type TaskSelection } from '#ui/work/tasks/selection.ts'
import { RailRowView, type RailRowAction } from './rail-row.tsx'
import { selectionOfItem, type RailItem, type RailRow, type RailSection } from './rail-sections.ts'
import { useRailRowOpening } from './use-rail-row-opening.ts'
import styles from './rail.module.css'

export interface TaskRailProps {
  sections: readonly RailSection[]
  /** The tabs that can be seen now. */
  shownKeys: ReadonlySet<string>
  /** The one in which the person works. */
  activeKey: string | null
  onOpen: (selection: TaskSelection, mode: OpenMode) => void
  /**
   * Without it, a click with Shift opens only the clicked row, as a preview.
   */
  onOpenMany?: ((selections: readonly TaskSelection[]) => void) | undefined
  /** Runs a row that adds something, or leads to more. */
  onAdd: (kind: RailRow['kind'], row: HTMLElement) => void
  actionOf: (row: RailRow) => RailRowAction | undefined
  /** The menu of the row that `onMenuItem` was told of last. */
  menu: readonly MenuSection[]
  /**
   * Called when a row with an item takes focus and again on its context menu, so that `menu` can
   * follow the row.
   */
  onMenuItem: (item: RailItem) => void
}

type Line = { kind: 'heading'; section: RailSection } | { kind: 'row'; row: RailRow }

const headingPx = 32
const rowPx = 30
/** For fingers. */
const compactRowPx = 44

/** A section that stands alone is named by what is around it. */
const linesOf = (sections: readonly RailSection[]): Line[] =>
  sections.flatMap((section) => [
    ...(sections.length > 1 ? [{ kind: 'heading' as const, section }] : []),
    ...section.rows.map((row) => ({ kind: 'row' as const, row })),
  ])

/** All that the task holds. Only the rows on screen are drawn, however many there are. */
export function TaskRail(props: TaskRailProps) {
  const { sections, shownKeys, activeKey, onOpen, onOpenMany, onAdd, actionOf, menu, onMenuItem } = props
  const t = useTranslation()
  const scroller = useRef<HTMLDivElement>(null)
  const lines = linesOf(sections)
  const heightPx = useCompactLayout() ? compactRowPx : rowPx
  const rows = lines.flatMap((line) => (line.kind === 'row' ? [line.row] : []))
  // oxlint-disable-next-line react/incompatible-library -- no React compiler is configured
  const virtualizer = useVirtualizer({
    count: lines.length,
    getScrollElement: () => scroller.current,
    // No line is measured after it is drawn, so these heights have to match what the styles show.
    // Two sections of three rows each come to 2 × 32 + 6 × 30 = 244 pixels, apart from the compact
    // layout.
    estimateSize: (index) => (lines[index]?.kind === 'heading' ? headingPx : heightPx),
    // The key follows the line and not its index, so a row keeps its element when others are added
    // or removed above it.
    getItemKey: (index) => keyOfLine(lines[index]),
    overscan: 12,
  })
  const opening = useRailRowOpening(rows, activeKey, onOpen, onOpenMany)
  /** The one tab stop of the rail. */
  const [stopKey, setStopKey] = useState<string>()
  // The row that was last clicked or reached by arrow key wins, then the row of the active tab,
  // then the first one. When the remembered row is gone the search simply goes on, so a rail with
  // rows can always be reached by Tab.
  const stop = rows.find(({ key }) => key === stopKey) ?? rows.find((row) => keyOf(row) === activeKey) ?? rows[0]

  const rowAt = (target: EventTarget): RailRow | undefined => {
    // The event may come from something inside of the row, so the search goes up to the element
    // that carries the key.
    const key = target instanceof Element ? target.closest<HTMLElement>('[data-rail-row]')?.dataset.railRow : undefined
    return rows.find((row) => row.key === key)
  }

  // Tells the parent of the item under the target, and returns whether there was one. Headings and
  // added rows have none.
  function tellMenuItem(target: EventTarget): boolean {
    const item = rowAt(target)?.item
    if (item) onMenuItem(item)
    return item !== undefined
  }

  // The clicked row becomes the tab stop whatever it does. Shift is tested before Ctrl and Meta,
  // so a click with both opens a range and no split.
  function openRow(row: RailRow, event: MouseEvent<HTMLElement>) {
    setStopKey(row.key)
    if (!row.item) onAdd(row.kind, event.currentTarget)
    else if (event.shiftKey) opening.onShiftClick(row)
    else opening.onClick(row, event.ctrlKey || event.metaKey ? 'split' : 'preview')
  }

  function moveFocus(event: KeyboardEvent) {
    const from = rowAt(event.target)
    // The index may lie outside of the list: with five rows, ArrowDown on the last asks for index
    // 5, which gives undefined, and the key is then left to the browser. Focus doesn't wrap
    // around.
    const to = from && rows[targetIndex(event.key, rows.indexOf(from), rows.length)]
    if (!to || event.altKey || event.ctrlKey || event.metaKey) return
    event.preventDefault()
    setStopKey(to.key)
    // The virtualizer counts headings too, so the index has to come from `lines`. With two
    // sections and three rows in the first, the fourth row is index 3 in `rows` but 5 in `lines`.
    virtualizer.scrollToIndex(lines.findIndex((line) => line.kind === 'row' && line.row === to))
    // A row that was off screen has no element until the scroll has had it drawn, so focus waits
    // for the next frame. The key is escaped because it can hold an id or URL with characters that
    // would break the selector.
    requestAnimationFrame(() =>
      scroller.current?.querySelector<HTMLElement>(`[data-rail-row="${CSS.escape(to.key)}"] button`)?.focus(),
    )
  }

  return (
    <SectionedContextMenu sections={menu}>
      {() => (
        <div
          ref={scroller}
          className={styles.scroller}
          onKeyDown={moveFocus}
          onFocusCapture={({ target }) => tellMenuItem(target)}
          onContextMenuCapture={(event) => {
            // Without an item there is nothing to show a menu for. Stopping the event in the
            // capture phase keeps it from the handlers that come after, and the browser's own menu
            // is held back as well.
            if (tellMenuItem(event.target)) return
            event.preventDefault()
            event.stopPropagation()
          }}
        >
          <div className={styles.lines} style={{ height: virtualizer.getTotalSize() }}>
            {virtualizer.getVirtualItems().map(({ key, index, start, size }) => {
              const line = lines[index]!
              // Only some of the lines are in the document, so each is moved to its own offset
              // within a container as high as the whole list.
              const place = { transform: `translateY(${start}px)`, height: size }
              if (line.kind === 'heading') {
                return (
                  <h3 key={key} className={styles.heading} style={place}>
                    {t(line.section.labelKey)}
                  </h3>
                )
              }
              const { row } = line
              // Undefined for an added row, which is therefore neither active nor shown, even
              // while `activeKey` is null.
              const selected = keyOf(row)
              return (
                <RailRowView
                  key={key}
                  row={row}
                  style={place}
                  isActive={selected !== undefined && selected === activeKey}
                  isShown={selected !== undefined && shownKeys.has(selected)}
                  isTabStop={row === stop}
                  action={actionOf(row)}
                  onOpen={(event) => openRow(row, event)}
                  onKeep={() => row.item && opening.onClick(row, 'permanent')}
                />
              )
            })}
          </div>
        </div>
      )}
    </SectionedContextMenu>
  )
}

const keyOf = ({ item }: RailRow) => item && selectionKey(selectionOfItem(item))
const keyOfLine = (line: Line | undefined) => (line?.kind === 'row' ? line.row.key : `heading:${line?.section.id}`)

/**
 * Gives -1 for a key that doesn't move focus, which finds no row, just as ArrowUp on the first row
 * does.
 */
function targetIndex(key: string, from: number, count: number): number {
  if (key === 'ArrowDown') return from + 1
  if (key === 'ArrowUp') return from - 1
  if (key === 'Home') return 0
  return key === 'End' ? count - 1 : -1
}
