/*
 * Lists the tasks related to the given one, each as a button that goes to that task.
 * `useRelatedTasks` supplies pairs of a task and its relation, and the relation becomes part of a
 * translation key. A new kind of relation therefore needs its own text under
 * `taskDetail.relation`.
 */
import { SquareCheckBig } from 'lucide-react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRelatedTasks } from '#ui/tasks/page/rail/related-tasks.tsx'
import styles from './panes.module.css'

/** Leads to the tasks that have to do with this one. */
export function TaskRelatedList({ task }: { task: TaskSummary }) {
  const t = useTranslation()
  const showTask = useShowTask()
  const related = useRelatedTasks(task)
  // Without related tasks the whole section goes, so that no heading stands over an empty list.
  if (related.length === 0) return null
  return (
    <section aria-label={t('taskDetail.group.tasks')} className={styles.sessions}>
      <h3>{t('taskDetail.group.tasks')}</h3>
      <ul>
        {related.map(({ task: { id, name }, relation }) => (
          <li key={id}>
            <button type="button" className={styles.sessionRow} onClick={() => showTask({ taskId: id })}>
              <SquareCheckBig aria-hidden size={16} />
              <span className={styles.sessionName}>{name}</span>
              <span className={styles.sessionMeta}>{t(`taskDetail.relation.${relation}`)}</span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}
