import {
  queryOptions,
  useMutation,
  useQuery,
  useQueryClient,
  type QueryClient,
  type QueryKey,
} from '@tanstack/react-query'
import { useMemo } from 'react'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { parseJson } from '#common/json/read.ts'
import { isPlainTextSetting } from '#contract/settings/plain-text.ts'
import { isLocalPreference, parsePreference } from '#contract/settings/preferences.ts'
import { cancelRead, changeCacheAtOnce } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '../client/backend-client.ts'
import { ListenerSet } from '../client/event-hub.ts'
import { getHostBridge } from '../host-bridge.ts'

/** As the back end stores it: JSON text, but for the few settings that are plain text. */
export interface StoredSetting {
  key: string
  value: string
}

/** The newest change of each setting, until it is stored: a read of that time may bring what was there before. */
const unstored = new Map<string, { key: string; text: string | undefined; queryKey: QueryKey }>()

/** `home` is the key of the read that brought the settings. */
function withUnstored([home]: QueryKey, stored: readonly StoredSetting[]): StoredSetting[] {
  const changes = [...unstored.values()].filter(({ queryKey }) => queryKey[0] === home)
  return [
    ...stored.filter(({ key }) => !changes.some((change) => change.key === key)),
    ...changes.flatMap(({ key, text }) => (text === undefined ? [] : [{ key, value: text }])),
  ]
}

/** The back end's settings as they are now, and as this page is about to change them. */
export const readSettings = async (app: BackendClient['app']): Promise<StoredSetting[]> =>
  withUnstored(queryKeys.settings(), await app.getSettings())

export const settingsQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({ queryKey: queryKeys.settings(), queryFn: () => readSettings(app) })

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

/** Another window may change what belongs to the device. */
export const followLocalSettings = (queryClient: QueryClient): (() => void) | undefined =>
  findLocalSource()?.onChanged?.(() => void queryClient.invalidateQueries({ queryKey: localSettingsKey }))

/** As `parseSettingText`, for what this device keeps: all of it is JSON text. */
const parseLocalText = (key: string, text: string | undefined): unknown =>
  text === undefined ? undefined : parsePreference(key, text)?.value

/** Reads the settings where this window keeps `key`, and answers what gives the value of each as it stands now. */
export async function readSettingsBeside(app: BackendClient['app'], key: string): Promise<(each: string) => unknown> {
  const local = isLocalPreference(key) ? findLocalSource() : undefined
  const settings = local ? withUnstored(localSettingsKey, await local.getAll()) : await readSettings(app)
  const parse = local ? parseLocalText : parseSettingText
  return (each) => parse(each, findSettingText(settings, each))
}

export const isKeptOnDevice = (key: string): boolean => isLocalPreference(key) && findLocalSource() !== undefined

/** What this device has stored itself. `unavailable`: it should have, but could not be read. */
export function useLocalSettings<Selected>(select: (settings: readonly StoredSetting[]) => Selected) {
  const source = findLocalSource()
  const { data, isError } = useQuery({
    queryKey: localSettingsKey,
    queryFn: async () => withUnstored(localSettingsKey, await source!.getAll()),
    enabled: source !== undefined,
    select,
  })
  return { data, unavailable: isError }
}

interface KnownSettings {
  client: Pick<BackendClient, 'app'>
  queryClient: QueryClient
}

export interface SettingState {
  /** The value as it is stored; missing while nothing is. */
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
      return { raw, loaded: local.data !== undefined, value: parseLocalText(key, raw), error: null }
    }
    const raw = app.data ?? undefined
    return { raw, loaded: app.data !== undefined, value: parseSettingText(key, raw), error: app.error }
  }, [key, app.data, app.error, local.data, local.unavailable])
}

/** A setting as this page knows it, from where this window keeps it; missing while nothing is stored or read. */
export function readKnownSetting({ client, queryClient }: KnownSettings, key: string): unknown {
  if (isKeptOnDevice(key) && queryClient.getQueryState(localSettingsKey)?.status !== 'error') {
    return parseLocalText(key, findSettingText(queryClient.getQueryData<StoredSetting[]>(localSettingsKey) ?? [], key))
  }
  return parseSettingText(key, findSettingText(queryClient.getQueryData(settingsQuery(client).queryKey) ?? [], key))
}

