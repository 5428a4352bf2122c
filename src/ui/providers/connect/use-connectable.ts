import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'
import { tokenForms } from './token-forms.ts'

/** Tells whom a personal token connects. Where there is an account service, that signs in to the public services. */
export function useConnectableByToken(): (providerId: ProviderId) => boolean {
  const { data: auth } = useAuthState()
  return (id) => tokenForms[id] !== undefined && (isSelfHostedProvider(id) || auth?.serviceConfigured === false)
}
