/*
 * Draws a warning from the `retrying` case of `sessionStatusCard`, so the choice between this and
 * other states of a session is made there and not here. The reason is worded from the failure's
 * family, followed by the raw message and the time of the next attempt where the record has them.
 */
import { CloudAlert } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { failureFamilyOf, failureText } from '#ui/session/transcript/stream/turn-retry/failure-family.ts'
import { timeText } from '#ui/work/time/time-text.ts'
import { useNextDeadlineNow } from '#ui/shell/hooks/use-next-deadline-now.ts'
import { sessionStatusCard } from './status-card.ts'

/** Says that the agent is repeating a request that its model has refused. */
export function RetryingCard({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const card = sessionStatusCard(session)
  // Any other card yields an empty object, so the three values are undefined and the hook below
  // can still run before the early return.
  const { kind, message, nextRetryAt } = card?.kind === 'retrying' ? card.retrying : {}
  // Without a planned attempt the hook gets no deadline to wait for.
  const now = useNextDeadlineNow(nextRetryAt ? [nextRetryAt] : [])
  if (card?.kind !== 'retrying') return null
  return (
    <NoticeCard tone="warning" icon={CloudAlert} title={t('agent.retrying.title')}>
      <p>{failureText(t, failureFamilyOf(kind), 'reason', session.adapterName)}</p>
      {message && <p>{message}</p>}
      {nextRetryAt && <p>{t('agent.retrying.nextAt', { time: timeText(nextRetryAt, now, t.locale) })}</p>}
    </NoticeCard>
  )
}
