import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/**
 * Whether this window runs on the back end's computer. Only a local desktop window surely does: a served page may be
 * anywhere, also behind a tunnel.
 */
export const isLocalDesktopWindow = (): boolean => (getHostBridge()?.bindingKind ?? 'remote') !== 'remote'

/** The ways to sign in that work for this account in this window. */
export function offeredMethods(
  methods: readonly AuthMethodDescriptor[],
  accountId: string | null,
): AuthMethodDescriptor[] {
  const binding = isLocalDesktopWindow() ? 'local' : 'remote'
  return methods.filter(
    ({ bindings, defaultAccountOnly }) =>
      (bindings?.includes(binding) ?? true) && (accountId === null || !defaultAccountOnly),
  )
}
