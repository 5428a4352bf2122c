/** How an agent's terminal program takes its first prompt, and whether that was seen to work. */
export interface PromptRoute<Route> {
  route: Route
  qualification: 'verified' | (string & {})
}

export interface TerminalInitialPrompt<Route> extends PromptRoute<Route> {
  fallback?: PromptRoute<Route>
  /** Whether a version of the program takes the route. */
  cliVersions?: (version: string) => boolean
}

export type InitialPromptRoute<Route> =
  | { route: Route; declaredRoute: Route; fallback?: Route; unqualifiedReason?: undefined }
  | { declaredRoute: Route; unqualifiedReason: 'readiness_unverified' | 'version_unreadable'; route?: undefined }

/** Chooses the route of the first prompt. `isOpen` tells whether a route can be taken for this launch. */
export function terminalInitialPromptRoute<Route>(
  { terminalInitialPrompt }: { terminalInitialPrompt: TerminalInitialPrompt<Route> },
  isOpen: (route: Route) => boolean,
  version: string | null,
): InitialPromptRoute<Route> {
  const { route: declaredRoute, qualification, fallback: declaredFallback, cliVersions } = terminalInitialPrompt
  if (qualification !== 'verified') return { declaredRoute, unqualifiedReason: 'readiness_unverified' }

  const isUsable = declaredFallback?.qualification === 'verified' && isOpen(declaredFallback.route)
  const fallback = isUsable ? declaredFallback.route : undefined
  const takesVersion = !cliVersions || (version !== null && cliVersions(version))
  if (takesVersion && isOpen(declaredRoute)) {
    return {
      route: declaredRoute,
      declaredRoute,
      ...(fallback !== undefined && fallback !== declaredRoute && { fallback }),
    }
  }
  if (fallback !== undefined) return { route: fallback, declaredRoute }
  const isUnreadable = cliVersions && version === null
  return { declaredRoute, unqualifiedReason: isUnreadable ? 'version_unreadable' : 'readiness_unverified' }
}
