import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import type { Organisation, Whoami } from '#common/account/account.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { refreshAccountMutation } from '#ui/foundation/events/account-queries.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useAuthState, whoamiQuery } from '#ui/shell/gate/auth-state.ts'

/** Whether somebody is signed in to the maker's account. Without the maker's service nobody is. */
export const useIsSignedIn = (): boolean => useAuthState().data?.authenticated === true

export const useWhoami = () => useQuery({ ...whoamiQuery(useBackendClient()), enabled: useIsSignedIn() })

export const useRefreshAccountMutation = () => useMutation(refreshAccountMutation(useBackendClient(), useQueryClient()))

const organizationKey = 'activeOrganizationId'

/**
 * Finds the current organisation by its stored id. `repairedId` is set when the person has left the stored
 * organisation, and has to be stored in its place.
 */
export function deriveOrganization(
  whoami: Whoami | null | undefined,
  stored: string,
): { current: Organisation | null; all: Organisation[]; repairedId?: string } {
  if (!whoami) return { current: null, all: [] }
  const { organization, otherOrganizations } = whoami
  const all = organization ? [organization, ...otherOrganizations] : otherOrganizations
  const current = all.find(({ id }) => id === stored) ?? organization
  return { current, all, ...(stored !== '' && current?.id !== stored && { repairedId: current?.id ?? '' }) }
}

/** The organisation that the person works for, and all that they belong to. */
export function useCurrentOrganization(): { current: Organisation | null; all: readonly Organisation[] } {
  const { data: whoami } = useWhoami()
  const { loaded, value } = useAppSetting(organizationKey)
  const { mutate } = useSetSetting()
  const { all, current, repairedId } = deriveOrganization(whoami, typeof value === 'string' ? value : '')
  const repair = useEffectEvent((id: string) => mutate({ key: organizationKey, value: JSON.stringify(id) }))
  useEffect(() => {
    if (loaded && repairedId !== undefined) repair(repairedId)
  }, [loaded, repairedId])
  return { current, all }
}
