/*
 * Signs an agent in by copying a login through the desktop's host bridge, without running a
 * sign-in program. The bridge function is looked up, called as a mutation, and its error decoded
 * into a code, which picks both the text shown and what the main button does next. A refusal
 * because of a newer login makes the button overwrite, so replacing always takes a second press.
 */
import { useMutation } from '@tanstack/react-query'
import { CodedError, decodeErrorText } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AuthStepFooter, SignInFailureDetails } from './sign-in-parts.tsx'
import styles from './sign-in.module.css'
import type { SignInStepProps } from './step.ts'

/** The desktop's own login of this agent, which it can copy to the machine that its window shows. */
export function findDesktopLogin(adapterId: string) {
  const host = getHostBridge()
  // Undefined for any other adapter, without a bridge, for a bridge that isn't remote, and for one
  // that lacks the function.
  return adapterId === 'codex' && host?.bindingKind === 'remote' ? host.remote?.importCodexLogin : undefined
}

/**
 * Codes that have a text of their own. An error with any other code, or with none, shows its own
 * message.
 */
const explained = {
  declined: 'agentSignIn.desktop.declined',
  'consent-cooldown': 'agentSignIn.desktop.cooldown',
  'no-login': 'agentSignIn.desktop.noLogin',
  'remote-cache-newer': 'agentSignIn.desktop.newer',
} as const

/**
 * Asks for own keys, so a code such as 'toString' isn't taken for an entry of the table.
 */
const isExplained = (code: string | undefined): code is keyof typeof explained =>
  code !== undefined && Object.hasOwn(explained, code)

/** Signs in with the login of the computer in front of the person, which asks them itself. */
export function DesktopLoginStep({ target, onBack, onSignedIn }: Omit<SignInStepProps, 'method'>) {
  const { adapterId, adapterName: name, accountId } = target
  const t = useTranslation()
  const copy = useMutation({
    mutationFn: async (forceOverwrite: boolean) => {
      // Without an account the key is left out altogether: spreading false adds nothing.
      const options = { forceOverwrite, ...(accountId !== null && { accountId }) }
      await findDesktopLogin(adapterId)?.(options).catch((err: unknown) => {
        // Decoding has to happen before the error reaches the mutation, because the code below is
        // read from a CodedError alone.
        throw decodeErrorText(errorMessage(err))
      })
    },
    onSuccess: onSignedIn,
  })
  const code = copy.error instanceof CodedError ? copy.error.code : undefined
  // The first press sends forceOverwrite false. Only while the last failure is
  // 'remote-cache-newer' does the next press send true.
  const isNewer = code === 'remote-cache-newer'
  return (
    <>
      <div className={styles.group}>
        <p>{t('agentSignIn.desktop.explanation', { name })}</p>
        {copy.isPending && <LoadingStatus label={t('agentSignIn.desktop.waiting')} />}
        {copy.error && (
          <SignInFailureDetails message={isExplained(code) ? t(explained[code], { name }) : copy.error.message} />
        )}
      </div>
      <AuthStepFooter
        onBack={onBack}
        busy={copy.isPending}
        autoFocusPrimary
        primaryLabel={t(isNewer ? 'agentSignIn.desktop.replace' : 'agentSignIn.desktop.copy')}
        primaryOnClick={() => copy.mutate(isNewer)}
      />
    </>
  )
}
