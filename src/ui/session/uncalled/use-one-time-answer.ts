import { isRecord } from '#common/json/read.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'

/** A question that a person is asked only once. `pending` is true while the setting `key` has no answer. */
export function useOneTimeAnswer(key: string): { pending: boolean; answer: (answer: string) => void } {
  const setting = useAppSetting(key)
  const { mutate } = useSetSetting()
  return {
    // Not known yet is no reason to ask.
    pending: setting.loaded && !isRecord(setting.value),
    answer: (answer) => mutate({ key, value: JSON.stringify({ answer, answeredAt: new Date().toISOString() }) }),
  }
}
