import { settings } from '#contract/settings/values.ts'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'

const richInputKey = settings['terminal.rich-input'].key

/** Whether prompts for agents in terminals are written in Orvane's own editor. */
export const useTerminalRichInput = (): boolean => useSettingWithLocal(richInputKey).value === true

export function useSetTerminalRichInput(): (isOn: boolean) => void {
  const { mutate } = useSetSetting()
  return (isOn) => mutate({ key: richInputKey, value: JSON.stringify(isOn) })
}
