/** Starts the exit animations that style sheets tie to an attribute of the root, and waits for their end. Never rejects. */
export async function waitForAnimations(attribute: string, selector: string, limitMs: number, rate = 1): Promise<void> {
  const elements = [...document.querySelectorAll(selector)]
  if (elements.length === 0) return
  document.documentElement.setAttribute(attribute, '')
  const animations = elements
    .flatMap((element) => element.getAnimations())
    .filter(({ playState, effect }) => playState === 'running' && Number.isFinite(effect?.getComputedTiming().endTime))
  for (const animation of animations) animation.playbackRate *= rate

  const limit = Promise.withResolvers<void>()
  const timer = setTimeout(limit.resolve, limitMs)
  await Promise.race([Promise.allSettled(animations.map(({ finished }) => finished)), limit.promise])
  clearTimeout(timer)
}
