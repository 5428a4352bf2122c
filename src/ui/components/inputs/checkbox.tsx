import * as Toolkit from '@radix-ui/react-checkbox'
import type { ComponentProps } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { CheckboxBox, type Checked } from '../surfaces/check-mark.tsx'
import styles from './checkbox.module.css'

export interface CheckboxProps extends Omit<ComponentProps<typeof Toolkit.Root>, 'checked' | 'defaultChecked'> {
  checked: Checked
  size?: 'md' | 'sm'
  /** Without a fill, so that `mixed` looks like less than `true`. */
  hollow?: boolean
}

/** Name it with a `label` around it, `aria-label` or `aria-labelledby`. */
export const Checkbox = ({ checked, size = 'md', hollow = false, className, ...props }: CheckboxProps) => (
  <Toolkit.Root
    data-slot="checkbox"
    data-hit-area=""
    {...props}
    checked={checked === 'mixed' ? 'indeterminate' : checked}
    className={mergeClassNames(styles.checkbox, className)}
  >
    <CheckboxBox checked={checked} size={size} hollow={hollow} />
  </Toolkit.Root>
)
