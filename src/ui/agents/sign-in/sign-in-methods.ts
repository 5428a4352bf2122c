import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** Only a desktop window is known to be: a served page may be anywhere, also behind a tunnel to this computer. */
export const isOnBackEndsComputer = (): boolean => (getHostBridge()?.bindingKind ?? 'remote') !== 'remote'

/** The ways to sign in that work for this account in this window. */
export function offeredMethods(
  methods: readonly AuthMethodDescriptor[],
  accountId: string | null,
): AuthMethodDescriptor[] {
  const binding = isOnBackEndsComputer() ? 'local' : 'remote'
  return methods.filter(
    ({ bindings, defaultAccountOnly }) =>
      (bindings?.includes(binding) ?? true) && (accountId === null || !defaultAccountOnly),
  )
}
