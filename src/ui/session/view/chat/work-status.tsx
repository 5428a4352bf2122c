import type { SessionRecord } from '#common/session/record.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { LaunchStalledNotice, LaunchWaitCaption, ThinkingIndicator } from '#ui/session/launch-wait/launch-wait.tsx'
import { useLaunchPhase } from '../prompts/use-launch-phase.ts'
import styles from './work-status.module.css'

interface WorkStatusProps {
  session: SessionRecord
  /** The rows of the transcript; null until the history is read. */
  entries: readonly TranscriptEntry[] | null
  /** A reply is being written. */
  isWriting: boolean
}

/** Shown below the conversation while the agent works. For a new session it says when the agent is slow to start. */
export function WorkStatus({ session, entries, isWriting }: WorkStatusProps) {
  const t = useTranslation()
  const { adapterName: name, state } = session
  const phase = useLaunchPhase(session, entries, isWriting)
  // An agent that waits for the person isn't working.
  if (state !== 'running' && state !== 'spawning') return null
  const isStarting = state === 'spawning'
  const stillWaiting = phase === 'still-waiting'
  if (isStarting && !entries?.length && phase !== 'gave-up') return <LaunchWaitCaption stillWaiting={stillWaiting} />
  return (
    <div className={styles.status}>
      {phase === 'gave-up' && !isStarting ? (
        <LaunchStalledNotice turnRunning />
      ) : (
        <ThinkingIndicator stillWaiting={stillWaiting}>
          {isStarting ? t('chat.startingAgent', { name }) : t('chat.working')}
        </ThinkingIndicator>
      )}
      {phase === 'gave-up' && isStarting && (
        <p role="status">
          {t('chat.launchWait.gaveUp')} {t('chat.launchWait.gaveUpStart', { name })}
        </p>
      )}
    </div>
  )
}
