import type { ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './launch-wait.module.css'
import { ThinkingOrbit } from './thinking-orbit.tsx'

/** Shown in place of a conversation that hasn't begun. */
export function LaunchWaitCaption({ stillWaiting }: { stillWaiting: boolean }) {
  const t = useTranslation()
  return (
    <div role="status" className={styles.caption}>
      <strong>{t('chat.transcript.initializing')}</strong>
      {stillWaiting && <span>{t('chat.launchWait.stillWaiting')}</span>}
    </div>
  )
}

/** Shown below a conversation until the agent says its first word. */
export function ThinkingIndicator({ stillWaiting, children }: { stillWaiting: boolean; children?: ReactNode }) {
  const t = useTranslation()
  return (
    <div role="status" className={styles.indicator}>
      <ThinkingOrbit />
      <span>{children}</span>
      {stillWaiting && <span>{t('chat.launchWait.stillWaiting')}</span>}
    </div>
  )
}

/** Says that the agent has been silent for unusually long. */
export function LaunchStalledNotice({ turnRunning }: { turnRunning: boolean }) {
  const t = useTranslation()
  return (
    <div role="status" className={styles.stalled}>
      <p>{t('chat.launchWait.gaveUp')}</p>
      <p>{t(turnRunning ? 'chat.launchWait.gaveUpStop' : 'chat.launchWait.gaveUpSend')}</p>
    </div>
  )
}
