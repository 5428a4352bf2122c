import {
  queryOptions,
  useMutation,
  useMutationState,
  useQuery,
  useQueryClient,
  type MutationState,
} from '@tanstack/react-query'
import type { MutationResult } from '#common/agents/installs.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { outcomeMs } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'

type AccountId = string | null

/** What pages read and change of agents' programs and accounts. A read without an id asks for nothing. */

export function useAdapterBinaries(adapterId: string | undefined) {
  const { agent } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.adapterBinaries(adapterId ?? ''),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listAdapterBinaries(adapterId!),
    enabled: Boolean(adapterId),
    staleTime: 0,
    refetchOnWindowFocus: false,
  })
}

export function useAgentDefaults(adapterId: string | undefined, accountId: AccountId, repoId: string | null) {
  const { agent } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.agentDefaults(adapterId ?? '', accountId, repoId),
    queryFn: async ({ signal }) =>
      (await withAbortSignal(agent, { signal }).getAgentDefaults(adapterId!, accountId, repoId)) ?? null,
    enabled: Boolean(adapterId),
    staleTime: 0,
  })
}

/** What is removed along with an account. Always read afresh, because sessions come and go. */
export function useClaudeAccountRemovalImpact(accountId: string | undefined) {
  const { agent } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.claudeAccountRemovalImpact(accountId ?? ''),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).getClaudeAccountRemovalImpact(accountId!),
    enabled: Boolean(accountId),
    staleTime: 0,
    gcTime: 0,
  })
}

export function useAdapterAuthMethods(adapterId: string | undefined, { enabled = true } = {}) {
  const { agent } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.adapterAuthMethods(adapterId ?? ''),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).getAdapterAuthMethods(adapterId!),
    enabled: enabled && Boolean(adapterId),
    staleTime: Infinity,
  })
}

/**
 * The values that were last entered in a sign-in method's form. They are read for each sign-in, never taken from the
 * cache.
 */
export function useAdapterAuthFormValues(adapterId: string, methodId: string, accountId: AccountId, enabled: boolean) {
  const { agent } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.adapterAuthFormValues(adapterId, methodId, accountId),
    queryFn: ({ signal }) =>
      withAbortSignal(agent, { signal }).getAdapterAuthFormValues(adapterId, methodId, accountId),
    enabled,
    staleTime: 0,
    gcTime: 0,
    retry: false,
  })
}

export const adapterAuthStatusQuery = (
  { agent }: Pick<BackendClient, 'agent'>,
  adapterId: string,
  accountId: AccountId,
) =>
  queryOptions({
    queryKey: queryKeys.adapterAuthStatus(adapterId, accountId),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).getAdapterAuthStatus(adapterId, accountId),
    enabled: adapterId !== '',
  })

/** The accounts of all agents that can have several. */
export const agentAccountsQuery = ({ agent }: Pick<BackendClient, 'agent'>) =>
  queryOptions({
    queryKey: queryKeys.claudeAccounts(),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listClaudeAccounts(),
    staleTime: Infinity,
  })

/**
 * Installs an agent. That takes minutes, so the mutation has a key by which a view that opens later finds its state or
 * result.
 */
export function useInstallAdapter(adapterId: string) {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  const mutationKey = ['install-agent', adapterId]
  const { mutateAsync } = useMutation({
    mutationKey,
    gcTime: outcomeMs,
    mutationFn: (methodId: string) => agent.installAdapter(adapterId, methodId),
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.agentAdapters() }),
  })
  const last = useMutationState({
    filters: { mutationKey, exact: true },
    select: ({ state }) => state as MutationState<MutationResult>,
  }).at(-1)
  return { install: mutateAsync, last }
}

/** Adds an account to an agent. It isn't signed in yet. */
export function useAddAgentAccount() {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: (adapterId: string) => agent.createClaudeAccount(adapterId),
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.claudeAccounts() }),
    onError: (cause) => toast.error({ title: translate('composer.settings.addAccountFailed'), cause }),
  })
}
