import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { linkPhase } from '#ui/session/view/status/session-facts.ts'
import styles from './start.module.css'

/** Covers the view while Orvane reconnects to the session's agent and reads what it said meanwhile. */
export function SessionReconnectOverlay({ phase }: { phase: NonNullable<ReturnType<typeof linkPhase>> }) {
  const t = useTranslation()
  return (
    <div className={styles.reconnecting}>
      <p role="status" className={styles.arrival}>
        <Mascot mood="listening" size={112} />
        {t(phase === 'reconnecting' ? 'chat.reconnectingSession' : 'chat.catchingUpSession')}
      </p>
    </div>
  )
}
