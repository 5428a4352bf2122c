import { useMutation, useQueryClient } from '@tanstack/react-query'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** The back end changes the stored actions itself, so that two windows don't undo each other's edits. */
export function useActionChange() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: (change: (client: BackendClient['app']) => Promise<unknown>) => change(app),
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.settings() }),
    onError: (cause) => toast.error({ title: t('settings.actions.failed'), cause }),
  })
}
