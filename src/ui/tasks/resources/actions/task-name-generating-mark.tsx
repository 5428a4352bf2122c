import { Sparkles } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useIsTaskBeingNamed } from '#ui/tasks/launch/launch-progress.ts'
import styles from './actions.module.css'

/** Stands beside a task's name while a better one is being found for it. */
export function TaskNameGeneratingMark({ taskId }: { taskId: string }) {
  const t = useTranslation()
  if (!useIsTaskBeingNamed(taskId)) return null
  return (
    <span role="img" aria-label={t('task.rename.generating')} className={styles.generating}>
      <Sparkles aria-hidden />
    </span>
  )
}
