import type { ReactNode } from 'react'
import styles from './session-view-frame.module.css'

interface SessionViewFrameProps {
  /** The conversation. */
  children: ReactNode
  foot: ReactNode
  /** A second conversation beside it. */
  aside?: ReactNode
}

/** How every view of a session is laid out: the conversation takes what its foot leaves. */
export const SessionViewFrame = ({ children, foot, aside }: SessionViewFrameProps) => (
  <div className={styles.view}>
    <div className={styles.main}>
      <div className={styles.conversation}>{children}</div>
      <div className={styles.foot}>{foot}</div>
    </div>
    {aside}
  </div>
)
