/*
 * Reads the reading settings through one shared hook: some are returned to the caller as flags,
 * while the width goes into a CSS variable on the root element.
 */
import { useEffect } from 'react'
import { autoscrollModes, transcriptWidths } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'

/** The person's settings for reading conversations. */
export function useReadingPreferences(): { followsAnswer: boolean; remembersPosition: boolean } {
  const [autoscroll] = useChoiceSetting(settings['transcript.autoscroll'].key, autoscrollModes, 'end')
  const [remembersPosition] = useChoiceSetting(settings['transcript.remember-position'].key, [true, false], true)
  // Another autoscroll mode than 'end' gives false here.
  return { followsAnswer: autoscroll === 'end', remembersPosition }
}

/**
 * Narrow has no value, so choosing it after wide removes the inline 64rem and leaves the width to
 * the stylesheets.
 */
const maxWidthOf = { narrow: undefined, wide: '64rem', full: '100%' } as const

/** Applies the person's width for conversations to transcripts, prompts and notes. */
export function useTranscriptWidth(): void {
  const [width] = useChoiceSetting(settings['transcript.width'].key, transcriptWidths, 'narrow')
  useEffect(() => {
    const { style } = document.documentElement
    const maxWidth = maxWidthOf[width]
    if (maxWidth) style.setProperty('--conversation-max-width', maxWidth)
    else style.removeProperty('--conversation-max-width')
  }, [width])
}
