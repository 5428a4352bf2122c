/** Resolves when the page has nothing left to do: typefaces are loaded, transitions are over, and a frame was idle. */
export async function pageAtRest(): Promise<void> {
  await new Promise((resolve) => requestAnimationFrame(resolve))
  await document.fonts.ready
  const finite = document.getAnimations().filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity)
  await Promise.allSettled(finite.map(({ finished }) => finished))
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 1000 }))
}
