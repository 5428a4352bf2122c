import { useEffect } from 'react'
import { autoscrollModes, transcriptWidths } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'

/** How the person wants to read. */
export function useReadingPreferences(): { followsAnswer: boolean; remembersPosition: boolean } {
  const [autoscroll] = useChoiceSetting(settings['transcript.autoscroll'].key, autoscrollModes, 'end')
  const [remembersPosition] = useChoiceSetting(settings['transcript.remember-position'].key, [true, false], true)
  return { followsAnswer: autoscroll === 'end', remembersPosition }
}

const maxWidthOf = { narrow: undefined, wide: '64rem', full: '100%' } as const

/** Transcripts, prompts and notes of the page share one width. */
export function useTranscriptWidth(): void {
  const [width] = useChoiceSetting(settings['transcript.width'].key, transcriptWidths, 'narrow')
  useEffect(() => {
    const { style } = document.documentElement
    const maxWidth = maxWidthOf[width]
    if (maxWidth) style.setProperty('--conversation-max-width', maxWidth)
    else style.removeProperty('--conversation-max-width')
  }, [width])
}
