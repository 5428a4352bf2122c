import type { RefObject } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ResizeSeparator, useResizeSeparator } from './resize-separator.tsx'
import styles from './resize.module.css'

/** One dimension of an overlay, as `usePersistedWidth` keeps it. */
export interface OverlaySize {
  /** Null while the overlay has its default size. */
  px: number | null
  minPx: number
  preview: (px: number) => void
  commit: (px: number) => void
  reset: () => void
}

interface SharedHandleProps {
  /** The overlay, which lies centred between its offsets and is the handles' offset parent. */
  overlayRef: RefObject<HTMLElement | null>
  className?: string
}

export interface OverlayResizeHandlesProps extends SharedHandleProps {
  width?: OverlaySize
  height?: OverlaySize
  /** The greatest width, when that isn't what the window leaves. */
  availableWidthPx?: () => number
  /** Names the handles of the width. */
  label: string
}

const dragThresholdPx = 3
const keyStepPx = (isShiftHeld: boolean) => (isShiftHeld ? 32 : 8)

export const OverlayResizeHandles = ({
  width,
  height,
  availableWidthPx,
  label,
  ...shared
}: OverlayResizeHandlesProps) => (
  <>
    {width &&
      (['left', 'right'] as const).map((edge) => (
        <Handle key={edge} {...shared} edge={edge} size={width} availablePx={availableWidthPx} label={label} />
      ))}
    {height && (['top', 'bottom'] as const).map((edge) => <Handle key={edge} {...shared} edge={edge} size={height} />)}
  </>
)

/** The room that the window leaves between an element's offsets. */
export function overlayAvailableExtent(element: Element, vertical: boolean): number {
  const { top, bottom, left, right } = getComputedStyle(element)
  const [before = 0, after = 0] = (vertical ? [top, bottom] : [left, right]).map((text) => Number.parseFloat(text) || 0)
  return Math.max(0, (vertical ? innerHeight : innerWidth) - before - after)
}

interface HandleProps extends SharedHandleProps {
  edge: 'left' | 'right' | 'top' | 'bottom'
  size: OverlaySize
  availablePx?: (() => number) | undefined
  label?: string
}

/** A double click gives the default size back. */
function Handle({ edge, size, availablePx, label, overlayRef, className }: HandleProps) {
  const t = useTranslation()
  const vertical = edge === 'top' || edge === 'bottom'
  const outward = edge === 'left' || edge === 'top' ? -1 : 1
  const getValue = () => overlayRef.current?.[vertical ? 'offsetHeight' : 'offsetWidth'] ?? size.minPx
  const clamp = (px: number) => {
    const overlay = overlayRef.current
    const room = availablePx?.() ?? (overlay ? overlayAvailableExtent(overlay, vertical) : Infinity)
    return Math.round(Math.min(room, Math.max(size.minPx, px)))
  }
  const options = {
    axis: vertical ? 'y' : 'x',
    getValue,
    clamp,
    onChange: size.preview,
    onCommit: size.commit,
  } as const
  // A centred overlay grows on both sides, so its edge stays under the pointer at twice the distance.
  const { onPointerDown } = useResizeSeparator({ ...options, direction: outward * 2, threshold: dragThresholdPx })
  const { onKeyDown, onFocus } = useResizeSeparator({ ...options, direction: outward, step: keyStepPx })
  return (
    <ResizeSeparator
      orientation={vertical ? 'horizontal' : 'vertical'}
      data-edge={edge}
      aria-label={label ?? t('layout.resizeHeight')}
      aria-valuemin={size.minPx}
      aria-valuenow={size.px ?? size.minPx}
      aria-valuetext={size.px === null ? undefined : t('layout.sash.value', { size: size.px })}
      className={mergeClassNames(styles.handle, className)}
      onPointerDown={onPointerDown}
      onKeyDown={onKeyDown}
      onFocus={onFocus}
      onDoubleClick={size.reset}
    />
  )
}
