import { useMemo } from 'react'
import {
  resolveNotificationPreferences,
  type NotificationPreferences,
} from '#common/settings/notification-preferences.ts'
import { settings } from '#contract/settings/values.ts'
import { useAppSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useNotificationSettingValues } from '#ui/foundation/settings/notification-values.ts'

export interface PageNotificationPreferences extends NotificationPreferences {
  sound: boolean
  /** Notify about the task that the person looks at, too. */
  watchedTask: boolean
  pending: boolean
}

/** What the person wants to be told of, and where. While that is not known, nothing is. */
export function useNotificationPreferences(): PageNotificationPreferences {
  const stored = useNotificationSettingValues()
  const { value: sound, loaded: isSoundKnown } = useSettingWithLocal(settings['notifications.sound'].key)
  const { value: watchedTask } = useAppSetting(settings['notifications.watched-task'].key)
  return useMemo(
    () => ({
      ...resolveNotificationPreferences(stored ?? {}, true),
      sound: sound !== false,
      watchedTask: watchedTask === true,
      pending: stored === undefined || !isSoundKnown,
    }),
    [stored, sound, isSoundKnown, watchedTask],
  )
}
