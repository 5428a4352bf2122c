import type { ReactNode } from 'react'
import type { Checked } from '../surfaces/check-mark.tsx'
import { Checkbox } from './checkbox.tsx'

interface LabelledCheckboxProps {
  checked: Checked
  size?: 'md' | 'sm'
  onCheckedChange: (checked: boolean) => void
  label: ReactNode
  /** Of the label around both. */
  className?: string | undefined
}

/** A checkbox with its label, which a click on the text checks as well. */
export const LabelledCheckbox = ({ onCheckedChange, label, className, ...box }: LabelledCheckboxProps) => (
  // oxlint-disable-next-line jsx-a11y/label-has-associated-control -- the checkbox stands in it
  <label className={className}>
    <Checkbox {...box} onCheckedChange={(checked) => onCheckedChange(checked === true)} />
    {label}
  </label>
)
