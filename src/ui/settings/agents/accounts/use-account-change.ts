/*
 * Runs a change against the back end's agent API, then reloads the accounts, or shows the error's
 * message as a toast.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'

/** A change of an account that the back end may refuse. */
export function useAccountChange() {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: (change: (agent: BackendClient['agent']) => Promise<unknown>) => change(client.agent),
    // Returning the promise keeps `isPending` true until the reload ends, and a caller's own
    // `onSuccess` runs after that.
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.claudeAccounts() }),
    onError: ({ message }) => toast.error({ title: message }),
  })
}
