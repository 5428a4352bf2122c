/*
 * Runs a connection test as soon as it is shown and passes the outcome to the wizard as success or
 * as a failure ready for display. The test turns form and auth into a connection config, sends it,
 * and maps a refusal or a thrown error to a presentation; `settle` then calls one of the two
 * callbacks.
 */
import { useEffect, useEffectEvent } from 'react'
import { errorMessage } from '#common/text/error-message.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTestSshConnection } from '#ui/remote/data/actions.ts'
import { canAnswerSsh, presentConnectFailure, type FailurePresentation } from '#ui/remote/data/connect-failures.ts'
import { isSshAuthFailure } from '../removal/cleanup-gating.ts'
import { toConnectionConfig, type HostAuth, type HostForm } from './wizard-state.ts'

interface WizardTestingStepProps {
  wizardId: string
  form: HostForm
  auth: HostAuth
  knownHostsPath: string | undefined
  /** The second one tests the new key alone. */
  attempt: 1 | 2
  onSuccess: () => void
  onFailure: (failure: FailurePresentation) => void
}

/** Tests once for each attempt. What comes of it after the step was left counts for nothing. */
export function WizardTestingStep({ attempt, onSuccess, onFailure, ...host }: WizardTestingStepProps) {
  const t = useTranslation()
  const { mutateAsync } = useTestSshConnection()
  // As an effect event it reads the props of the latest render, so the effect can depend on
  // `attempt` alone. A new `form` or `auth` object doesn't start another test.
  const test = useEffectEvent(async () => {
    const { wizardId: id, form, auth, knownHostsPath } = host
    const config = toConnectionConfig({ id, form, auth, knownHostsPath })
    // Attempt 2 leaves the password out, so a pass can't rest on it.
    const password = attempt === 1 ? auth.password : undefined
    const present = (failure: unknown): FailurePresentation => {
      const said = errorMessage(failure)
      // Only a refused sign-in is worded here, by what was tried: the password if one was sent,
      // else the key. Other failures go to the general presenter.
      if (!isSshAuthFailure(said)) return presentConnectFailure(config, failure, t)
      const refusedKey = canAnswerSsh() ? 'remote.wizard.refusedKey' : 'remote.connect.refusedFromWindows'
      return {
        headline: t('remote.wizard.refused', { host: config.name }),
        detail: t(password ? 'remote.wizard.refusedPassword' : refusedKey),
        diagnostic: said,
      }
    }
    // A failure arrives in two ways, as `ok: false` with `stderr` or as a rejection, and both end
    // in `present`. Null means success.
    try {
      const { ok, stderr } = await mutateAsync({ config, ...(password && { credentials: { password } }) })
      return ok ? null : present(stderr)
    } catch (err) {
      return present(err)
    }
  })
  const settle = useEffectEvent((failure: FailurePresentation | null) => (failure ? onFailure(failure) : onSuccess()))
  useEffect(() => {
    let isCurrent = true
    void test().then((failure) => isCurrent && settle(failure))
    return () => {
      isCurrent = false
    }
  }, [attempt])
  return <LoadingStatus label={t(attempt === 1 ? 'remote.wizard.testingConnection' : 'remote.wizard.verifyingKey')} />
}
