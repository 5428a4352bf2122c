/*
 * Lays out groups of settings, either always visible under a heading or folded behind a trigger.
 * `CollapsibleGroup` owns the open state and hands it down to `CollapsibleGroupTrigger`, which
 * only displays it. The trigger can also be used alone by a caller that keeps the state itself.
 */
import { ChevronRight } from 'lucide-react'
import { useId, useState, type ComponentProps, type ReactNode } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../primitives/collapsible/collapsible.tsx'
import { VisuallyHidden } from '../primitives/visually-hidden.tsx'
import styles from './groups.module.css'

export interface SettingsGroupProps {
  title: ReactNode
  description?: ReactNode
  /** Stands at the end of the title's row. */
  action?: ReactNode
  children?: ReactNode
  className?: string
}

export function SettingsGroup({ title, description, action, children, className }: SettingsGroupProps) {
  // Built once because it stands in one of two places: in a row with the action, or bare when
  // there is none.
  const heading = <h3 className={styles.title}>{title}</h3>
  return (
    <div data-slot="settings-group" className={mergeClassNames(styles.group, className)}>
      {action ? (
        <div className={styles.titleRow}>
          {heading}
          {action}
        </div>
      ) : (
        heading
      )}
      {description && <p className={styles.help}>{description}</p>}
      {children}
    </div>
  )
}

export interface CollapsibleGroupProps {
  label: ReactNode
  /** What the closed group holds, in few words. */
  summary?: ReactNode
  /** Opens the group and keeps it open, such as while something in it is wrong. */
  forceOpen?: boolean
  children: ReactNode
}

export function CollapsibleGroup({ label, summary, forceOpen = false, children }: CollapsibleGroupProps) {
  const [isOpen, setOpen] = useState(false)
  // Setting state during render makes React render again before it shows anything, so the closed
  // group never flashes. The `!isOpen` check ends the repetition. As the state itself becomes
  // true, the group stays open once `forceOpen` is dropped.
  if (forceOpen && !isOpen) setOpen(true)
  return (
    <Collapsible open={isOpen} onOpenChange={(next) => setOpen(next || forceOpen)}>
      <CollapsibleGroupTrigger label={label} summary={summary} isOpen={isOpen} />
      <CollapsibleContent>{children}</CollapsibleContent>
    </Collapsible>
  )
}

export interface CollapsibleGroupTriggerProps extends ComponentProps<typeof CollapsibleTrigger> {
  label: ReactNode
  summary?: ReactNode
  isOpen: boolean
}

export function CollapsibleGroupTrigger({ label, summary, isOpen, className, ...props }: CollapsibleGroupTriggerProps) {
  // Ties the button to its two texts: the label alone is its name, the summary its description. An
  // open group hides the summary only visually, so the description remains.
  const id = useId()
  return (
    <CollapsibleTrigger
      {...props}
      aria-labelledby={`${id}-label`}
      aria-describedby={summary ? `${id}-summary` : undefined}
      className={mergeClassNames(styles.trigger, className)}
    >
      <ChevronRight aria-hidden size={14} />
      <span id={`${id}-label`}>{label}</span>
      {summary && (
        <span id={`${id}-summary`} className={styles.summary}>
          {isOpen ? <VisuallyHidden>{summary}</VisuallyHidden> : summary}
        </span>
      )}
    </CollapsibleTrigger>
  )
}
