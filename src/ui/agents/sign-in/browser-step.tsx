/*
 * Signs in through a web page and shows each stage: waiting, the link with a code to enter or a
 * form for a code to send back, and a failure with a retry. BrowserFlow starts one flow when it
 * mounts; its page comes with the answer or by event, and its end by event or by a check after a
 * reconnect. Both are kept by flow id, and only those of the adopted flow are used. Success goes
 * to onSignedIn, while a failure goes up to BrowserStep, which puts the retry in place of the
 * flow.
 */
import { useEffect, useEffectEvent, useId, useRef, useState, type FormEvent } from 'react'
import type { SignInFlowOutcome } from '#common/agents/sign-in.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { CopyButton } from '#ui/components/surfaces/copy-button.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRemoteCodeAuthMessages } from './failure-text.ts'
import { useSignInFlowLatch } from './flow-latch.ts'
import { AuthStepFooter, SignInFailureDetails, SignInLinkRow } from './sign-in-parts.tsx'
import styles from './sign-in.module.css'
import { browserFlowOf, type SignInStepProps } from './step.ts'

/** Signs in on a page of the agent's maker. The program that waits for it runs unseen. */
export function BrowserStep(props: SignInStepProps) {
  const t = useTranslation()
  const [attempt, setAttempt] = useState(0)
  const [failure, setFailure] = useState<string | null>(null)
  // A failure unmounts the flow, and a retry mounts a new one, which begins with empty pages and
  // outcomes and starts again.
  if (failure === null) return <BrowserFlow key={attempt} {...props} onFailed={setFailure} />
  const startAnew = () => {
    setFailure(null)
    setAttempt(attempt + 1)
  }
  return (
    <>
      <SignInFailureDetails message={failure} />
      <AuthStepFooter
        onBack={props.onBack}
        autoFocusPrimary
        primaryLabel={t('agent.retry')}
        primaryOnClick={startAnew}
      />
    </>
  )
}

interface BrowserFlowProps extends SignInStepProps {
  onFailed: (message: string) => void
}

interface SignInPage {
  url: string
  /** The code to enter on the opened page. */
  userCode?: string | undefined
}
/**
 * Undefined belongs to the value because a flow that nothing was heard of yet has no entry.
 */
type ByFlow<Value> = Readonly<Record<string, Value | undefined>>

function BrowserFlow({ target, method, onBack, onSignedIn, onFailed }: BrowserFlowProps) {
  const { adapterId, adapterName, accountId } = target
  const t = useTranslation()
  const { agent, events } = useBackendClient()
  const { mapFailureMessage } = useRemoteCodeAuthMessages(adapterName)
  const flow = browserFlowOf(method)
  // The device flow has its own calls to start and cancel, and a state event of its own.
  const isGithub = flow === 'copilot-device'
  // A cancel that fails is logged and not shown to the person.
  const { flowId, adopt, canceled, ...latch } = useSignInFlowLatch({
    cancel: (started) => logFailure('cancelling a sign-in', cancelFlow(agent, isGithub, started)),
  })

  // The program may be faster than the answer to its start, so all flows are heard of.
  const [pages, setPages] = useState<ByFlow<SignInPage>>({})
  const [outcomes, setOutcomes] = useState<ByFlow<SignInFlowOutcome | { success: false }>>({})
  useEffect(() => {
    const end = (of: string, outcome: SignInFlowOutcome | { success: false }) =>
      setOutcomes((known) => ({ ...known, [of]: outcome }))
    const subscriptions = [
      events.onAdapterSignInUrl((page) => setPages((known) => ({ ...known, [page.flowId]: page }))),
      events.onAdapterSignInComplete((outcome) => end(outcome.flowId, outcome)),
      events.onCopilotDeviceAuthState(({ flowId: of, state }) => {
        // This event tells the state but no reason, so each end other than 'success' becomes a
        // failure that settle reports with the general text.
        if (state !== 'pending') end(of, { success: state === 'success' } as { success: false })
      }),
    ]
    return () => subscriptions.forEach((unsubscribe) => unsubscribe())
  }, [events])

  // An effect event sees the latest props, so the effects that call it needn't list them and don't
  // run again when they change.
  const isSignedIn = useEffectEvent(async () => (await agent.getAdapterAuthStatus(adapterId, accountId)).authenticated)
  /**
   * Whether the account was signed out when the flow began: only then does "signed in" mean that this flow has
   * succeeded.
   */
  const wasSignedOut = useRef<Promise<boolean>>(undefined)
  // A phone cuts the page off while its person signs in on another one, and nobody repeats how that ended.
  const catchUp = useEffectEvent(async () => {
    // Adds a success only if a flow is adopted, the account was signed out before, and it is
    // signed in now. If it was signed in from the start, this stops at the second check. A status
    // call that fails counts as not signed in, and the flow goes on waiting.
    if (flowId === null || !(await wasSignedOut.current) || !(await isSignedIn().catch(() => false))) return
    // What is known is spread last, so an outcome that an event has already brought wins over this
    // inferred one.
    setOutcomes((known) => ({ [flowId]: { success: true }, ...known }))
  })
  useEffect(() => {
    // Effects run in the order they are written, so the status is asked for before the flow is
    // started further down. If the call fails, the account counts as not signed out, and a later
    // "signed in" proves nothing.
    wasSignedOut.current = isSignedIn().then(
      (was) => !was,
      () => false,
    )
    // A client may lack onReconnect; the effect then returns undefined, which React takes as no
    // cleanup.
    return events.onReconnect?.(() => void catchUp())
  }, [events])

  const start = useEffectEvent(() =>
    startFlow(agent, isGithub, target, method.id).then(
      ({ flowId: started, page }) => {
        // Without a page in the answer nothing is set, so a page that an event brought earlier is
        // kept.
        if (adopt(started) && page) setPages({ [started]: page })
      },
      (err: unknown) => {
        // Once the flow is canceled, a start that fails is no longer reported.
        if (!canceled()) onFailed(errorMessage(err))
      },
    ),
  )
  // The empty list gives one start for each mount; another attempt needs a new mount.
  useEffect(() => void start(), [])

  // An outcome that came before the flow id was known is found here as soon as the id is adopted.
  const outcome = flowId === null ? undefined : outcomes[flowId]
  const settle = useEffectEvent((ended: SignInFlowOutcome | { success: false }) => {
    if (ended.success) {
      // The latch hears of the end first, before the parent's answer to onSignedIn can unmount
      // this component.
      latch.succeed()
      return onSignedIn()
    }
    latch.fail()
    // Only an outcome with a reason gets a text of its own. For 'exited' the whole outcome goes
    // along for its details; other reasons pass an empty object.
    const isExplained = 'reason' in ended
    onFailed(
      isExplained
        ? mapFailureMessage(ended.reason, ended.reason === 'exited' ? ended : {})
        : t('agentSignIn.failed', { name: adapterName }),
    )
  })
  useEffect(() => {
    if (outcome) settle(outcome)
  }, [outcome])

  const page = flowId === null ? undefined : pages[flowId]
  // Covers two waits: first for the flow's id, then for its page.
  if (flowId === null || !page) {
    return (
      <>
        <LoadingStatus label={t('agentSignIn.waiting', { name: adapterName })} />
        <AuthStepFooter onBack={onBack} />
      </>
    )
  }
  return (
    <>
      {page.userCode && (
        <div className={styles.userCode}>
          <span>{t('agentSignIn.code.enter')}</span>
          <output>{page.userCode}</output>
          <CopyButton
            text={page.userCode}
            label={t('agentSignIn.code.copy')}
            copiedLabel={t('toast.copied')}
            announcement={t('agentSignIn.code.copied')}
          />
        </div>
      )}
      <SignInLinkRow url={page.url} openLabel={t('agentSignIn.openPage')} />
      {flow === 'remote-code' || flow === 'typed-code' ? (
        <CodeForm flowId={flowId} name={adapterName} onBack={onBack} />
      ) : (
        <>
          <LoadingStatus label={t('agentSignIn.waitingHint')} />
          <AuthStepFooter onBack={onBack} />
        </>
      )}
    </>
  )
}

