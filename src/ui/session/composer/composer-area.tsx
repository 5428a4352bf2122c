import type { ReactNode } from 'react'
import styles from './composer.module.css'

interface ComposerAreaProps {
  /** The composer and the rows around it, in their order. */
  children: ReactNode
  /** The session's question to the person, if any. */
  confirm?: ReactNode
}

/** The foot of a chat: one column as wide as the conversation above it. */
export const ComposerArea = ({ children, confirm }: ComposerAreaProps) => (
  <>
    <div className={styles.area}>{children}</div>
    {confirm}
  </>
)
