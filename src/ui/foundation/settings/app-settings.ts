import { queryOptions, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import { parseJson } from '#common/json/read.ts'
import { isPlainTextSetting } from '#contract/settings/plain-text.ts'
import { isLocalPreference, parsePreference } from '#contract/settings/preferences.ts'
import { cancelRead } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '../client/backend-client.ts'
import { getHostBridge } from '../host-bridge.ts'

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

/** Windows that show another machine's page keep what belongs to the device here, in place of that machine. */
const findLocalSource = () => {
  const host = getHostBridge()
  return host?.bindingKind === 'remote' ? host.preferences : undefined
}

const localSettingsKey = ['localSettings']

/** The settings of the place where this window keeps `key`, read now. */
export function readSettingsBeside(app: BackendClient['app'], key: string): Promise<readonly StoredSetting[]> {
  const local = isLocalPreference(key) ? findLocalSource() : undefined
  return local ? local.getAll() : app.getSettings()
}

export const isKeptOnDevice = (key: string): boolean => isLocalPreference(key) && findLocalSource() !== undefined

/** What this device has stored itself. `unavailable`: it should have, but could not be read. */
export function useLocalSettings<Selected>(select: (settings: readonly StoredSetting[]) => Selected) {
  const source = findLocalSource()
  const { data, isError } = useQuery({
    queryKey: localSettingsKey,
    queryFn: () => source!.getAll(),
    enabled: source !== undefined,
    select,
  })
  return { data, unavailable: isError }
}

export interface SettingState {
  /** As it is stored; missing while nothing is. */
  raw: string | undefined
  loaded: boolean
  value: unknown
  error: Error | null
}

/**
 * A setting from where this window keeps it: on this device or in its back end. With another mode than `value`
 * nothing is selected, and nothing shown anew.
 */
export function useSettingWithLocal(key: string, mode: 'value' | 'off' = 'value'): SettingState {
  const select = (settings: readonly StoredSetting[]) =>
    (mode === 'value' ? findSettingText(settings, key) : undefined) ?? null
  const app = useQuery({ ...settingsQuery(useBackendClient()), select })
  const local = useLocalSettings(select)

  return useMemo(() => {
    if (findLocalSource() && !local.unavailable && isLocalPreference(key)) {
      const raw = local.data ?? undefined
      const value = raw === undefined ? undefined : parsePreference(key, raw)?.value
      return { raw, loaded: local.data !== undefined, value, error: null }
    }
    const raw = app.data ?? undefined
    return { raw, loaded: app.data !== undefined, value: parseSettingText(key, raw), error: app.error }
  }, [key, app.data, app.error, local.data, local.unavailable])
}

/** The JSON text of a value as the back end stores it. */
function toSettingText(key: string, json: string): string {
  const value = isPlainTextSetting(key) ? parseJson(json) : undefined
  return typeof value === 'string' ? value : json
}

/**
 * Stores a setting where this window keeps it: `mutate({ key, value: JSON.stringify(…) })`. Every reader in the page sees
 * it at once.
 */
export function useSetSetting() {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const placeFor = ({ key, value: json }: StoredSetting) => {
    const local = isLocalPreference(key) ? findLocalSource() : undefined
    if (local) return { queryKey: localSettingsKey, value: json, store: () => local.set(key, json) }
    const value = toSettingText(key, json)
    return { queryKey: queryKeys.settings(), value, store: () => app.setSetting(key, value) }
  }
  return useMutation({
    mutationFn: (setting: StoredSetting) => placeFor(setting).store(),
    async onMutate(setting) {
      const { key } = setting
      const { queryKey, value } = placeFor(setting)
      // A read that began before the change would bring the old value back.
      await cancelRead(queryClient, queryKey)
      queryClient.setQueryData<StoredSetting[]>(queryKey, (settings) =>
        settings?.some((setting) => setting.key === key)
          ? settings.map((setting) => (setting.key === key ? { key, value } : setting))
          : settings && [...settings, { key, value }],
      )
    },
    onSettled: (_answer, _err, setting) => queryClient.invalidateQueries({ queryKey: placeFor(setting).queryKey }),
  })
}

/** A setting that is one of `choices`; anything else that is stored counts as `fallback`. */
export function useChoiceSetting<const Choice extends string | number | boolean | null>(
  key: string,
  choices: readonly Choice[],
  fallback: NoInfer<Choice>,
): [choice: Choice, choose: (choice: Choice) => void] {
  const { value } = useSettingWithLocal(key)
  const { mutate } = useSetSetting()
  return [
    choices.find((choice) => choice === value) ?? fallback,
    (choice) => mutate({ key, value: JSON.stringify(choice) }),
  ]
}
