import { usePageValue } from '#ui/foundation/page-value.ts'
import type { VoiceActivity } from '#ui/shell/attention/voice-activity.ts'
import { dictationController } from './dictation/registration.ts'

/** What this window hears and says. */
export const voiceActivity: VoiceActivity = {
  useDictation() {
    const dictation = usePageValue(dictationController)
    return dictation && { ...dictation, target: dictation.target ?? undefined }
  },
  useReadAloud: () => undefined,
}
