/*
 * Carries one sign-in method from start to result. A method with variables begins with a form, and
 * any other starts signing in on mount. `signIn` sends the request and turns its answer into the
 * next `Progress`, from which the render picks the terminal, the form, the failure or the waiting
 * view. An abort controller in a ref ties the running request to this step, so leaving the step or
 * starting again cancels it.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { errorMessage } from '#common/text/error-message.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAdapterAuthentication } from '../data/adapter-authentication.ts'
import { AuthMethodStoredValues } from '#ui/agents/sign-in/method-form.tsx'
import { AuthStepFooter, SignInFailureDetails } from '#ui/agents/sign-in/sign-in-parts.tsx'
import styles from '#ui/agents/sign-in/sign-in.module.css'
import type { SignInStepProps } from '#ui/agents/sign-in/step.ts'
import { TerminalStep, type SignInTerminal } from './terminal-step.tsx'

/**
 * A failure in the terminal is kept inside the "terminal" kind, so that the terminal stays on
 * screen beside the message.
 */
type Progress =
  | { kind: 'form' | 'running' }
  | { kind: 'failed'; message: string }
  | { kind: 'terminal'; terminal: SignInTerminal; failure: string | null }

/** Runs the sign-in methods that use a form, a terminal, or the agent's own way. */
export function AuthenticationStep(props: SignInStepProps) {
  const { target, method, onBack, onSignedIn } = props
  const { adapterId, adapterName, accountId } = target
  const t = useTranslation()
  const { mutateAsync: authenticate } = useAdapterAuthentication()
  const vars = 'vars' in method ? (method.vars ?? []) : []
  const [progress, setProgress] = useState<Progress>({ kind: vars.length > 0 ? 'form' : 'running' })
  /** Aborts what the sign-in has started when this step unmounts. */
  const owner = useRef<AbortController>(undefined)
  useEffect(() => () => owner.current?.abort(), [])

  async function signIn(values: Record<string, string>): Promise<void> {
    // A new attempt aborts the one before, so at most one can still change the progress.
    owner.current?.abort()
    const { signal } = (owner.current = new AbortController())
    const request = { adapterId, methodId: method.id, vars: values, accountId }
    try {
      const result = await authenticate({ ...request, cancellable: method.type !== 'env_var', signal })
      // An answer that arrives after the abort is ignored; it would otherwise overwrite the
      // progress of a newer attempt.
      if (signal.aborted) return
      const { terminalId, requestId } = result
      // Both ids are needed to continue in a terminal. The sign-in isn't finished then, so
      // `onSignedIn` isn't called here.
      if (terminalId && requestId) {
        setProgress({ kind: 'terminal', terminal: { terminalId, requestId }, failure: null })
      } else if (result.status === 'authenticated') onSignedIn()
      else {
        // Only a "failed" result brings its own message; any other status gets the general one.
        const message = result.status === 'failed' ? result.message : t('agentSignIn.failed', { name: adapterName })
        setProgress({ kind: 'failed', message })
      }
    } catch (err) {
      // An abort can itself reject the request, and that is no failure to show.
      if (!signal.aborted) setProgress({ kind: 'failed', message: errorMessage(err) })
    }
  }
  // An effect event, so the effect can run once on mount without listing `vars` and `signIn` as
  // dependencies. The initial progress is already "running" in this case.
  const signInAtOnce = useEffectEvent(() => {
    if (vars.length === 0) void signIn({})
  })
  useEffect(() => signInAtOnce(), [])
  const start = (values: Record<string, string>) => {
    setProgress({ kind: 'running' })
    void signIn(values)
  }

  // A retry returns to the form when there are variables to fill in, and otherwise starts a new
  // attempt at once.
  if (progress.kind === 'terminal') {
    return (
      <TerminalStep
        key={progress.terminal.terminalId}
        {...props}
        terminal={progress.terminal}
        failure={progress.failure}
        onFailed={(failure) => setProgress({ ...progress, failure })}
        onRetry={() => (vars.length > 0 ? setProgress({ kind: 'form' }) : start({}))}
      />
    )
  }
  const failure = progress.kind === 'failed' ? progress.message : null
  // The form is drawn while idle, running and failed alike, so it stays mounted between attempts.
  if (vars.length > 0) {
    return (
      <AuthMethodStoredValues
        {...props}
        vars={vars}
        busy={progress.kind === 'running'}
        failure={failure}
        onSubmit={start}
      />
    )
  }
  // Reached only by methods without variables, so a retry has no values to send.
  if (failure !== null) {
    return (
      <>
        <SignInFailureDetails message={failure} />
        <AuthStepFooter
          onBack={onBack}
          autoFocusPrimary
          primaryLabel={t('agent.retry')}
          primaryOnClick={() => start({})}
        />
      </>
    )
  }
  // What remains is a running attempt without a form. Its footer offers only the way back.
  return (
    <>
      <div className={styles.group}>
        <LoadingStatus label={t('agentSignIn.waiting', { name: adapterName })} />
        {method.type === 'agent' && <p className={styles.quiet}>{t('agentSignIn.waitingHint')}</p>}
      </div>
      <AuthStepFooter onBack={onBack} />
    </>
  )
}
