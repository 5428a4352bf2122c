/*
 * Shows a sign-in program in a terminal and decides when the sign-in is over. Three sources are
 * followed at once: the back end's answer to the request, the terminal's exit, and a repeated
 * check of the account. Their verdicts meet in `finish`, which lets only the first one through, so
 * the parent hears of one success or one failure at most. If the answer is lost, the terminal's
 * exit takes its place and leads to a last check. A window that isn't a local desktop one also
 * gets a form for the callback address.
 */
import { useEffect, useEffectEvent, useId, useRef, useState, type FormEvent } from 'react'
import { errorMessage } from '#common/text/error-message.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { TerminalSessionView } from '#ui/session/terminal/terminal-session-view.tsx'
import { useRemoteCodeAuthMessages } from './failure-text.ts'
import { AuthStepFooter } from './sign-in-parts.tsx'
import { isLocalDesktopWindow } from './sign-in-methods.ts'
import styles from './sign-in.module.css'
import type { SignInStepProps } from './step.ts'
import { useAdapterAuthPoll, watchSignInTerminalExit } from './terminal-watch.ts'

/**
 * Two ids of one running sign-in: the terminal is shown and watched by `terminalId`, the outcome
 * is awaited by `requestId`.
 */
export interface SignInTerminal {
  terminalId: string
  requestId: string
}

interface TerminalStepProps extends SignInStepProps {
  terminal: SignInTerminal
  /**
   * Gets text meant for the person, either the back end's own message or one from
   * mapFailureMessage.
   */
  onFailed: (message: string) => void
}

/** Shows the agent's sign-in program, and notices by itself when the person is signed in. */
export function TerminalStep({ target, method, onBack, onSignedIn, terminal, onFailed }: TerminalStepProps) {
  const { adapterId, adapterName, accountId } = target
  const { terminalId, requestId } = terminal
  const t = useTranslation()
  const client = useBackendClient()
  const { agent } = client
  const { mapFailureMessage } = useRemoteCodeAuthMessages(adapterName)
  const [hasExited, setExited] = useState(false)
  // A ref and not state, because several waiting calls test it and must see the change at once,
  // before any render.
  const isOver = useRef(false)

  const finish = (failure: string | null) => {
    if (isOver.current) return
    isOver.current = true
    if (failure === null) onSignedIn()
    else onFailed(failure)
  }
  /** `isLast`: the program says no more, so the account stays signed out unless it is signed in now. */
  const confirm = useEffectEvent(async (isLast: boolean) => {
    // A check that fails counts as not signed in. With `isLast` it therefore ends the sign-in as
    // 'signed-out'; without, nothing happens and the poll asks again.
    const isSignedIn = await agent.confirmAdapterTerminalAuth(adapterId, terminalId, accountId).catch(() => false)
    if (isSignedIn) finish(null)
    else if (isLast) finish(mapFailureMessage('signed-out'))
  })
  const followOutcome = useEffectEvent(async (isCurrent: () => boolean) => {
    // A rejection is left to the effect below, which then relies on the terminal's exit.
    const outcome = await agent.waitAdapterAuthentication(adapterId, requestId)
    if (!isCurrent()) return
    // A cancelled sign-in is worded as an exit without a code. A status that is none of these
    // three is no verdict, so the account is checked one last time.
    if (outcome.status === 'authenticated') finish(null)
    else if (outcome.status === 'failed') finish(outcome.message)
    else if (outcome.status === 'cancelled') finish(mapFailureMessage('exited'))
    else void confirm(true)
  })
  // Effect events see the newest props, so the effect can depend on the client and the terminal
  // alone and doesn't wait for the outcome anew when a callback changes.
  const showExit = useEffectEvent(() => setExited(true))
  useEffect(() => {
    let isMounted = true
    // The exit and the loss of the answer can come in either order, and the later one starts the
    // last check. Exit first: `exited` is true when the catch runs. Loss first: `isCutOff` is true
    // when the exit is reported. An exit alone settles nothing, since the answer is still to come.
    let isCutOff = false
    let exited = false
    followOutcome(() => isMounted).catch(() => {
      // The answer went with the connection. The terminal's end tells as much.
      isCutOff = true
      if (exited) void confirm(true)
    })
    const stop = watchSignInTerminalExit(client, terminalId, () => {
      exited = true
      showExit()
      if (isCutOff) void confirm(true)
    })
    // Marking the sign-in as over keeps a check that is still waiting from calling the parent
    // after the step has gone.
    return () => {
      isMounted = false
      isOver.current = true
      stop()
    }
  }, [client, terminalId])

  useAdapterAuthPoll({
    adapterId,
    accountId,
    terminalId: hasExited ? null : terminalId,
    // Where the method asks for confirmation, the account's state alone isn't enough and this very
    // terminal is checked too. Passing false keeps an early no from ending the sign-in.
    onAuthenticated: () => (method.successRequiresConfirmation ? void confirm(false) : finish(null)),
  })

  return (
    <>
      <p>{t('agentSignIn.terminalHint')}</p>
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
      {hasExited && <LoadingStatus label={t('agentSignIn.checking')} />}
      {!isLocalDesktopWindow() && !hasExited && <CallbackForm terminalId={terminalId} name={adapterName} />}
      <AuthStepFooter onBack={onBack} />
    </>
  )
}

/**
 * Sign-in programs wait on an address of their own computer, to which the browser is led in the end. A browser elsewhere
 * can't get there, so the person brings the address by hand.
 */
function CallbackForm({ terminalId, name }: { terminalId: string; name: string }) {
  const t = useTranslation()
  const id = useId()
  const { agent } = useBackendClient()
  const [address, setAddress] = useState('')
  const [failure, setFailure] = useState<string | null>(null)
  const [isSending, setSending] = useState(false)

  async function send(event: FormEvent) {
    event.preventDefault()
    // Submitting again while an address is on its way does nothing, so each one is sent once.
    if (address.trim() === '' || isSending) return
    setSending(true)
    setFailure(null)
    try {
      // A refusal arrives as an outcome, a broken call as an exception. Any other outcome shows
      // nothing here, because the step itself notices when the sign-in is done.
      const { outcome } = await agent.completeAuthCallback(terminalId, address.trim())
      if (outcome === 'rejected') setFailure(t('agentSignIn.callback.rejected', { name }))
      if (outcome === 'unreachable') setFailure(t('agentSignIn.callback.unreachable', { name }))
    } catch (err) {
      setFailure(errorMessage(err))
    }
    // The address stays in the field, so after a failure it can be corrected and sent again.
    setSending(false)
  }
  return (
    <form onSubmit={(event) => void send(event)}>
      <Field
        label={t('agentSignIn.callback.label')}
        htmlFor={id}
        help={t('agentSignIn.callback.hint')}
        message={failure === null ? null : { tone: 'error', text: failure }}
      >
        <div className={styles.callback}>
          <Input
            id={id}
            autoComplete="off"
            spellCheck={false}
            className={styles.code}
            value={address}
            onChange={({ currentTarget }) => setAddress(currentTarget.value)}
          />
          <Button size="sm" type="submit" loading={isSending} disabled={address.trim() === ''}>
            {t('agentSignIn.callback.send')}
          </Button>
        </div>
      </Field>
    </form>
  )
}
