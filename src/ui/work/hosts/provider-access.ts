import { hasAccess } from '#common/account/auth-state.ts'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'

/**
 * Whether git hosts and trackers may be asked. Without the maker's account service they always may; undefined until
 * that is known.
 */
export function useProviderAccess(): boolean | undefined {
  const { data: auth } = useAuthState()
  return auth && hasAccess(auth)
}

/** The `enabled` option for queries that ask a git host or tracker. */
export const useEnabledWithAccess = (enabled = true): boolean => useProviderAccess() === true && enabled
