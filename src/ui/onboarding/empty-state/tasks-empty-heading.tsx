import { isStartable, useEnabledAgents } from '#ui/agents/startable-agents.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import styles from './empty-state.module.css'

interface TasksEmptyHeadingProps {
  /** The person has just come out of the set-up. */
  firstRun?: boolean
  compactHeading?: boolean
}

/** Above the composer, as long as there is no task. */
export function TasksEmptyHeading({ firstRun = false, compactHeading = false }: TasksEmptyHeadingProps) {
  const t = useTranslation()
  // Who went on without an agent has something left to do, and finds it in the composer.
  const isReady = useEnabledAgents().data?.some(isStartable) === true
  return (
    <header className={mergeClassNames(styles.heading, compactHeading && styles.compact)}>
      {firstRun && isReady && <p className={styles.overline}>{t('onboarding.emptyState.tasks.firstRun.eyebrow')}</p>}
      <h2>{t('onboarding.emptyState.tasks.title')}</h2>
      <p>{t('onboarding.emptyState.tasks.body')}</p>
    </header>
  )
}
