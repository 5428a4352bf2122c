const running = new Set<string>()

/**
 * Lets an action run only once at a time for each session, whichever part of the page requests it. Answers a function
 * that ends the claim, or null when the action is running already.
 */
export function claimSessionAction(kind: 'resume' | 'adopt', sessionId: string): (() => void) | null {
  const key = `${kind}:${sessionId}`
  if (running.has(key)) return null
  running.add(key)
  return () => void running.delete(key)
}
