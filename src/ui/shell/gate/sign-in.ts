import { useMutation, useQueryClient } from '@tanstack/react-query'
import { loopbackRedirect } from '#common/account/auth-state.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { isOnBackEndsComputer } from '#ui/foundation/back-end-machine.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

export type SignInMode = 'login' | 'register'

/** The sign-in that goes on in the browser, whether a button or a command began it. */
export const signInHandOff = createPageValue<{ url: string } | { error: string } | null>(null)

export const openSignInPage = (url: string): void => void window.open(url, '_blank', 'noopener')

export function useSignIn() {
  const { app } = useBackendClient()
  return useMutation({
    // A browser elsewhere can't reach the back end's loopback address; the person brings the code by hand then.
    mutationFn: (mode: SignInMode) => app.getLoginUrl(isOnBackEndsComputer() ? loopbackRedirect : null, mode),
    onSuccess(url) {
      signInHandOff.set({ url })
      openSignInPage(url)
    },
    onError: (err) => signInHandOff.set({ error: errorMessage(err) }),
  })
}

export function useSignOut() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: () => app.logout(),
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.authState() }),
    onError: (err) => void toast.error({ title: t('auth.signIn.signOutFailed'), cause: err }),
  })
}
