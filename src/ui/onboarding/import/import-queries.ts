import { queryOptions, useMutation, useQueries, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import { newerImportRun, type ImportRequest, type ImportRun } from '#common/onboarding/import.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

type Client = Pick<BackendClient, 'app'>

const workspacesQuery = ({ app }: Client, sourceId: string) =>
  queryOptions({
    queryKey: queryKeys.importWorkspaces(sourceId),
    queryFn: () => app.listImportWorkspaces(sourceId),
  })

/** The apps that are here, and how much of each can be imported, in the same order. */
export function useImportSources() {
  const { app } = useBackendClient()
  const sources = useQuery({
    queryKey: queryKeys.importSources(),
    queryFn: () => app.listImportSources(),
  })
  const counts = useQueries({
    queries: (sources.data ?? []).map(({ id }) => ({
      queryKey: queryKeys.importableCount(id),
      queryFn: () => app.countImportable(id),
    })),
  })
  return { sources, counts }
}

export function useImportWorkspaces(sourceId: string | null, options: { staleTime?: number } = {}) {
  return useQuery({ ...workspacesQuery(useBackendClient(), sourceId ?? ''), ...options, enabled: sourceId !== null })
}

/** Reads the workspaces of every app that has some, so that choosing one shows them at once. */
export function usePrefetchImportWorkspaces(enabled: boolean): void {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { sources, counts } = useImportSources()
  const withSome = (sources.data ?? []).filter((_, at) => (counts[at]?.data ?? 0) > 0).map(({ id }) => id)
  const prefetch = useEffectEvent(() => {
    for (const id of withSome) void queryClient.prefetchQuery(workspacesQuery(client, id))
  })
  const names = JSON.stringify(withSome)
  useEffect(() => {
    if (enabled) prefetch()
  }, [enabled, names])
}

export function useImportRun() {
  const { app } = useBackendClient()
  return useQuery({ queryKey: queryKeys.importRun(), queryFn: () => app.getImportRun(), staleTime: Infinity })
}

/** Tells of a failure itself, as the dialog that starts a run is closed at once. */
export function useStartImportRun() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: (request: ImportRequest) => app.startImportRun(request),
    onSuccess: (run) =>
      void queryClient.setQueryData<ImportRun | null>(queryKeys.importRun(), (known) => newerImportRun(known, run)),
    onError: (cause) => void toast.error({ title: t('importApps.startError'), cause }),
  })
}
