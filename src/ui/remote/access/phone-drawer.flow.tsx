/*
 * Lists recent tasks as links, each with a status dot for its most pressing session, then a link
 * to the dashboard and the phone card. Tasks and sessions come from two queries and are joined
 * here by task id. Empty lists stand in until the data is there, so the drawer can render at once.
 */
import { Link, useParams } from '@tanstack/react-router'
import type { SessionRecord } from '#common/session/record.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PhoneCard } from './phone-card.tsx'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { mostPressing } from '#ui/tasks/page/rail/rail-controls.tsx'
import { SessionStatusDot } from '#ui/tasks/page/rail/session-status-dot.tsx'
import { recentTasksForDrawer } from '#ui/tasks/page/phone/recent-tasks.ts'
import styles from '#ui/components/sheet/phone.module.css'

/**
 * Sessions without a task id all share the group of the default key. Within a group the sessions
 * keep their order.
 */
const byTask = (sessions: readonly SessionRecord[]) => Map.groupBy(sessions, ({ taskId = '' }) => taskId)

/** The tasks in which something has happened last. A link leads elsewhere, and that closes the drawer. */
export default function PhoneDrawer() {
  const t = useTranslation()
  // `strict: false` reads the parameters of whichever route is open. On a route without `taskId`
  // the value is undefined, and no row is marked as current.
  const { taskId: currentId } = useParams({ strict: false })
  const { data: tasks = [] } = useTasks()
  const { data: sessions = [] } = useAgentSessions()
  return (
    <section className={styles.drawer} aria-label={t('taskDetail.phone.recentTasks')}>
      <h3 className={styles.heading}>{t('taskDetail.phone.recentTasks')}</h3>
      {recentTasksForDrawer(tasks, byTask(sessions)).map(({ task: { id, name }, sessions: own }) => {
        // Can be empty, and then the row has no dot.
        const told = mostPressing(own)
        return (
          <Link
            key={id}
            to="/task-detail/$taskId"
            params={{ taskId: id }}
            className={mergeClassNames(styles.row, id === currentId && styles.current)}
          >
            <span className={styles.rowText}>
              <span className={styles.rowName}>{name}</span>
            </span>
            {told && <SessionStatusDot session={told} />}
          </Link>
        )
      })}
      <Link to="/dashboard" className={styles.row}>
        {t('task.notFound.back')}
      </Link>
      <PhoneCard />
    </section>
  )
}
