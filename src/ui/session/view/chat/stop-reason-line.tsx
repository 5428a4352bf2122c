/*
 * Turns the status card derived from a session into a single line of text. Only the kinds
 * `authRecovered` and `stopReason` have a line here; otherwise nothing is drawn.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionStatusCard, stopReasonLabels } from '../cards/status-card.ts'
import { StoppedByLine } from '../cards/stopped-by-line.tsx'
import styles from './stop-reason-line.module.css'

interface StopReasonLineProps {
  session: SessionRecord
  onOpenSession?: ((session: SessionRecord) => void) | undefined
}

/** Says why the last turn ended early. */
export function StopReasonLine({ session, onOpenSession }: StopReasonLineProps) {
  const t = useTranslation()
  const card = sessionStatusCard(session)
  if (card?.kind === 'authRecovered') return <p className={styles.line}>{t('session.authRecovered')}</p>
  // The optional chaining also sends a session without a card out here. Below this check the type
  // is narrowed, so `reason` and `stoppedBy` can be read.
  if (card?.kind !== 'stopReason') return null
  return (
    <p className={styles.line}>
      {t(stopReasonLabels[card.reason]!)}
      {card.stoppedBy && <StoppedByLine sessionId={card.stoppedBy} onOpenSession={onOpenSession} />}
    </p>
  )
}