/** Takes the code that the opened page shows in the end. */
function CodeForm({ flowId, name, onBack }: { flowId: string; name: string; onBack: SignInStepProps['onBack'] }) {
  const t = useTranslation()
  const id = useId()
  const { agent } = useBackendClient()
  const { pasteFailedMessage } = useRemoteCodeAuthMessages(name)
  const [code, setCode] = useState('')
  // 'sent' locks the form. Only a failed call leaves it, for 'failed', from which the code can be
  // sent again.
  const [state, setState] = useState<'ready' | 'sent' | 'failed'>('ready')

  async function submit(event: FormEvent) {
    event.preventDefault()
    // A blank code is ignored, and so is a second submission while the first is under way.
    if (code.trim() === '' || state === 'sent') return
    setState('sent')
    // If the call succeeds, nothing changes here: the end of the sign-in reaches BrowserFlow as an
    // event, which then takes the form away.
    await agent.submitAdapterSignInCode(flowId, code).catch(() => setState('failed'))
  }
  return (
    <form className={styles.form} onSubmit={(event) => void submit(event)}>
      <Field
        label={t('agentSignIn.code.label')}
        htmlFor={id}
        message={state === 'failed' ? { tone: 'error', text: pasteFailedMessage, focus: true } : null}
      >
        <Input
          id={id}
          size="md"
          autoComplete="off"
          spellCheck={false}
          className={styles.code}
          value={code}
          onChange={({ currentTarget }) => setCode(currentTarget.value)}
        />
      </Field>
      <AuthStepFooter
        onBack={onBack}
        busy={state === 'sent'}
        primaryLabel={t('agentSignIn.code.send')}
        primaryType="submit"
        primaryDisabled={code.trim() === ''}
      />
    </form>
  )
}

type Agent = BackendClient['agent']

async function startFlow(
  agent: Agent,
  isGithub: boolean,
  { adapterId, accountId }: SignInStepProps['target'],
  methodId: string,
): Promise<{ flowId: string; page?: SignInPage }> {
  if (!isGithub) return agent.startAdapterSignIn(adapterId, methodId, accountId)
  // The answer already holds the address and the code, so this page can be shown without waiting
  // for an event.
  const { flowId, verificationUrl: url, userCode } = await agent.startCopilotDeviceAuth(accountId)
  return { flowId, page: { url, userCode } }
}

/**
 * A flow must be cancelled by the counterpart of the call that started it, so isGithub has to be
 * the same as in startFlow.
 */
const cancelFlow = (agent: Agent, isGithub: boolean, flowId: string) =>
  isGithub ? agent.cancelCopilotDeviceAuth(flowId) : agent.cancelAdapterSignIn(flowId)