/** The JSON text of a value as the back end stores it. */
function toSettingText(key: string, json: string): string {
  const value = isPlainTextSetting(key) ? parseJson(json) : undefined
  return typeof value === 'string' ? value : json
}

/** A change of a setting on its way to where it is kept. */
export interface SettingWrite {
  key: string
  done: Promise<unknown>
}

/** Hears of every change that this page makes, so that controls can show how it went. */
export const settingWrites = new ListenerSet<SettingWrite>()

/** Requests may overtake one another, and the last choice counts. */
const writeQueue = createKeyedQueue()

/** Without a value, the setting goes back to its default. */
interface SettingChange {
  key: string
  json?: string
}

function useSettingChange<Argument>(toChange: (argument: Argument) => SettingChange) {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const placeFor = ({ key, json }: SettingChange) => {
    const local = isLocalPreference(key) ? findLocalSource() : undefined
    if (local) {
      const store = async () => (json === undefined ? local.clear?.(key) : local.set(key, json))
      return { key, queryKey: localSettingsKey, text: json, store }
    }
    const text = json === undefined ? undefined : toSettingText(key, json)
    const store = () => (text === undefined ? app.clearSetting(key) : app.setSetting(key, text))
    return { key, queryKey: queryKeys.settings(), text, store }
  }
  /** Answers what was there before. */
  const show = ({ key, queryKey }: ReturnType<typeof placeFor>, text: string | undefined) => {
    const before = queryClient.getQueryData<StoredSetting[]>(queryKey)
    if (!before) return undefined
    const others = before.filter((setting) => setting.key !== key)
    const settings = text === undefined ? others : [...others, { key, value: text }]
    changeCacheAtOnce(() => queryClient.setQueryData(queryKey, settings))
    return findSettingText(before, key)
  }
  return useMutation({
    mutationFn(argument: Argument) {
      const place = placeFor(toChange(argument))
      const { key, store } = place
      unstored.set(key, place)
      const done = writeQueue.run(key, store).finally(() => unstored.get(key) === place && unstored.delete(key))
      settingWrites.call({ key, done })
      return done
    },
    onMutate(argument) {
      const place = placeFor(toChange(argument))
      // A read that began before the change would bring the old value back.
      void cancelRead(queryClient, place.queryKey)
      return { before: show(place, place.text) }
    },
    onError(_err, argument, shown) {
      const place = placeFor(toChange(argument))
      const now = findSettingText(queryClient.getQueryData<StoredSetting[]>(place.queryKey) ?? [], place.key)
      // Another change since then is not this one's to take back.
      if (shown && now === place.text) show(place, shown.before)
    },
    onSettled: (_answer, _err, argument) =>
      queryClient.invalidateQueries({ queryKey: placeFor(toChange(argument)).queryKey }),
  })
}

/**
 * Stores a setting where this window keeps it: `mutate({ key, value: JSON.stringify(…) })`. Every reader in the page sees
 * it at once.
 */
export const useSetSetting = () =>
  useSettingChange(({ key, value }: StoredSetting): SettingChange => ({ key, json: value }))

/** Each change begins with what the one before has stored. */
const sharedChanges = createKeyedQueue()

interface SharedChange {
  key: string
  /** From what is stored to what is to be. When it answers what it was given, nothing is stored. */
  change: (stored: unknown) => unknown
}

/**
 * Changes a part of a setting that several windows share, such as one entry of a list. The page's own copy won't do for
 * that: another window may have changed it since.
 */
export function useChangeSharedSetting() {
  const { app } = useBackendClient()
  const { mutateAsync: store } = useSetSetting()
  return useMutation({
    mutationFn: ({ key, change }: SharedChange) =>
      sharedChanges.run(key, async () => {
        const reading = readSettingsBeside(app, key)
        // For the person, that is a change that could not be stored.
        reading.catch(() => settingWrites.call({ key, done: reading }))
        const before = (await reading)(key)
        const after = change(before)
        if (after !== before) await store({ key, value: JSON.stringify(after) })
      }),
  })
}

/** Brings a setting's default back: `mutate(key)`. */
export const useClearSetting = () => useSettingChange((key: string): SettingChange => ({ key }))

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
