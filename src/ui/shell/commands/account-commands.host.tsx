/*
 * Binds the sign-in, create-account and sign-out commands to their mutations, each enabled by the
 * current auth state. It uses the command bus directly, without the conditions that
 * `useAppCommand` adds.
 */
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'
import { useSignIn, useSignOut } from '#ui/shell/gate/sign-in.ts'

function AccountCommands() {
  const bus = useCommandBus()
  const { data: auth } = useAuthState()
  const signIn = useSignIn()
  const signOut = useSignOut()
  // While the auth state is still unknown, this is false and so is the sign-out condition, which
  // leaves all three commands disabled.
  const signedOut = { enabled: auth?.serviceConfigured === true && !auth.authenticated }
  useZoneCommand(bus, 'sign-in', () => signIn.mutate('login'), signedOut)
  useZoneCommand(bus, 'create-account', () => signIn.mutate('register'), signedOut)
  useZoneCommand(bus, 'sign-out', () => signOut.mutate(), { enabled: auth?.authenticated === true })
  return null
}

export default { windows: ['main'], gates: 'outside', Component: AccountCommands } satisfies HostSlot
