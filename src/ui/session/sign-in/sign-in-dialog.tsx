/*
 * Shows the dialog in which a person signs an agent in, and picks the step that fits.
 * `SignInDialog` draws the frame and gives its body `identity` as key, so a new identity forgets
 * the chosen method and unmounts the running step. The body first settles the connection role and
 * the list of methods, then goes on to the desktop login, one method, the choice between them, or
 * a check for a sign-in made elsewhere. Success in any of these runs the same `finish`, which
 * shows a toast and calls `onAuthenticated`.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { ChevronRight, KeyRound } from 'lucide-react'
import { useState } from 'react'
import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useConnectionRole } from '#ui/work/machines/reads.ts'
import { agentAccountsQuery, useAdapterAuthMethods } from '#ui/work/agents/adapter-queries.ts'
import type { AdapterAuthModalProps } from './adapter-auth-modal.tsx'
import { AuthenticationStep } from './authentication-step.tsx'
import { DesktopLoginStep, findDesktopLogin } from '#ui/agents/sign-in/desktop-login-step.tsx'
import { BrowserStep } from '#ui/agents/sign-in/browser-step.tsx'
import { useRemoteCodeAuthMessages } from '#ui/agents/sign-in/failure-text.ts'
import { offeredMethods } from '#ui/agents/sign-in/sign-in-methods.ts'
import { AuthMethodsFailedAlert, AuthStepFooter } from '#ui/agents/sign-in/sign-in-parts.tsx'
import styles from '#ui/agents/sign-in/sign-in.module.css'
import { browserFlowOf } from '#ui/agents/sign-in/step.ts'

interface SignInDialogProps extends AdapterAuthModalProps {
  /** When this changes, the sign-in starts again. */
  identity: string
}

export function SignInDialog({ identity, ...props }: SignInDialogProps) {
  const { open, adapterName, accountId, agentMessage, onClose } = props
  const t = useTranslation()
  // Without an account id there is no label to look up, so the accounts aren't loaded.
  const { data: accounts } = useQuery({ ...agentAccountsQuery(useBackendClient()), enabled: accountId !== null })
  const account = accounts?.find(({ id }) => id === accountId)
  // Missing parts are dropped: an account label without a message leaves one entry and no
  // separator. With no entries the description isn't drawn, and `aria-describedby` is cleared so
  // that it points at nothing.
  const about = [account?.label && t('agentSignIn.account', { account: account.label }), agentMessage].filter(Boolean)
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent {...(about.length === 0 && { 'aria-describedby': undefined })}>
        <DialogHeader icon={KeyRound}>
          <DialogTitle>{t('agentSignIn.title', { name: adapterName })}</DialogTitle>
          {about.length > 0 && <DialogDescription>{about.join(' · ')}</DialogDescription>}
        </DialogHeader>
        <SignInBody key={identity} {...props} />
      </DialogContent>
    </Dialog>
  )
}

function SignInBody({ adapterId, adapterName, accountId, methods: given, onAuthenticated }: AdapterAuthModalProps) {
  const t = useTranslation()
  const role = useConnectionRole()
  const own = useAdapterAuthMethods(adapterId, { enabled: role === 'owner' })
  // 'desktop' stands for the login of the person's own computer, which has no method descriptor.
  // Null means that nothing is chosen yet.
  const [chosen, setChosen] = useState<AuthMethodDescriptor | 'desktop' | null>(null)
  const { signedInMessage } = useRemoteCodeAuthMessages(adapterName)
  const finish = () => {
    toast.success({ title: signedInMessage })
    onAuthenticated()
  }

  // Has to come before the loading state. For a client the query above is disabled, so without
  // cached data the spinner would stay.
  if (role === 'client') return <p>{t('agentSignIn.ownerOnly', { name: adapterName })}</p>
  // Orvane's own list tells more of each method than the agent's (`given`), which is used only when the list fails.
  const listed = own.data ?? (own.isError && given?.length ? given : undefined)
  // An error alone doesn't lead here: data from an earlier load or a non-empty `given` still
  // counts as a list. An empty `given` doesn't.
  if (!listed && own.isError) {
    return (
      <AuthMethodsFailedAlert
        adapterName={adapterName}
        message={own.error.message}
        onRetry={() => void own.refetch()}
      />
    )
  }
  if (!listed) return <LoadingStatus label={t('settings.agents.authLoading')} />

  const methods = offeredMethods(listed, accountId)
  const hasDesktopLogin = findDesktopLogin(adapterId) !== undefined
  // A single method without a desktop login opens without a click. Two methods, or one method and
  // the desktop login, give null and so the choice below.
  const method = chosen ?? (methods.length === 1 && !hasDesktopLogin ? methods[0]! : null)
  const target = { adapterId, adapterName, accountId }
  // Without a choice there is nothing to go back to: clearing `chosen` would only bring the same
  // single method up again.
  const onBack = methods.length > 1 || hasDesktopLogin ? () => setChosen(null) : undefined
  if (method === 'desktop') return <DesktopLoginStep target={target} onBack={onBack} onSignedIn={finish} />
  if (method) {
    // Methods with a browser flow get their own step, the others the general one. The key makes a
    // step start with fresh state when the method changes.
    const Step = browserFlowOf(method) ? BrowserStep : AuthenticationStep
    return <Step key={method.id} target={target} method={method} onBack={onBack} onSignedIn={finish} />
  }
  // With nothing to offer, the choice below would be an empty group.
  if (methods.length === 0 && !hasDesktopLogin) return <SignInElsewhere target={target} onSignedIn={finish} />
  return (
    <div role="group" aria-label={t('agentSignIn.choose')} className={styles.methods}>
      <p className={styles.quiet}>{t('agentSignIn.choose')}</p>
      {methods.map((offered, index) => (
        <button
          key={offered.id}
          type="button"
          autoFocus={index === 0}
          className={styles.method}
          onClick={() => setChosen(offered)}
        >
          {offered.name}
          {offered.description && <small>{offered.description}</small>}
          <ChevronRight aria-hidden className={iconClass()} />
        </button>
      ))}
      {hasDesktopLogin && (
        <button type="button" className={styles.method} onClick={() => setChosen('desktop')}>
          {t('agentSignIn.desktop.name')}
          <small>{t('agentSignIn.desktop.description', { name: adapterName })}</small>
          <ChevronRight aria-hidden className={iconClass()} />
        </button>
      )}
    </div>
  )
}

interface SignInElsewhereProps {
  target: { adapterId: string; adapterName: string; accountId: string | null }
  onSignedIn: () => void
}

/** Shown for an agent that can only be signed in with its own program. */
function SignInElsewhere({ target: { adapterId, adapterName: name, accountId }, onSignedIn }: SignInElsewhereProps) {
  const t = useTranslation()
  const { agent } = useBackendClient()
  // An answer of false is a successful call, so it shows as a status and the person can check
  // again. Only a call that throws shows as an alert.
  const check = useMutation({
    mutationFn: () => agent.revalidateAdapterLogin(adapterId, accountId),
    onSuccess: (isSignedIn) => isSignedIn && onSignedIn(),
  })
  return (
    <>
      <p>{t('agentSignIn.none.body', { name })}</p>
      {check.data === false && <p role="status">{t('agentSignIn.none.still', { name })}</p>}
      {check.error && <p role="alert">{check.error.message}</p>}
      <AuthStepFooter
        busy={check.isPending}
        autoFocusPrimary
        primaryLabel={t('agentSignIn.none.check')}
        primaryOnClick={() => check.mutate()}
      />
    </>
  )
}
