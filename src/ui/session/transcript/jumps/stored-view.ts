import { use, useMemo } from 'react'
import { PaneIdentityContext, paneStates, type PaneIdentity } from '#ui/session/view/pane-state.ts'
import { readingPlaceOf, type ReadingPlace } from '../reading/reading-place.ts'
import { createOpenStates, type OpenStates } from '../rows/open-states.ts'

/**
 * The key of a pane's opened tool calls. Each is stored with its session's id, because a pane can show several
 * sessions.
 */
const expandedCallsKey = 'expandedToolCalls'

/** The reading place that this pane remembers for a session; undefined where no pane remembers any. */
export function useStoredScrollPosition(sessionId: string): ReadingPlace | undefined {
  const pane = use(PaneIdentityContext)
  return useMemo(() => (pane ? readingPlaceOf(sessionId, pane) : undefined), [pane, sessionId])
}

/** The pane's reading place, or else the one of the session. */
export function useReadingPlace(sessionId: string): ReadingPlace {
  const own = useMemo(() => readingPlaceOf(sessionId, null), [sessionId])
  return useStoredScrollPosition(sessionId) ?? own
}

const callKey = (sessionId: string, callId: string) => JSON.stringify([sessionId, callId])

const readExpanded = (pane: PaneIdentity): readonly string[] => {
  const stored = paneStates.read(pane, expandedCallsKey)
  return Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : []
}

/** The tool calls that the person has opened in this pane. */
export function useStoredToolCallExpansion(sessionId: string): OpenStates | undefined {
  const pane = use(PaneIdentityContext)
  return useMemo(() => {
    if (!pane) return undefined
    const states = createOpenStates()
    for (const key of readExpanded(pane)) {
      const [ofSession, callId] = JSON.parse(key) as [string, string]
      if (ofSession === sessionId) states.set(callId, true)
    }
    return {
      ...states,
      set(callId, open) {
        if (states.isOpen(callId) === open) return
        states.set(callId, open)
        const key = callKey(sessionId, callId)
        const others = readExpanded(pane).filter((each) => each !== key)
        paneStates.write(pane, expandedCallsKey, open ? [...others, key] : others)
      },
    }
  }, [pane, sessionId])
}
