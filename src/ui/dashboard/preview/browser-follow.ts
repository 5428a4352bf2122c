export type BrowserPaneDecision =
  | { kind: 'set-flag'; sessionId: string; open: boolean }
  | { kind: 'follow'; sessionId: string }
  | { kind: 'open-pane' | 'close-pane' | 'none' }

export interface FollowMemory {
  itemId: string
  sessionId: string
  /** The session's browser should be visible. */
  flag: boolean
  /** The session whose browser the pane shows. */
  shown: string | undefined
}

interface BrowserPaneInput extends FollowMemory {
  prev: FollowMemory | undefined
  paneEmpty: boolean
  /** The pane would cover the conversation. */
  narrow: boolean
}

const none = { kind: 'none' } as const

/** What becomes of the pane beside a session when its browser comes or goes, or when the person moves on. */
export function decideBrowserPaneFollow(input: BrowserPaneInput): BrowserPaneDecision {
  const { prev, itemId, sessionId, flag, shown, paneEmpty, narrow } = input
  const isHere = shown === sessionId
  const openIfFree: BrowserPaneDecision = flag && paneEmpty && !narrow ? { kind: 'open-pane' } : none
  if (prev?.itemId !== itemId) return isHere && !flag ? { kind: 'set-flag', sessionId, open: true } : openIfFree
  if (prev.sessionId === sessionId) {
    if (prev.shown === sessionId && !isHere) return { kind: 'set-flag', sessionId, open: false }
    if (!prev.flag && flag && !isHere) return { kind: 'open-pane' }
    return prev.flag && !flag && isHere ? { kind: 'close-pane' } : none
  }
  if (prev.shown === undefined) return openIfFree
  if (narrow) return none
  if (!flag) return { kind: 'close-pane' }
  return isHere ? none : { kind: 'follow', sessionId }
}
