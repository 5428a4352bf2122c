import type { SessionRecord } from '#common/session/record.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { useLaunchPhase } from '../prompts/use-launch-phase.ts'
import styles from './work-status.module.css'

interface WorkStatusProps {
  session: SessionRecord
  entries: readonly TranscriptEntry[]
  /** A reply is coming in. */
  isWriting: boolean
}

/** Below the conversation, as long as the agent is at it; says so when it lets a new session wait. */
export function WorkStatus({ session, entries, isWriting }: WorkStatusProps) {
  const t = useTranslation()
  const { adapterName: name, state } = session
  const phase = useLaunchPhase(session, entries, isWriting)
  // Whoever waits for the person does nothing meanwhile.
  if (state !== 'running' && state !== 'spawning') return null
  return (
    <div role="status" className={styles.status}>
      <Spinner />
      <p>
        {state === 'spawning' ? t('chat.startingAgent', { name }) : t('chat.working')}
        {phase === 'still-waiting' && <span>{t('chat.launchWait.stillWaiting')}</span>}
        {phase === 'gave-up' && (
          <span>
            {t('chat.launchWait.gaveUp')}{' '}
            {t(state === 'running' ? 'chat.launchWait.gaveUpStop' : 'chat.launchWait.gaveUpStart', { name })}
          </span>
        )}
      </p>
    </div>
  )
}
