/*
 * Offers the window's dictation and reading aloud in the shape that the shell's `VoiceActivity`
 * asks for. Both members are hooks, so they must be called under React's rules for hooks.
 */
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { VoiceActivity } from '#ui/shell/attention/voice-activity.ts'
import { dictationController } from './dictation/registration.ts'
import { nowReading } from './read-aloud/now-reading.ts'

/** The dictation and the reading of this window. */
export const voiceActivity: VoiceActivity = {
  useDictation() {
    const dictation = usePageValue(dictationController)
    // A target of null becomes undefined; without a dictation, the empty value passes through.
    return dictation && { ...dictation, target: dictation.target ?? undefined }
  },
  useReadAloud() {
    const t = useTranslation()
    const reading = usePageValue(nowReading)
    if (!reading) return undefined
    return { status: t(reading.isHeard ? 'chat.readAloud.status' : 'chat.readAloud.preparing'), stop: reading.stop }
  },
}
