/*
 * Lists the tasks related to one task as buttons in a section that can be folded.
 * `useRelatedTasks` joins the relations, which hold only ids, with the tasks themselves, and the
 * section draws the pairs and opens a task on click.
 */
import { ChevronRight } from 'lucide-react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import {
  Collapsible,
  CollapsibleContent,
  CollapsibleTrigger,
} from '#ui/components/primitives/collapsible/collapsible.tsx'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTasks, useUnlistedTasks } from '#ui/work/tasks/tasks.ts'
import styles from './rail.module.css'

/** The tasks that this one came from, led to, or has to do with. */
export function useRelatedTasks({ relations = [] }: Pick<TaskSummary, 'relations'>) {
  const { data: tasks = [] } = useTasks()
  // The hook is given each related id, even those that the list above has. In the lookup below the
  // list goes first, and this map fills the gaps.
  const unlisted = useUnlistedTasks(relations.map(({ taskId }) => taskId))
  return relations.flatMap(({ taskId, relation }) => {
    const task = tasks.find(({ id }) => id === taskId) ?? unlisted.get(taskId)
    // A relation whose task is found in neither place is left out, so the number in the heading
    // counts only the lines that are drawn.
    return task ? [{ task, relation }] : []
  })
}

export function RelatedTasksSection({ task: { relations } }: { task: TaskSummary }) {
  const t = useTranslation()
  const showTask = useShowTask()
  const related = useRelatedTasks({ relations })
  // This has to stay below the hooks, because React needs the same hooks in the same order on each
  // render.
  if (related.length === 0) return null
  return (
    <Collapsible defaultOpen className={styles.related}>
      <CollapsibleTrigger className={styles.relatedHeading}>
        <ChevronRight aria-hidden size={12} />
        {t('taskDetail.group.tasks')} <span>{related.length}</span>
      </CollapsibleTrigger>
      <CollapsibleContent>
        {related.map(({ task, relation }) => (
          <button key={task.id} type="button" className={styles.open} onClick={() => showTask({ taskId: task.id })}>
            <span className={styles.label}>{task.name}</span>
            <span className={styles.relation}>{t(`taskDetail.relation.${relation}`)}</span>
          </button>
        ))}
      </CollapsibleContent>
    </Collapsible>
  )
}
