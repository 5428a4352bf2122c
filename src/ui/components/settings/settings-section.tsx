import type { ReactNode } from 'react'
import styles from './settings.module.css'

export interface SettingsSectionProps {
  /** The anchor by which links reach it. */
  id: string
  title: string
  description?: ReactNode
  /** At the end of the title's row. */
  aside?: ReactNode
  /** `plain`: its children bring their own frames, such as lists of cards. */
  surface?: 'card' | 'plain'
  /** For a section that this window doesn't have. */
  hidden?: boolean
  children: ReactNode
}

/** A block of a settings page. Each child of a card is a row of its own, with a line before the next. */
export function SettingsSection({
  id,
  title,
  description,
  aside,
  surface = 'card',
  hidden = false,
  children,
}: SettingsSectionProps) {
  if (hidden) return null
  return (
    <section id={id} data-slot="settings-section" aria-labelledby={`${id}-title`} className={styles.section}>
      <header className={styles.sectionHeader}>
        <div>
          <h3 id={`${id}-title`} className={styles.sectionTitle}>
            {title}
          </h3>
          {description && <p className={styles.help}>{description}</p>}
        </div>
        {aside}
      </header>
      <div className={surface === 'card' ? styles.card : styles.plain}>{children}</div>
    </section>
  )
}
