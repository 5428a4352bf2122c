import type { SessionStatusDot } from '../status/status-dot.ts'
import styles from '#ui/work/rows/rows.module.css'

const classes: Record<NonNullable<SessionStatusDot['tone']>, string | undefined> = {
  attention: styles.attention,
  danger: styles.danger,
  working: styles.working,
  unread: styles.unread,
}

/** The class that gives a session's status text the colour of its dot. */
export const toneClass = (tone: SessionStatusDot['tone']): string | undefined => (tone ? classes[tone] : undefined)
