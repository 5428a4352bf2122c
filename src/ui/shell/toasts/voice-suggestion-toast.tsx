import { useEffect, useEffectEvent } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'

export interface VoiceSuggestionToastProps {
  /** Hears of new words that dictation has learnt. Answers the function that stops it. */
  subscribe: (listener: () => void) => () => void
  /** Opens the settings where the words are reviewed. */
  openReview: () => void
}

/** Draws nothing itself; a newer announcement takes the place of the one on screen. */
export function VoiceSuggestionToast({ subscribe, openReview }: VoiceSuggestionToastProps) {
  const t = useTranslation()
  const announce = useEffectEvent(() => {
    toast.info({
      id: 'voice-suggestions',
      title: t('chat.voice.suggestedTitle'),
      message: t('chat.voice.suggestedReview'),
      actions: [{ label: t('chat.voice.suggestedOpen'), effect: 'leaves', onClick: openReview }],
    })
  })
  useEffect(() => subscribe(() => announce()), [subscribe])
  return null
}
