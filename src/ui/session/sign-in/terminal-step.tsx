/*
 * Shows a sign-in program in its terminal and waits for the result, which can arrive in several
 * ways. The followed authentication request, the end of the terminal and a poll of the account all
 * lead to `finish`, which reports the first result and ignores the rest. When the request gives no
 * clear outcome, or its answer is lost, `confirm` asks the backend whether the account is signed
 * in.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { followAuthentication } from '../data/adapter-authentication.ts'
import { TerminalSessionView } from '../terminal/terminal-session-view.tsx'
import { CallbackForm } from '#ui/agents/sign-in/callback-form.tsx'
import { useRemoteCodeAuthMessages } from '#ui/agents/sign-in/failure-text.ts'
import { AuthStepFooter, SignInFailureDetails } from '#ui/agents/sign-in/sign-in-parts.tsx'
import { isLocalDesktopWindow } from '#ui/agents/sign-in/sign-in-methods.ts'
import styles from '#ui/agents/sign-in/sign-in.module.css'
import type { SignInStepProps } from '#ui/agents/sign-in/step.ts'
import { useAdapterAuthPoll, watchSignInTerminalExit } from '#ui/agents/sign-in/terminal-watch.ts'

export interface SignInTerminal {
  terminalId: string
  requestId: string
}

interface TerminalStepProps extends SignInStepProps {
  terminal: SignInTerminal
  /** Why the sign-in failed. The terminal with the program's output stays visible. */
  failure: string | null
  onFailed: (message: string) => void
  onRetry: () => void
}

/** Shows the agent's sign-in program in a terminal, and continues when the account is signed in. */
export function TerminalStep(props: TerminalStepProps) {
  const { target, method, onBack, onSignedIn, terminal, failure, onFailed, onRetry } = props
  const { adapterId, adapterName, accountId } = target
  const { terminalId, requestId } = terminal
  const t = useTranslation()
  const client = useBackendClient()
  const { agent } = client
  const { mapFailureMessage } = useRemoteCodeAuthMessages(adapterName)
  const [hasExited, setExited] = useState(false)
  // A ref and not state, because callbacks that run before the next render must already see that
  // the sign-in is over.
  const isOver = useRef(false)

  // Null means success, a text is the reason of the failure. The parameter hides the prop of the
  // same name.
  const finish = (failure: string | null) => {
    if (isOver.current) return
    isOver.current = true
    if (failure === null) onSignedIn()
    else onFailed(failure)
  }
  /** Checks whether the account is signed in. `isLast`: the program has ended, so a negative answer is final. */
  const confirm = useEffectEvent(async (isLast: boolean) => {
    // A failed call counts as not signed in. During the run that changes nothing, but with
    // `isLast` it ends the sign-in as signed out.
    const isSignedIn = await agent.confirmAdapterTerminalAuth(adapterId, terminalId, accountId).catch(() => false)
    if (isSignedIn) finish(null)
    else if (isLast) finish(mapFailureMessage('signed-out'))
  })
  const followOutcome = useEffectEvent(async (signal: AbortSignal) => {
    const outcome = await followAuthentication(agent, { adapterId, requestId, signal })
    // The step may have gone while the answer was under way, so a late outcome is dropped.
    if (signal.aborted) return
    if (outcome.status === 'authenticated') finish(null)
    else if (outcome.status === 'failed') finish(outcome.message)
    else if (outcome.status === 'cancelled') finish(mapFailureMessage('exited'))
    else void confirm(true)
  })
  const showExit = useEffectEvent(() => setExited(true))
  useEffect(() => {
    const shown = new AbortController()
    // The lost answer and the end of the terminal can come in either order, and the later one
    // starts the final check. If the connection breaks first, the watcher's callback below
    // confirms; if the program ends first, the catch does. With the request intact, the end of the
    // terminal alone decides nothing and its outcome is awaited.
    let isCutOff = false
    let exited = false
    followOutcome(shown.signal).catch(() => {
      if (shown.signal.aborted) return
      // The answer was lost with the connection. The end of the terminal tells as much.
      isCutOff = true
      if (exited) void confirm(true)
    })
    const stop = watchSignInTerminalExit(client, terminalId, () => {
      exited = true
      showExit()
      if (isCutOff) void confirm(true)
    })
    return () => {
      shown.abort()
      // Keeps a `confirm` still under way from reporting after the step is gone; the abort signal
      // doesn't reach that call.
      isOver.current = true
      stop()
    }
  }, [client, terminalId])

  useAdapterAuthPoll({
    adapterId,
    accountId,
    terminalId: hasExited ? null : terminalId,
    // Some methods need more than the poll's word. For them the backend is asked once more, and a
    // negative answer leaves the step waiting, since the program may still be running.
    onAuthenticated: () => (method.successRequiresConfirmation ? void confirm(false) : finish(null)),
  })

  // Returns null when the address was delivered, otherwise the text to show in the form. Delivery
  // doesn't finish the sign-in: the result still comes through the request or the poll.
  async function sendCallback(address: string): Promise<string | null> {
    const { outcome } = await agent.completeAuthCallback(terminalId, address)
    if (outcome === 'delivered') return null
    return t(outcome === 'rejected' ? 'agentSignIn.callback.rejected' : 'agentSignIn.callback.unreachable', {
      name: adapterName,
    })
  }

  return (
    <>
      {failure === null ? <p>{t('agentSignIn.terminalHint')}</p> : <SignInFailureDetails message={failure} />}
      <div className={styles.terminal}>
        <TerminalSessionView
          label={t('agentSignIn.terminal')}
          terminalId={terminalId}
          exited={hasExited}
          active
          autoFocus
          cwd={undefined}
          repoId={undefined}
        />
      </div>
      {hasExited && failure === null && <LoadingStatus label={t('agentSignIn.checking')} />}
      {!isLocalDesktopWindow() && !hasExited && failure === null && <CallbackForm send={sendCallback} />}
      {failure === null ? (
        <AuthStepFooter onBack={onBack} />
      ) : (
        <AuthStepFooter onBack={onBack} autoFocusPrimary primaryLabel={t('agent.retry')} primaryOnClick={onRetry} />
      )}
    </>
  )
}
