/*
 * Connects the general resize handle with the columns of the strip. Widths are measured when they
 * are needed and clamped before use; `resize` hears of the press first, then of each change and at
 * last of the commit. A flag goes along with changes and commits and tells whether the other
 * columns take part.
 */
import type { ReactNode } from 'react'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { ResizeSeparator, useResizeSeparator } from '#ui/components/resize/resize-separator.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { clampWidth, narrowestPx } from './column-sizes.ts'
import type { ColumnResize } from './use-column-resize.ts'
import styles from './preview.module.css'

/**
 * In pixels, for one step of the handle.
 */
const stepPx = 32

interface ColumnSeparatorProps {
  /**
   * Under this id `resize` measures and changes the column.
   */
  id: string
  /** The name of the column to its left. */
  name: string
  resize: ColumnResize
}

/** The right edge of a column. With Shift, all columns follow. */
export function ColumnSeparator({ id, name, resize }: ColumnSeparatorProps) {
  const t = useTranslation()
  // A column that cannot be measured counts as the narrowest, so the handle has a number to start
  // from.
  const width = () => resize.measure(id)?.width ?? narrowestPx
  const handlers = useResizeSeparator({
    axis: 'x',
    getValue: width,
    getStart() {
      // The press is announced before the starting width is read, so `resize` knows of it ahead of
      // the first drag.
      resize.press(id)
      return width()
    },
    // In a view of 1200, a width of 1500 becomes 1200. Without a measurement the width serves as
    // its own upper limit, and only the lower one of 320 has an effect: 200 becomes 320, and 700
    // stays.
    clamp: (px) => clampWidth(px, resize.measure(id)?.viewPx ?? px),
    step: stepPx,
    onChange: (px, isShared) => resize.drag(id, px, isShared),
    onCommit: (px, isShared) => resize.commit(id, px, isShared),
  })
  return (
    <OptionalTooltip
      content={
        <ResizeGestureHint
          drag={t('dashboard.preview.resizeOne')}
          shiftDrag={t('dashboard.preview.resizeAll')}
          reset={t('dashboard.preview.resizeEven')}
        />
      }
    >
      <ResizeSeparator
        aria-label={t('dashboard.preview.resizeColumn', { name })}
        className={styles.columnEdge}
        onDoubleClick={resize.reset}
        {...handlers}
      />
    </OptionalTooltip>
  )
}

interface ResizeGestureHintProps {
  drag: string
  shiftDrag: string
  reset: string
}

/** What the edge of a column does, and with which gesture. */
function ResizeGestureHint({ drag, shiftDrag, reset }: ResizeGestureHintProps) {
  const t = useTranslation()
  // Both cells are drawn even without a key, so that each text stays in the second place of its
  // row.
  const row = (key: ReactNode, text: string) => (
    <>
      <span>{key}</span>
      <span>{text}</span>
    </>
  )
  return (
    <span className={styles.gestures}>
      {row(null, t('dashboard.preview.resizeGestureDrag', { action: drag }))}
      {row(
        <Keycaps parts={[{ symbol: t('primitives.key.shift'), label: t('primitives.key.shift') }]} size="xs" />,
        t('dashboard.preview.resizeGestureDrag', { action: shiftDrag }),
      )}
      {row(null, t('dashboard.preview.resizeGestureDoubleClick', { action: reset }))}
    </span>
  )
}
