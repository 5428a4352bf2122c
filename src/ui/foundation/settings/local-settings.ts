import { useQuery } from '@tanstack/react-query'
import { isLocalPreference, parsePreference } from '#contract/settings/preferences.ts'
import { useBackendClient } from '../client/backend-client.ts'
import { getHostBridge } from '../host-bridge.ts'
import { findSettingText, parseSettingText, settingsQuery, type StoredSetting } from './app-settings.ts'

/** Windows that show another machine's page keep what belongs to the device here, in place of that machine. */
const findLocalSource = () => {
  const host = getHostBridge()
  return host?.bindingKind === 'remote' ? host.preferences : undefined
}

/** What this device has stored itself. `unavailable`: it should have, but could not be read. */
export function useLocalSettings<Selected>(select: (settings: readonly StoredSetting[]) => Selected) {
  const source = findLocalSource()
  const { data, isError } = useQuery({
    queryKey: ['localSettings'],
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

/** A setting from where this window keeps it. With another mode than `value` nothing is selected, and nothing shown anew. */
export function useSettingWithLocal(key: string, mode: 'value' | 'off'): SettingState {
  const select = (settings: readonly StoredSetting[]) =>
    (mode === 'value' ? findSettingText(settings, key) : undefined) ?? null
  const app = useQuery({ ...settingsQuery(useBackendClient()), select })
  const local = useLocalSettings(select)

  if (findLocalSource() && !local.unavailable && isLocalPreference(key)) {
    const raw = local.data ?? undefined
    const value = raw === undefined ? undefined : parsePreference(key, raw)?.value
    return { raw, loaded: local.data !== undefined, value, error: null }
  }
  const raw = app.data ?? undefined
  return { raw, loaded: app.data !== undefined, value: parseSettingText(key, raw), error: app.error }
}
