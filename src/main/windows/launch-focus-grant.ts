import type { ShellWindow } from '#platform/window.ts'

type Show = (reason: string) => void

/**
 * When several windows come back at once, one of them gets the keyboard. Windows can also be held back until what they
 * are for is there.
 */
export interface LaunchFocusGrant {
  claim(window: { restored: boolean; isMainWindow: boolean; takeLaunchFocus: boolean }): {
    takeFocus: boolean
    foreground: boolean
  }
  resetGrant(): void
  /** Answers what shows the window once, and not while it is held. */
  showOnce(window: ShellWindow, holdShow: boolean, show: Show): Show
  forget(window: ShellWindow): void
  reveal(window: ShellWindow, reason?: string): void
  /** Answers whether another window may take the place of this one without a loss to the person. @uncalled */
  retireForReplacement(window: ShellWindow): boolean
}

export function launchFocusGrant(): LaunchFocusGrant {
  const held = new Map<ShellWindow, Show>()
  let isFree = true

  return {
    claim({ restored, isMainWindow, takeLaunchFocus }) {
      const isCandidate = isMainWindow || takeLaunchFocus
      const takeFocus = !restored || (isCandidate && isFree)
      if (takeFocus) isFree = false
      return { takeFocus, foreground: takeFocus && isCandidate }
    },
    resetGrant: () => void (isFree = true),
    showOnce(window, holdShow, show) {
      let isShown = false
      const showNow: Show = (reason) => {
        if (isShown || held.has(window) || window.destroyed) return
        isShown = true
        show(reason)
      }
      if (holdShow) held.set(window, showNow)
      return showNow
    },
    forget: (window) => void held.delete(window),
    reveal(window, reason = 'reveal') {
      const show = held.get(window)
      held.delete(window)
      show?.(reason)
    },
    retireForReplacement(window) {
      if (held.delete(window)) return true
      if (window.destroyed || !window.focused) return false
      isFree = true
      return true
    },
  }
}
