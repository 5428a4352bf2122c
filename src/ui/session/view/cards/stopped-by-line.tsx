/*
 * Names the session that stopped this one, as a button where that session can be opened and as
 * plain text otherwise. The name comes from the stopper's record, which is looked up by id and may
 * be absent.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSessionRecord } from '#ui/session/transcript/requests/session-record.ts'
import { shortSessionId } from '../status/session-facts.ts'
import styles from './stopped-by-line.module.css'

interface StoppedByLineProps {
  /** The id of the session that has stopped this one. */
  sessionId: string
  onOpenSession?: ((session: SessionRecord) => void) | undefined
}

export function StoppedByLine({ sessionId, onOpenSession }: StoppedByLineProps) {
  const t = useTranslation()
  const stopper = useSessionRecord(sessionId)
  // `||` rather than `??`, so that an empty label also falls back to the short id.
  const label = stopper?.label || shortSessionId(sessionId)
  // Opening needs a record with a task and a caller that handles it. TypeScript carries both
  // checks through this constant, so the button can use `stopper` and `onOpenSession` without
  // testing them again.
  const canOpen = stopper?.taskId !== undefined && onOpenSession !== undefined
  return (
    <span className={styles.line}>
      {t('agent.stopReason.stoppedBy')}
      <TruncationTooltip content={label}>
        {canOpen ? (
          <Button variant="plain" size="xs" className={styles.label} onClick={() => onOpenSession(stopper)}>
            {label}
          </Button>
        ) : (
          <span className={styles.label}>{label}</span>
        )}
      </TruncationTooltip>
    </span>
  )
}
