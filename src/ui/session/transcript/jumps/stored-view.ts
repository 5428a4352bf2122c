import { use, useMemo } from 'react'
import { recordOf, textOf } from '#common/json/read.ts'
import { PaneIdentityContext, paneStates, type PaneIdentity } from '#ui/session/view/pane-state.ts'
import type { PositionMemory } from '../rows/list/transcript-scroller.ts'
import type { ScrollPosition } from '../rows/list/scroll-view.ts'
import { createOpenStates, type OpenStates } from '../rows/open-states.ts'

const positionKey = (sessionId: string) => `scroll:${sessionId}`
/** All tool calls of a pane stand in one list, each with its session's id. */
const expandedCallsKey = 'expandedToolCalls'

/** Where the pane was scrolled to when it last showed the session. Nothing where no pane remembers it. */
export function useStoredScrollPosition(sessionId: string): PositionMemory | undefined {
  const pane = use(PaneIdentityContext)
  return useMemo(() => {
    if (!pane) return undefined
    const key = positionKey(sessionId)
    return {
      key: [pane.viewId, pane.itemId, sessionId].join('\n'),
      read: () => parsePosition(paneStates.read(pane, key)),
      write: (position) =>
        paneStates.write(
          pane,
          key,
          position === 'end' ? { end: true } : { anchor: position.rowId, offset: position.viewOffset },
        ),
    }
  }, [pane, sessionId])
}

function parsePosition(stored: unknown): ScrollPosition | null {
  const { end, anchor, offset } = recordOf(stored) ?? {}
  if (end === true) return 'end'
  const rowId = textOf(anchor)
  return rowId !== undefined && typeof offset === 'number' ? { rowId, viewOffset: offset } : null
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
