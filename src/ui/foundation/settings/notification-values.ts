/*
 * Derives the notification switches from the stored settings, as a selection on the settings
 * query.
 */
import { useQuery } from '@tanstack/react-query'
import { readNotificationSwitches } from '#common/settings/notification-preferences.ts'
import { useBackendClient } from '../client/backend-client.ts'
import { findSettingText, parseSettingText, settingsQuery, type StoredSetting } from './app-settings.ts'

/**
 * Stands outside the hook to stay the same function, so react-query need not select again while
 * the data is unchanged.
 */
const select = (settings: readonly StoredSetting[]) =>
  readNotificationSwitches((key) => parseSettingText(key, findSettingText(settings, key)))

/** What `resolveNotificationPreferences` takes; missing until the settings are read. */
export const useNotificationSettingValues = (): Record<string, boolean> | undefined =>
  useQuery({ ...settingsQuery(useBackendClient()), select }).data
