/*
 * Lays out a switch with its label, an optional description and, given a `settingKey`, the status
 * of its last save. It holds no state: `checked` comes from the caller and a move is passed to
 * `onCheckedChange`, so the same row serves stored settings and other switches.
 */
import { useId, type ReactNode } from 'react'
import { Switch } from '../inputs/switch.tsx'
import { SettingSaveStatus } from './setting-field.tsx'
import styles from './settings.module.css'

export interface SwitchRowProps {
  checked: boolean
  onCheckedChange: (checked: boolean) => void
  label: string
  description?: ReactNode
  /** The switch's id. */
  id?: string
  disabled?: boolean
  /** Where the setting is stored, for a row that shows whether a change was saved. */
  settingKey?: string
}

/** A switch with its words; a click on either moves it. */
export function SwitchRow({
  checked,
  onCheckedChange,
  label,
  description,
  id,
  disabled = false,
  settingKey,
}: SwitchRowProps) {
  // Called even when `id` is given, since hooks must run in the same order on every render.
  const ownId = useId()
  const controlId = id ?? ownId
  // Undefined without a description, so that the switch doesn't refer to an element that isn't
  // drawn; an id of 'sound' gives 'sound-help'.
  const descriptionId = description ? `${controlId}-help` : undefined
  return (
    <div data-slot="switch-row" className={styles.row}>
      <div className={styles.words}>
        <label htmlFor={controlId} className={styles.label} data-disabled={disabled || undefined}>
          {label}
        </label>
        {description && (
          <p id={descriptionId} className={styles.help}>
            {description}
          </p>
        )}
      </div>
      <div className={styles.control}>
        {settingKey !== undefined && <SettingSaveStatus settingKey={settingKey} label={label} />}
        <Switch
          id={controlId}
          aria-label={label}
          aria-describedby={descriptionId}
          aria-disabled={disabled || undefined}
          checked={checked}
          onCheckedChange={onCheckedChange}
        />
      </div>
    </div>
  )
}
