import {
  useLayoutEffect,
  useRef,
  type ComponentProps,
  type FocusEvent,
  type KeyboardEvent,
  type PointerEvent,
} from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './resize.module.css'

export interface ResizeSeparatorOptions {
  axis: 'x' | 'y'
  /** -1 when moving to the right or down makes the value smaller. */
  direction?: number
  getValue: () => number
  /** The value that a drag starts from, when that isn't `getValue`'s. */
  getStart?: () => number
  clamp: (value: number) => number
  /** In pixels: a press that moves less is no drag. */
  threshold?: number
  /** During a drag. */
  onChange: (value: number, isShiftHeld: boolean) => void
  onCommit: (value: number, isShiftHeld: boolean) => void
  /** Pixels for one press of an arrow key; without it the keys do nothing. */
  step?: number | ((isShiftHeld: boolean) => number)
}

const keySigns: Readonly<Record<'x' | 'y', Record<string, number>>> = {
  x: { ArrowLeft: -1, ArrowRight: 1 },
  y: { ArrowUp: -1, ArrowDown: 1 },
}

/** `<ResizeSeparator aria-label="…" {...useResizeSeparator({ axis: 'x', … })} />` */
export function useResizeSeparator(options: ResizeSeparatorOptions) {
  // A drag outlives the drawing that it began in.
  const latest = useRef(options)
  useLayoutEffect(() => {
    latest.current = options
  })
  const { axis, direction = 1, threshold = 0, getValue, getStart = getValue, step } = options

  function onPointerDown(press: PointerEvent<HTMLElement>) {
    if (press.button !== 0) return
    press.preventDefault()
    const { currentTarget: separator, pointerId } = press
    const coordinate = axis === 'x' ? 'clientX' : 'clientY'
    const origin = press[coordinate]
    const start = getStart()
    let value: number | undefined

    const listeners = new AbortController()
    const { signal } = listeners
    const move = (event: globalThis.PointerEvent) => {
      const distance = event[coordinate] - origin
      if (event.pointerId !== pointerId || (value === undefined && Math.abs(distance) < threshold)) return
      value = latest.current.clamp(start + direction * distance)
      latest.current.onChange(value, event.shiftKey)
    }
    const end = (event: globalThis.PointerEvent) => {
      if (event.pointerId !== pointerId) return
      listeners.abort()
      if (value !== undefined) latest.current.onCommit(value, event.shiftKey)
    }
    separator.setPointerCapture(pointerId)
    separator.addEventListener('pointermove', move, { signal })
    for (const type of ['pointerup', 'pointercancel', 'lostpointercapture'] as const) {
      separator.addEventListener(type, end, { signal })
    }
  }

  function onKeyDown(event: KeyboardEvent) {
    const sign = keySigns[axis][event.key]
    if (sign === undefined || step === undefined) return
    event.preventDefault()
    const pixels = typeof step === 'number' ? step : step(event.shiftKey)
    options.onCommit(options.clamp(getValue() + direction * sign * pixels), event.shiftKey)
  }

  /** Measured only when somebody comes to it: most separators are never used. */
  function onFocus({ currentTarget }: FocusEvent<HTMLElement>) {
    currentTarget.ariaValueNow = String(Math.round(getValue()))
  }

  return { onPointerDown, onKeyDown, onFocus }
}

export interface ResizeSeparatorProps extends ComponentProps<'div'> {
  /** The direction of the line: a vertical one is dragged sideways. */
  orientation?: 'vertical' | 'horizontal'
}

export const ResizeSeparator = ({ orientation = 'vertical', className, ...props }: ResizeSeparatorProps) => (
  <div
    data-slot="resize-separator"
    role="separator"
    aria-orientation={orientation}
    tabIndex={0}
    aria-valuenow={0}
    {...props}
    className={mergeClassNames(styles.separator, className)}
  />
)
