import type { SessionRecord } from '#common/session/record.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { sessionRowModel } from '#ui/tasks/menus/rows/session-rows.tsx'
import styles from './panes.module.css'

interface TaskSessionListProps {
  sessions: readonly SessionRecord[]
  onOpen: (session: SessionRecord) => void
}

/** The agents of a task, and how they stand. */
export function TaskSessionList({ sessions, onOpen }: TaskSessionListProps) {
  const t = useTranslation()
  const now = useNow()
  const live = sessions.filter(({ archived }) => !archived)
  if (live.length === 0) return null
  return (
    <section aria-label={t('taskPreview.sessions')} className={styles.sessions}>
      <h3>{t('taskPreview.sessions')}</h3>
      <ul>
        {live.map((session) => {
          const { dot, icon, meta, name } = sessionRowModel(session, { t, now })
          return (
            <li key={session.id}>
              <button type="button" className={styles.sessionRow} onClick={() => onOpen(session)}>
                {icon}
                <span className={styles.sessionName}>{name}</span>
                <span className={styles.sessionMeta}>{meta}</span>
                {dot}
              </button>
            </li>
          )
        })}
      </ul>
    </section>
  )
}
