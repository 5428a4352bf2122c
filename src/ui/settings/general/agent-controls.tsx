/*
 * Renders switches for single settings. The one for keeping the machine awake also asks the
 * backend for the present status and shows it beneath the help text, but only while the setting is
 * on.
 */
import { useQuery } from '@tanstack/react-query'
import { settings } from '#contract/settings/values.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingSwitch } from '#ui/components/settings/setting-controls.tsx'

/** The switch, and what keeps the machine awake at the moment, or hinders it. */
export function KeepMachineAwakeControl() {
  const t = useTranslation()
  const { app } = useBackendClient()
  // Only a stored false counts as off; a value that is missing counts as on.
  const isOn = useSettingWithLocal(settings['general.keep-machine-awake'].key).value !== false
  const { data: status } = useQuery({
    queryKey: queryKeys.sleepBlockingStatus(),
    queryFn: () => app.getSleepBlockingStatus(),
    enabled: isOn,
  })
  // `isOn` is asked again here because a disabled query still hands out its cached status, which
  // would otherwise stay visible after switching off.
  const now = isOn && status ? t(`settings.sleepBlocking.status.${status.state}`) : undefined
  return (
    <SettingSwitch
      settingId="general.keep-machine-awake"
      description={
        <>
          {t('settings.sleepBlocking.help')}
          {now && (
            <span role="status" style={{ display: 'block' }}>
              {now}
            </span>
          )}
        </>
      }
    />
  )
}

export const ExternalSessionsControl = () => <SettingSwitch settingId="agents.external-sessions" />
