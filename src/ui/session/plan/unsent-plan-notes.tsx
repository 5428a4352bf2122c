import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePlanNotes } from './plan-notes.ts'
import styles from './plan-pane.module.css'

/** Stands where a plan is approved: the agent would go on without what the person has changed in it. */
export function UnsentPlanNotes({ sessionId }: { sessionId: string }) {
  const t = useTranslation()
  return usePlanNotes(sessionId) && <p className={styles.unsent}>{t('planReview.unsent')}</p>
}
