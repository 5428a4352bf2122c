/*
 * Shows one choice of a cleanup as a checkbox with its label and a line of help, and leaves the
 * state to the parent.
 */
import { useId } from 'react'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import styles from '../remote-settings.module.css'

interface CleanupCheckRowProps {
  title: string
  description: string
  checked: boolean
  disabled?: boolean
  /**
   * Gets a plain boolean. Any value of the checkbox other than true is passed on as false.
   */
  onToggle: (checked: boolean) => void
}

export function CleanupCheckRow({ title, description, checked, disabled = false, onToggle }: CleanupCheckRowProps) {
  // Ties label and help to this checkbox, so several rows can stand on one page.
  const id = useId()
  return (
    <div className={styles.checkRow}>
      <Checkbox
        id={id}
        checked={checked}
        disabled={disabled}
        aria-describedby={`${id}-help`}
        onCheckedChange={(next) => onToggle(next === true)}
      />
      <label htmlFor={id}>{title}</label>
      <small id={`${id}-help`}>{description}</small>
    </div>
  )
}
