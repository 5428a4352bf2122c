/*
 * Turns a failed start into an alert with a button to try again. One test on the error, whether it
 * calls for a sign-in, decides the tone, icon, title and text together.
 */
import { CircleAlert, KeyRound } from 'lucide-react'
import { recordOf, textOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { needsSignIn } from './starting-session.ts'

interface StartProblemProps {
  error: Error
  /** The agent's. */
  name: string
  onRetry: () => void
}

/** Why no session came of a start, and what to do. */
export function StartProblem({ error, name, onRetry }: StartProblemProps) {
  const t = useTranslation()
  const isSignIn = needsSignIn(error)
  // Only a `CodedError` is looked into for data, and the field may be missing or not be text; then
  // `said` is undefined and the extra paragraph is left out. It is shown for a sign-in only.
  const said = error instanceof CodedError ? textOf(recordOf(error.data)?.agentMessage) : undefined
  return (
    <div role="alert">
      <NoticeCard
        tone={isSignIn ? 'warning' : 'danger'}
        icon={isSignIn ? KeyRound : CircleAlert}
        title={isSignIn ? t('start.signIn.title', { name }) : t('agent.error.spawnFailed', { name })}
        actions={
          <Button size="sm" onClick={onRetry}>
            {t('agent.error.tryAgain')}
          </Button>
        }
      >
        <p>{isSignIn ? t('start.signIn.body', { name }) : error.message}</p>
        {isSignIn && said && <p>{t('agent.error.providerDetail', { detail: said })}</p>}
      </NoticeCard>
    </div>
  )
}
