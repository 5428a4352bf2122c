import { isRecord } from '#common/json/read.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'

/** For questions and switches that have a setting of their own. */

/** A question that a person is asked only once. `pending` is true while the setting `key` has no answer. */
export function useOneTimeAnswer(key: string): { pending: boolean; answer: (answer: string) => void } {
  const setting = useAppSetting(key)
  const { mutate } = useSetSetting()
  return {
    // A setting that isn't loaded yet may hold an answer.
    pending: setting.loaded && !isRecord(setting.value),
    answer: (answer) => mutate({ key, value: JSON.stringify({ answer, answeredAt: new Date().toISOString() }) }),
  }
}

/** A setting of the assistant's panel that is on or off. */
export function useAskPanelFlag(key: string): [isOn: boolean, set: (isOn: boolean) => void] {
  const { value } = useAppSetting(key)
  const { mutate } = useSetSetting()
  return [value === true, (isOn) => mutate({ key, value: JSON.stringify(isOn) })]
}
