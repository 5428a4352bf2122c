/*
 * Draws one entry of a command list, with an optional action button that stands beside the list
 * item rather than inside it, so that pressing it runs the action without choosing the entry.
 */
import type { ReactNode } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { CommandItem } from '#ui/components/surfaces/command-list.tsx'
import styles from './switcher-row.module.css'

export interface SwitcherRowProps {
  row: {
    id: string
    /**
     * Also ends the accessible name of the action button, as in "Remove, Notes", which tells the
     * buttons of several rows apart.
     */
    label: string
    /**
     * Joins the label in the item's value; without it the value is the label and a blank.
     */
    detail?: string
    icon?: ReactNode
    action?: {
      label: string
      icon: ReactNode
      disabled?: boolean
      destructive?: boolean
      onSelect: () => void
    }
  }
  onSelect: (id: string) => void
}

/** A row for a `CommandList`. */
export const SwitcherRow = ({ row: { id, label, detail, icon, action }, onSelect }: SwitcherRowProps) => (
  <div role="presentation" className={styles.row}>
    <CommandItem id={id} value={`${label} ${detail ?? ''}`} className={styles.entry} onSelect={() => onSelect(id)}>
      {icon !== undefined && <span aria-hidden>{icon}</span>}
      <span className={styles.text}>
        <span className={styles.label}>{label}</span>
        {detail && <span className={mergeClassNames(styles.label, styles.detail)}>{detail}</span>}
      </span>
    </CommandItem>
    {action && (
      <IconButton
        label={`${action.label}, ${label}`}
        variant={action.destructive ? 'destructive' : 'ghost'}
        disabled={action.disabled}
        onClick={action.onSelect}
      >
        {action.icon}
      </IconButton>
    )}
  </div>
)
