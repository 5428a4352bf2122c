import type { ComponentProps } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { SwitchMark } from '../surfaces/switch-mark.tsx'
import styles from './switch.module.css'

export interface SwitchProps extends Omit<ComponentProps<'button'>, 'onChange' | 'children'> {
  checked: boolean
  onCheckedChange: (checked: boolean) => void
  'aria-label': string
}

/** Takes effect at once. It stays reachable while it can't be moved, so that its description can be read. */
export const Switch = ({ checked, onCheckedChange, className, ...props }: SwitchProps) => (
  <button
    data-hit-area=""
    {...props}
    type="button"
    role="switch"
    aria-checked={checked}
    className={mergeClassNames(styles.switch, className)}
    onClick={() => !props['aria-disabled'] && onCheckedChange(!checked)}
  >
    <SwitchMark checked={checked} />
  </button>
)
