import { CircleAlert } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useRetryTurnNow } from '../actions/turns.ts'
import { limitFactsOf } from '../limit/limit-facts.ts'
import { agentErrorText } from '../status/agent-error-text.ts'
import { isAtRest } from './facts-of-session.ts'
import { modelUnavailableDetailOf, modelUnavailableText } from './model-unavailable.ts'
import { sessionStatusCard } from './status-card.ts'
import { useTurnRetryState } from './turn-retry-card.tsx'

const limitCodes = new Set(['quota_exhausted', 'rate_limited'])

/** Why the agent gave no answer. Retries and agents that are gone have cards of their own. */
export function FailedTurnCard({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const { isPending, mutate } = useRetryTurnNow()
  const { state: retry } = useTurnRetryState(session)
  const card = sessionStatusCard(session)
  if (card?.kind !== 'error' || retry || isAtRest(session)) return null
  // A usage limit has a bar of its own.
  if (limitCodes.has(card.code) && limitFactsOf(session)) return null

  const { adapterName: name, id: sessionId } = session
  const title =
    card.hostCode === 'model_unavailable'
      ? modelUnavailableText(t, modelUnavailableDetailOf(session), name)
      : (agentErrorText(t, card.code, name) ?? t('agent.error.programError', { name }))
  return (
    <div role="alert">
      <NoticeCard
        tone="danger"
        icon={CircleAlert}
        title={title}
        actions={
          <Button variant="quiet" size="xs" loading={isPending} onClick={() => mutate({ sessionId })}>
            {t('agent.error.tryAgain')}
          </Button>
        }
      >
        {card.message && <p>{card.message}</p>}
      </NoticeCard>
    </div>
  )
}
