import type { ReactNode } from 'react'
import styles from './session-view-frame.module.css'

interface SessionViewFrameProps {
  /** The conversation. */
  children: ReactNode
  foot: ReactNode
  /** A second conversation beside the first one. */
  aside?: ReactNode
}

/** The layout of every session's view: the conversation gets the height that its foot leaves. */
export const SessionViewFrame = ({ children, foot, aside }: SessionViewFrameProps) => (
  <div className={styles.view}>
    <div className={styles.main}>
      <div className={styles.conversation}>{children}</div>
      <div className={styles.foot}>{foot}</div>
    </div>
    {aside}
  </div>
)
