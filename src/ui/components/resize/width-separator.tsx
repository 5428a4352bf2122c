import type { StoredWidth, WidthBounds } from '../panes/stored-width.ts'
import { ResizeSeparator, useResizeSeparator } from './resize-separator.tsx'

const stepPx = 16

interface WidthSeparatorProps {
  'aria-label': string
  size: StoredWidth
  bounds: WidthBounds
  /** False while what it sizes lies over the page. */
  interactive?: boolean
  className?: string | undefined
}

/** The right edge of a column whose width the person chooses. A double click gives it the first width back. */
export function WidthSeparator({ size, bounds, interactive = true, ...props }: WidthSeparatorProps) {
  const handlers = useResizeSeparator({
    axis: 'x',
    getValue: () => size.width,
    clamp: size.clamp,
    step: stepPx,
    onChange: size.setWidth,
    onCommit: size.commitWidth,
  })
  return (
    <ResizeSeparator
      {...props}
      aria-valuenow={size.width}
      aria-valuemin={bounds.minimumPx}
      aria-valuemax={bounds.maximumPx}
      tabIndex={interactive ? 0 : -1}
      style={interactive ? undefined : { pointerEvents: 'none' }}
      onDoubleClick={() => size.commitWidth(bounds.defaultPx)}
      {...handlers}
    />
  )
}
