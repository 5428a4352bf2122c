import { queryOptions, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { parseJson } from '#common/json/read.ts'
import { isPlainTextSetting } from '#contract/settings/plain-text.ts'
import { cancelRead } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '../client/backend-client.ts'

/** As the back end stores it: JSON text, but for the few settings that are plain text. */
export interface StoredSetting {
  key: string
  value: string
}

export const settingsQuery = (client: Pick<BackendClient, 'app'>) =>
  queryOptions({ queryKey: queryKeys.settings(), queryFn: () => client.app.getSettings() })

export const findSettingText = (settings: readonly StoredSetting[], key: string): string | undefined =>
  settings.find((setting) => setting.key === key)?.value

/** Nothing when the setting is unset, or is no text of ours. */
export function parseSettingText(key: string, text: string | undefined): unknown {
  if (text === undefined) return undefined
  return isPlainTextSetting(key) ? text : parseJson(text)
}

/** One setting as it stands now. `value` is missing while nothing is stored, and `loaded` false until that is known. */
export function useAppSetting(key: string): { loaded: false; value?: undefined } | { loaded: true; value?: unknown } {
  const { data } = useQuery({
    ...settingsQuery(useBackendClient()),
    select: (settings) => ({ value: parseSettingText(key, findSettingText(settings, key)) }),
  })
  return data ? { loaded: true, value: data.value } : { loaded: false }
}

/** Stores a setting: `mutate({ key, value: JSON.stringify(…) })`. Every reader in the page sees it at once. */
export function useSetSetting() {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const show = ({ key, value }: StoredSetting) =>
    queryClient.setQueryData<StoredSetting[]>(queryKeys.settings(), (settings) =>
      settings?.some((setting) => setting.key === key)
        ? settings.map((setting) => (setting.key === key ? { key, value } : setting))
        : settings && [...settings, { key, value }],
    )
  return useMutation({
    mutationFn: ({ key, value }: StoredSetting) => client.app.setSetting(key, value),
    async onMutate(setting) {
      // A read that began before the change would bring the old value back.
      await cancelRead(queryClient, queryKeys.settings())
      show(setting)
    },
    onSettled: () => queryClient.invalidateQueries({ queryKey: queryKeys.settings() }),
  })
}

/** A setting that is one of `choices`; anything else that is stored counts as `fallback`. */
export function useChoiceSetting<const Choice extends string | number | boolean | null>(
  key: string,
  choices: readonly Choice[],
  fallback: NoInfer<Choice>,
): [choice: Choice, choose: (choice: Choice) => void] {
  const { value } = useAppSetting(key)
  const { mutate } = useSetSetting()
  return [
    choices.find((choice) => choice === value) ?? fallback,
    (choice) => mutate({ key, value: JSON.stringify(choice) }),
  ]
}
