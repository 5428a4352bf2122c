import { Link } from '@tanstack/react-router'
import { SquarePen } from 'lucide-react'
import type { ReactNode } from 'react'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SessionList } from './session-list.tsx'
import styles from './start-layout.module.css'

/** `shownId`: of the session on screen, or of a task that has none; nothing while the form for a new session is. */
export function Sidebar({ shownId }: { shownId: string | undefined }) {
  const t = useTranslation()
  return (
    <nav aria-label={t('start.sessions')} className={styles.sidebar}>
      <Link
        to="/dashboard"
        data-shown={shownId === undefined || undefined}
        activeOptions={{ exact: true }}
        className={styles.add}
      >
        <SquarePen aria-hidden size={14} />
        {t('start.new')}
      </Link>
      <SessionList shownId={shownId} />
    </nav>
  )
}

/** The sessions at the side. In a narrow window they lie in the drawer. */
export const StartLayout = ({ shownId, children }: { shownId: string | undefined; children: ReactNode }) => (
  <div className={styles.layout}>
    {!useCompactLayout() && <Sidebar shownId={shownId} />}
    <div className={styles.main}>{children}</div>
  </div>
)
