import { queryOptions, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { cancelRead, changeCacheAtOnce } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { readSettings, type StoredSetting } from '#ui/foundation/settings/app-settings.ts'

type Settings = readonly StoredSetting[]

/** The desktop keeps them where it offers to; else they are settings of the back end. */
function onboardingHome({ app }: Pick<BackendClient, 'app'>) {
  const host = getHostBridge()?.onboarding
  if (host?.getSettings && host.setSetting) {
    return {
      queryKey: queryKeys.hostOnboardingSettings(),
      read: () => host.getSettings!(),
      write: host.setSetting.bind(host),
    }
  }
  return { queryKey: queryKeys.settings(), read: (): Promise<Settings> => readSettings(app), write: app.setSetting }
}

/** Whether somebody is a newcomer decides what a window shows first. */
export function onboardingSettingsQuery(client: Pick<BackendClient, 'app'>) {
  const { queryKey, read } = onboardingHome(client)
  return queryOptions({ queryKey, queryFn: read })
}

const toMap = (settings: Settings): ReadonlyMap<string, string> =>
  new Map(settings.map(({ key, value }) => [key, value]))

/** Stored texts by key. */
export function useOnboardingSettings() {
  const { data, isError } = useQuery({ ...onboardingSettingsQuery(useBackendClient()), select: toMap })
  return { data, isFetched: data !== undefined, isError }
}

export function useSetOnboardingSetting() {
  const queryClient = useQueryClient()
  const { queryKey, write } = onboardingHome(useBackendClient())
  return useMutation({
    mutationFn: ({ key, value }: StoredSetting) => write(key, value),
    onMutate(setting) {
      void cancelRead(queryClient, queryKey)
      const before = queryClient.getQueryData<Settings>(queryKey)
      // Before the first read, a list of this one setting would pass for all of them.
      if (before) {
        const settings = [...before.filter(({ key }) => key !== setting.key), setting]
        changeCacheAtOnce(() => queryClient.setQueryData(queryKey, settings))
      }
      return before
    },
    onError: (_err, _setting, before) => void queryClient.setQueryData(queryKey, before),
    onSettled: () => void queryClient.invalidateQueries({ queryKey }),
  })
}
