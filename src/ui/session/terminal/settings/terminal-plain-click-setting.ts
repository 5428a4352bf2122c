import { settings } from '#contract/settings/values.ts'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'

export const plainClickLinksKey = settings['terminal.plain-click-links'].key

/** Whether a click without a modifier key follows a link in a terminal. */
export const usePlainClickLinks = (): boolean => useSettingWithLocal(plainClickLinksKey).value === true

export function useSetPlainClickLinks(): (isOn: boolean) => void {
  const { mutate } = useSetSetting()
  return (isOn) => mutate({ key: plainClickLinksKey, value: JSON.stringify(isOn) })
}
