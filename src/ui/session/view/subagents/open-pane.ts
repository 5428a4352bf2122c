import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** The open subagent pane of each session, as the tool call that started the subagent. */
const openPanes = new Map<string, string>()
const changed = new ListenerSet<void>()

export const openSubagentPane = {
  get: (sessionId: string): string | null => openPanes.get(sessionId) ?? null,
  set(sessionId: string, toolCallId: string | null): void {
    if (toolCallId === null) openPanes.delete(sessionId)
    else openPanes.set(sessionId, toolCallId)
    changed.call()
  },
}

export const useOpenSubagentPane = (sessionId: string): string | null =>
  useSyncExternalStore(changed.add, () => openSubagentPane.get(sessionId))

export interface SubagentPaneController {
  paneApi: { openToolCallId: string | null; open: (toolCallId: string) => void }
  closePane: () => void
  /** Grows each time a pane is opened. */
  openSignal: number
  /** Answers true to the first caller after an opening, which then takes the focus. */
  claimOpenSignal: (signal: number) => boolean
  /** Sets what gets the focus when the element that had it before is gone. */
  registerComposerFocus: (focus: () => void) => void
}

/** Opens and closes the pane of a subagent. Closing it returns the focus to where it was. */
export function useSubagentPane(
  sessionId: string,
  openToolCallId: string | null,
  isOpen: boolean,
): SubagentPaneController {
  const [openSignal, setOpenSignal] = useState(0)
  const claimed = useRef(0)
  const opener = useRef<Element | null>(null)
  const wasClosedByPerson = useRef(false)
  const focusComposer = useRef(() => {})

  const open = useCallback(
    (toolCallId: string) => {
      opener.current = document.activeElement
      wasClosedByPerson.current = false
      openSubagentPane.set(sessionId, toolCallId)
      setOpenSignal((signal) => signal + 1)
    },
    [sessionId],
  )
  const wasOpen = useRef(isOpen)
  useEffect(() => {
    const hasClosed = wasOpen.current && !isOpen
    wasOpen.current = isOpen
    if (!hasClosed || !wasClosedByPerson.current) return
    wasClosedByPerson.current = false
    const element = opener.current
    opener.current = null
    const canTakeFocus = element instanceof HTMLElement && element !== document.body && element.checkVisibility()
    if (canTakeFocus) element.focus()
    else focusComposer.current()
  }, [isOpen])

  return {
    paneApi: useMemo(() => ({ openToolCallId, open }), [openToolCallId, open]),
    closePane: useCallback(() => {
      wasClosedByPerson.current = true
      openSubagentPane.set(sessionId, null)
    }, [sessionId]),
    openSignal,
    claimOpenSignal: useCallback((signal) => {
      if (signal <= claimed.current) return false
      claimed.current = signal
      return true
    }, []),
    registerComposerFocus: useCallback((focus) => void (focusComposer.current = focus), []),
  }
}
