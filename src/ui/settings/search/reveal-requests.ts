import { useEffect, useEffectEvent } from 'react'

type RevealAnswer = (anchor: string) => boolean

const answers = new Set<RevealAnswer>()

/** Asks whoever hides an anchor, such as a closed group, to show it. Answers whether somebody did; nothing is kept for later. */
export const requestSettingsAnchorReveal = (anchor: string): boolean => [...answers].some((answer) => answer(anchor))

/** Hears of anchors that a link leads to. `handler` answers whether it has made that one appear. */
export function useSettingsAnchorRevealAnswer(handler: RevealAnswer): void {
  const answer = useEffectEvent(handler)
  useEffect(() => {
    const own: RevealAnswer = (anchor) => answer(anchor)
    answers.add(own)
    return () => void answers.delete(own)
  }, [])
}
