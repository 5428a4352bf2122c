import { useEffect, useRef, type RefObject } from 'react'
import { usePendingPaneRequest } from '#ui/foundation/routes/pane-requests.ts'
import { revealInTranscript } from '../find/reveal.ts'
import { requestAttribute } from '../requests/request-attribute.ts'
import { useScrollControls } from '../rows/scroll-controls.ts'
import type { TranscriptRows } from '../rows/transcript-rows.ts'

interface WaitingRequestOptions {
  root: RefObject<HTMLElement | null>
  rows: TranscriptRows
  /** Returns to the newest part of the conversation, which holds waiting requests; null while that is shown. */
  leaveHistory: (() => void) | null
}

/** Scrolls to a question or permission request to which the person was led, for example by a notification. */
export function useWaitingRequest(sessionId: string, { root, rows, leaveHistory }: WaitingRequestOptions): void {
  const controls = useScrollControls()
  const latestRows = useRef(rows)
  const stop = useRef(() => {})
  /**
   * The request for which older history was left. It is left only once for each, because an answered request never
   * appears.
   */
  const leftFor = useRef<string>(undefined)
  useEffect(() => {
    latestRows.current = rows
  })
  useEffect(() => () => stop.current(), [])

  usePendingPaneRequest<'request'>(`request:${sessionId}`, [rows], ({ requestId }) => {
    if (findRowOfRequest(rows, requestId) === -1) {
      if (leaveHistory && leftFor.current !== requestId) {
        leftFor.current = requestId
        leaveHistory()
      }
      return false
    }
    stop.current()
    stop.current = revealInTranscript(controls, {
      readIndex: () => findRowOfRequest(latestRows.current, requestId),
      find() {
        const card = root.current?.querySelector(`[${requestAttribute}="${CSS.escape(requestId)}"]`)
        if (!card) return null
        const place = document.createRange()
        place.selectNodeContents(card)
        return place
      },
    })
    return true
  })
}

/** The index of the row that shows a waiting request, or -1. */
export function findRowOfRequest({ entries, permissions }: TranscriptRows, requestId: string): number {
  const asks = (request: { requestId: string; resolved: boolean }) =>
    request.requestId === requestId && !request.resolved
  const { pendingByToolCallId, subagentPermissionsByParent } = permissions
  const holdsRequest = (toolCallId: string) => {
    const own = pendingByToolCallId.get(toolCallId)
    return (own && asks(own)) || subagentPermissionsByParent.get(toolCallId)?.some(asks) === true
  }
  return entries.findIndex((entry) => {
    switch (entry.type) {
      case 'permission_request':
      case 'elicitation_request':
        return asks(entry)
      case 'tool_call':
        return holdsRequest(entry.toolCallId)
      case 'tool_cluster':
        return entry.calls.some(({ toolCallId }) => holdsRequest(toolCallId))
      default:
        return false
    }
  })
}
