/*
 * Draws a one-line bar for a session: a status dot, a label of the agent's state and a button that
 * expands the view again. Dot and label both derive from the session record, and the bar keeps no
 * state of its own.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { agentStateLabel } from '../view/status/state-label.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { sessionStatusDot } from '../status/status-dot.ts'
import styles from '../status/status.module.css'

interface CollapsedSessionBarProps {
  session: SessionRecord
  onExpand: () => void
}

/** Replaces a session's view while its pane is folded up. */
export function CollapsedSessionBar({ session, onExpand }: CollapsedSessionBarProps) {
  const t = useTranslation()
  // The label is worked out against the current time, so the bar takes it from a hook and passes
  // it on.
  const now = useNow()
  const { tone, pulse } = sessionStatusDot(session)
  return (
    <div className={styles.bar}>
      <StatusDot aria-hidden size="sm" pulse={pulse} tone={tone} />
      <span className={styles.line}>{agentStateLabel(t, session, now)}</span>
      <Button size="sm" variant="secondary" onClick={onExpand}>
        {t('chat.collapsed.reply')}
      </Button>
    </div>
  )
}
