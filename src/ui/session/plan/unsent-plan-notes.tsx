import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePlanNotes } from './plan-notes.ts'
import styles from './plan-pane.module.css'

/**
 * Warns beside the approval of a plan that the person's changes to it weren't sent: the agent would begin without them.
 */
export function UnsentPlanNotes({ sessionId }: { sessionId: string }) {
  const t = useTranslation()
  return usePlanNotes(sessionId) && <p className={styles.unsent}>{t('planReview.unsent')}</p>
}
