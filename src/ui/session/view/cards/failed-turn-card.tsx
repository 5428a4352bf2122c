import { CircleAlert } from 'lucide-react'
import type { SessionError, SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useSessionCommands } from '#ui/work/composer/session-commands.ts'
import { useSendPrompt } from '../actions/prompts.ts'
import { useRetryTurnNow } from '../actions/turns.ts'
import { limitFactsOf } from '../limit/limit-facts.ts'
import { agentErrorText } from '../status/agent-error-text.ts'
import { isAtRest } from './facts-of-session.ts'
import { knownFailureOf, knownFailureTexts } from './known-failure.ts'
import { modelUnavailableDetailOf, modelUnavailableText } from './model-unavailable.ts'
import { sessionStatusCard } from './status-card.ts'
import { useTurnRetryState } from './turn-retry-card.tsx'

const limitCodes = new Set(['quota_exhausted', 'rate_limited'])
/** The error code with which a program in a terminal reports that the plan is used up. */
const usedUpHostCode = 'session_limit'

interface FailedTurnCardProps {
  session: SessionRecord
  /** The agent's last message says the same, so the card doesn't repeat it. */
  isReasonSaid?: boolean
}

/** Says why the agent gave no answer. Retries, and agents that have ended, have cards of their own. */
export function FailedTurnCard({ session, isReasonSaid = false }: FailedTurnCardProps) {
  const t = useTranslation()
  const { isPending, mutate } = useRetryTurnNow()
  const { state: retry } = useTurnRetryState(session)
  const card = sessionStatusCard(session)
  if (card?.kind !== 'error' || retry || isAtRest(session)) return null
  // A usage limit has a bar of its own.
  const isLimit = limitCodes.has(card.code) || card.hostCode === usedUpHostCode
  if (isLimit && limitFactsOf(session)) return null

  const known = knownFailureOf(card)
  const { title, body } = failureWords(t, session, card)
  return (
    <div role="alert">
      <NoticeCard
        tone="danger"
        icon={CircleAlert}
        title={title}
        actions={
          known && !knownFailureTexts[known].worthRetrying ? (
            known === 'contextFull' && session.strategy !== 'terminal' && <CompactButton sessionId={session.id} />
          ) : (
            <Button variant="quiet" size="xs" loading={isPending} onClick={() => mutate({ sessionId: session.id })}>
              {t('agent.error.tryAgain')}
            </Button>
          )
        }
      >
        {body && <p>{body}</p>}
        {card.message && !isReasonSaid && <p>{card.message}</p>}
      </NoticeCard>
    </div>
  )
}

/** The title, and what the person can do when the title doesn't say it. */
function failureWords(t: Translator, session: SessionRecord, error: SessionError): { title: string; body?: string } {
  const { adapterName: name } = session
  const known = knownFailureOf(error)
  if (known) return { title: t(knownFailureTexts[known].title), body: t(knownFailureTexts[known].body) }
  if (error.hostCode === 'model_unavailable') {
    const body = modelUnavailableText(t, modelUnavailableDetailOf(session), name)
    return { title: t('agent.error.modelUnavailableTitle'), body }
  }
  if (error.hostCode === usedUpHostCode) return { title: t('agent.error.sessionLimitTitle') }
  // The program in a terminal names its own failure.
  const ofProgram = error.code === 'program_error' && error.hostCode ? agentErrorText(t, error.hostCode, name) : null
  return { title: ofProgram ?? agentErrorText(t, error.code, name) ?? t('agent.error.programError', { name }) }
}

/** A button that makes the agent summarize its conversation; absent when the agent has no command for it. */
function CompactButton({ sessionId }: { sessionId: string }) {
  const t = useTranslation()
  const { commands } = useSessionCommands(sessionId, 0)
  const { isPending, mutate } = useSendPrompt()
  if (!commands?.some(({ name }) => name === 'compact')) return null
  const compact = () => mutate({ sessionId, prompt: '/compact', promptId: crypto.randomUUID() })
  return (
    <Button variant="quiet" size="xs" loading={isPending} onClick={compact}>
      {t('agent.error.compact')}
    </Button>
  )
}
