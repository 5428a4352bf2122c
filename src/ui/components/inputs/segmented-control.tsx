/*
 * Draws a row of buttons with radio roles, one of which is marked as chosen. The choice lives with
 * the caller: a click calls `onChange`, and the mark moves only when a new `value` comes back. Key
 * presses on the group go to `moveFocusByArrow`, and the key handler itself doesn't call
 * `onChange`.
 */
import type { ReactNode } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { moveFocusByArrow } from '../primitives/layers/focusable.ts'
import { OptionalTooltip } from '../primitives/tooltip/optional-tooltip.tsx'
import styles from './segmented-control.module.css'

/**
 * `value` is also the React key, so two segments of one group can't share it.
 */
export interface Segment<Value extends string> {
  value: Value
  /** The name, also where only the icon is seen. */
  label: string
  /**
   * Under `iconOnly`, a segment without an icon still shows its `short` or `label`.
   */
  icon?: ReactNode
  /** What is seen in place of the label, such as a count. */
  short?: ReactNode
  title?: string
  disabled?: boolean
}

interface SegmentedControlProps<Value extends string> {
  'aria-label': string
  'aria-describedby'?: string | undefined
  id?: string
  className?: string | undefined
  value: Value
  options: readonly Segment<Value>[]
  /**
   * Called on every click, also on the segment that is already chosen.
   */
  onChange: (value: Value) => void
  iconOnly?: boolean
}

/** One of a few views, all of which are seen. */
export const SegmentedControl = <Value extends string>({
  value,
  options,
  onChange,
  iconOnly = false,
  className,
  ...props
}: SegmentedControlProps<Value>) => (
  <div
    {...props}
    role="radiogroup"
    className={mergeClassNames(styles.control, className)}
    onKeyDown={(event) => moveFocusByArrow(event.currentTarget, event, 'x')}
  >
    {options.map(({ value: own, label, icon, short, title, disabled = false }) => (
      <OptionalTooltip key={own} content={title ?? (iconOnly && label)}>
        <button
          type="button"
          role="radio"
          aria-checked={own === value}
          aria-label={label}
          disabled={disabled}
          className={styles.segment}
          onClick={() => onChange(own)}
        >
          {icon}
          {!(iconOnly && icon) && <span className={styles.label}>{short ?? label}</span>}
        </button>
      </OptionalTooltip>
    ))}
  </div>
)
