/*
 * Turns the error of a failed start into one alert. Missing trust comes first and gets a notice of
 * its own. Otherwise the error's code picks the tone, icon, title and lines of a card, which
 * offers a retry and, where signing in can help, a button for that. Granting trust, the retry
 * button and some sign-ins all end in the same callback.
 */
import { CircleAlert, CircleArrowUp, KeyRound } from 'lucide-react'
import { recordOf, textOf } from '#common/json/read.ts'
import { findMissingTrust, TrustNotice } from '#ui/changes/trust/trust-notice.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { NoticeCard, type NoticeCardProps } from '#ui/components/surfaces/notice-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'

/** The error of a request that was refused, or of a start that failed after its request was answered. */
export interface StartError {
  message: string
  code?: string
  data?: unknown
}

interface StartProblemProps {
  error: StartError
  /** The agent's. */
  name: string
  /** The agent's account with which the start was tried. */
  accountId: string | null
  onRetry: () => void
}

/** Why no session came of a start, and what to do. */
export function StartProblem({ error, name, accountId, onRetry }: StartProblemProps) {
  const { code, message, data } = error
  const t = useTranslation()
  const openSignIn = useOpenAttemptDialog()
  // The data has no known shape. Where no record can be read from it, both values stay undefined,
  // which also rules out the sign-in button.
  const { adapterId, agentMessage } = recordOf(data) ?? {}
  const missingTrust = findMissingTrust(error)
  const signIn = (opener: Element) => {
    const prompt = { adapterId: String(adapterId), adapterName: name, authMethods: [] }
    // A launch that was answered waits for the sign-in, and goes on by itself.
    const goesOn = !(error instanceof Error)
    // A thrown error left no launch waiting, so signing in has to start again. For a plain error
    // object the callback is left out, or the launch that goes on by itself would be joined by a
    // second one.
    openSignIn?.({ prompt, accountId, ...(!goesOn && { onSignedIn: onRetry }) }, opener)
  }
  const canSignIn = code === 'auth_failed' && openSignIn !== undefined && typeof adapterId === 'string'

  function describe(): Pick<NoticeCardProps, 'tone' | 'icon' | 'title'> & { lines: (string | undefined)[] } {
    if (code === 'auth_failed') {
      const detail = textOf(agentMessage)
      // A missing detail leaves an empty entry here, which is skipped when the lines are drawn.
      const lines = [
        t('taskComposer.start.signInBody', { name }),
        detail && t('agent.error.providerDetail', { detail }),
      ]
      return { tone: 'warning', icon: KeyRound, title: t('taskComposer.start.signInTitle', { name }), lines }
    }
    if (code === 'incompatible_runtime') {
      const lines = [message, t('taskComposer.start.tooOldBody')]
      return { tone: 'warning', icon: CircleArrowUp, title: t('taskComposer.start.tooOldTitle', { name }), lines }
    }
    // Other codes, and errors without one, end here with their bare message.
    return { tone: 'danger', icon: CircleAlert, title: t('agent.error.spawnFailed', { name }), lines: [message] }
  }
  if (missingTrust.length > 0) {
    return (
      <div role="alert">
        <TrustNotice locations={missingTrust} onTrusted={onRetry} />
      </div>
    )
  }
  const { lines, ...card } = describe()
  return (
    <div role="alert">
      <NoticeCard
        {...card}
        actions={
          <>
            {canSignIn && (
              <Button variant="primary" size="sm" onClick={({ currentTarget }) => signIn(currentTarget)}>
                {t('agent.error.authenticate')}
              </Button>
            )}
            <Button size="sm" onClick={onRetry}>
              {t('agent.error.tryAgain')}
            </Button>
          </>
        }
      >
        {lines.map((line) => line && <p key={line}>{line}</p>)}
      </NoticeCard>
    </div>
  )
}
