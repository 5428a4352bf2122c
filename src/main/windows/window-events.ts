/*
 * Forwards a window's swipes, focus and size states to its page as messages. The states are sent
 * again after each load, because a new document has missed the earlier events.
 */
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'

/**
 * A direction without an entry here sends nothing.
 */
const swipes: Record<string, 'back' | 'forward'> = { left: 'back', right: 'forward' }

/** Tells a page what happens to its window. */
export function attachWindowEvents(window: ShellWindow, { onFocus }: { onFocus: () => void }): void {
  const send = (channel: string, ...args: unknown[]) => {
    // Events can still arrive once the window is destroyed, when its page must not be used.
    if (!window.destroyed) window.page.send(channel, ...args)
  }
  window.on('swipe', (direction) => swipes[direction] && send(windowEvents.swipe, swipes[direction]))
  window.on('focus', () => {
    send(windowEvents.focused)
    onFocus()
  })
  window.on('enterFull', () => send(windowEvents.fullScreen, true))
  // The window may return to a maximized state, so that is reported afresh.
  window.on('leaveFull', () => {
    send(windowEvents.fullScreen, false)
    send(windowEvents.maximized, window.maximized)
  })
  window.on('maximize', () => send(windowEvents.maximized, true))
  window.on('unmaximize', () => send(windowEvents.maximized, false))
  // A new document takes its window for an ordinary one.
  window.page.on('loaded', () => {
    if (window.fullScreen) send(windowEvents.fullScreen, true)
    if (window.maximized) send(windowEvents.maximized, true)
  })
}
