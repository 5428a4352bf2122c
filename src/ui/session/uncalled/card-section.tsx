import type { ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import styles from '../resume/resume-card.module.css'

export interface CardSectionProps {
  /** The section's name for screen readers. */
  label: string
  /** The section contains something that the agent hasn't received. */
  notSent?: boolean
  icon: IconComponent
  title: ReactNode
  titleShrinks?: boolean
  status?: ReactNode
  actions?: ReactNode
  children?: ReactNode
}

/** A section of a session's card, with a header. */
export const CardSection = ({
  label,
  notSent = false,
  icon: Icon,
  title,
  titleShrinks = false,
  status,
  actions,
  children,
}: CardSectionProps) => (
  <section aria-label={label} className={mergeClassNames(styles.section, notSent && styles.notSent)}>
    <header>
      <Icon aria-hidden className={iconClass()} />
      <span className={mergeClassNames(styles.title, titleShrinks && styles.shrinks)}>{title}</span>
      <span role="status">{status}</span>
      {actions && <div className={styles.actions}>{actions}</div>}
    </header>
    {children}
  </section>
)
