import type { TabStatus } from '#ui/shell/frame/tabs/strip-overflow.ts'
import styles from './tabs.module.css'

/** The shape tells what the colour does. */
export const StatusGlyph = ({ status }: { status: TabStatus }) => (
  <svg aria-hidden viewBox="0 0 8 8" data-tab-status={status} className={styles.glyph}>
    {status === 'answer' && <path d="M0 0h2.8v8H0zM5.2 0H8v8H5.2z" />}
    {status === 'working' && <path d="M1.5 1 7 4 1.5 7z" strokeWidth="2" strokeLinejoin="round" />}
    {status === 'unread' && <rect width="8" height="8" rx="4" />}
    {status === 'failed' && <rect width="8" height="8" rx="2.5" />}
  </svg>
)
