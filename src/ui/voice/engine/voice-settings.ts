import { stopBehaviors, type StopBehavior } from '#contract/settings/voice-choices.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'

export const voiceEngineKey = 'voice.engine'
export const stopBehaviorKey = 'voice.stopBehavior'
export const microphoneKey = 'voice.microphone'
export const speakerKey = 'readAloud.speaker'
const languageKey = 'voice.dictationLanguage'

/** What happens with the dictated text when the person stops speaking. */
export function useStopBehavior(): StopBehavior {
  const { value } = useSettingWithLocal(stopBehaviorKey)
  return stopBehaviors.find((behavior) => behavior === value) ?? 'insert'
}

/** `auto`, or a code of two or three letters; undefined while the setting is being read. */
export function useDictationLanguage(): string | undefined {
  const { loaded, value } = useSettingWithLocal(languageKey)
  return typeof value === 'string' ? value : loaded ? 'auto' : undefined
}
