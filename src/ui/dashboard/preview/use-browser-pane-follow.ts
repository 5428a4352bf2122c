/*
 * Compares the browser pane with the open flag of the session's browser and moves whichever has to
 * follow. Each change of a watched value runs `follow`, which hands the present state and the one
 * remembered from the run before to `decideBrowserPaneFollow`, then carries out its single
 * decision.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import { browserTabStore, setBrowserPaneOpen } from '#ui/session/browser/tabs.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { PreviewTarget } from '#ui/tasks/panes/preview-panes.ts'
import { decideBrowserPaneFollow, type FollowMemory } from './browser-follow.ts'

interface BrowserPaneFollowOptions {
  enabled: boolean
  itemId: string
  sessionId: string | undefined
  target: PreviewTarget | null
  narrow: boolean
  open: (target: PreviewTarget) => void
  switchTo: (target: PreviewTarget) => void
  close: (options: { restoreFocus: boolean; dismiss: boolean }) => void
}

/**
 * The pane closes here without anybody asking for it, so the focus stays where it is and it
 * doesn't count as dismissed.
 */
const quietly = { restoreFocus: false, dismiss: false }

/** Keeps the pane beside a session in step with the session's browser, which its agent opens as well. */
export function useBrowserPaneFollow(options: BrowserPaneFollowOptions): void {
  const { enabled, itemId, sessionId, target } = options
  const { paneOpen } = usePageValue(browserTabStore)
  const flag = sessionId !== undefined && paneOpen.has(sessionId)
  // This can be another session than `sessionId`, so both go into the decision.
  const shown = target?.kind === 'browser' ? target.sessionId : undefined
  const paneEmpty = target === null
  const memory = useRef<FollowMemory>(undefined)

  const follow = useEffectEvent(() => {
    // Read at the time of the call: a new callback or another width is used by the next run but
    // doesn't start one.
    const { narrow, open, switchTo, close } = options
    if (!enabled || sessionId === undefined) {
      // Without a memory the next session starts afresh and isn't compared with an old one.
      memory.current = undefined
      // A session that is merely missing leaves the pane alone; only switching off closes it.
      if (!enabled && shown !== undefined) close(quietly)
      return
    }
    const now = { itemId, sessionId, flag, shown }
    const decision = decideBrowserPaneFollow({ ...now, prev: memory.current, paneEmpty, narrow })
    // Stored before acting, so that what the action changes shows up as a difference in the next
    // run.
    memory.current = now
    switch (decision.kind) {
      case 'open-pane':
        return open({ kind: 'browser', sessionId })
      case 'follow':
        return switchTo({ kind: 'browser', sessionId: decision.sessionId })
      case 'close-pane':
        return close(quietly)
      case 'set-flag':
        return setBrowserPaneOpen(decision.sessionId, decision.open)
      case 'none':
    }
  })
  useEffect(() => follow(), [enabled, itemId, sessionId, flag, shown, paneEmpty])
}
