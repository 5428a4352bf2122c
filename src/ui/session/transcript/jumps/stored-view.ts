import { use, useMemo } from 'react'
import { PaneIdentityContext, paneStates, type PaneIdentity } from '#ui/session/view/pane-state.ts'
import { readingPlaceOf, type ReadingPlace } from '../reading/reading-place.ts'
import { createOpenStates, type OpenStates } from '../rows/open-states.ts'

/** All tool calls of a pane stand in one list, each with its session's id. */
const expandedCallsKey = 'expandedToolCalls'

/** Where the pane reads the session. Nothing where no pane remembers it. */
export function useStoredScrollPosition(sessionId: string): ReadingPlace | undefined {
  const pane = use(PaneIdentityContext)
  return useMemo(() => (pane ? readingPlaceOf(sessionId, pane) : undefined), [pane, sessionId])
}

/** The same, or the session's own place where no pane remembers one. */
export function useReadingPlace(sessionId: string): ReadingPlace {
  const own = useMemo(() => readingPlaceOf(sessionId, null), [sessionId])
  return useStoredScrollPosition(sessionId) ?? own
}

const callKey = (sessionId: string, callId: string) => JSON.stringify([sessionId, callId])

const readExpanded = (pane: PaneIdentity): readonly string[] => {
  const stored = paneStates.read(pane, expandedCallsKey)
  return Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : []
}

/** The tool calls that the person has opened in the pane. */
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
