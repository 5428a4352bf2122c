const running = new Set<string>()

/**
 * Lets one action of a kind run per session, wherever in the page it was asked for. Answers the function that ends the
 * claim, or null when the action runs already.
 */
export function claimSessionAction(kind: 'resume' | 'adopt', sessionId: string): (() => void) | null {
  const key = `${kind}:${sessionId}`
  if (running.has(key)) return null
  running.add(key)
  return () => void running.delete(key)
}
