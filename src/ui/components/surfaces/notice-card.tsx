import type { ReactNode } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { iconClass, type IconComponent } from '../primitives/icons/icon-class.ts'
import styles from './notice-card.module.css'

export interface NoticeCardProps {
  tone: 'neutral' | 'warning' | 'danger'
  icon: IconComponent
  title: ReactNode
  actions?: ReactNode
  children?: ReactNode
}

/** Something that a person should know, with what they can do about it. An `Alert` is also read aloud at once. */
export const NoticeCard = ({ tone, icon: Icon, title, actions, children }: NoticeCardProps) => (
  <div data-slot="notice-card" className={mergeClassNames(styles.card, styles[tone])}>
    <Icon className={iconClass('md', styles.icon)} />
    <div className={styles.column}>
      <h3 className={styles.title}>{title}</h3>
      {children}
    </div>
    {actions && <div className={styles.actions}>{actions}</div>}
  </div>
)
