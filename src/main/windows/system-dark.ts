/*
 * Answers whether the desktop is dark and passes changes on to pages and listeners. Outside Linux
 * it asks the theme each time and the other methods do nothing. On Linux a remembered value that
 * differs from the theme's stands in as `override` until the theme agrees or the timer runs out;
 * both paths end in `recompute`.
 */
import { systemDarkArgument, windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import { Events } from '#platform/events.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'

/** Whether the desktop is dark. Linux desktops tell late, so there the last run's value holds for a moment. */
export interface SystemDarkTracker {
  isDark: () => boolean
  windowArguments(): string[]
  attach(window: ShellWindow): void
  subscribe: (listener: (isDark: boolean) => void) => () => void
}

export interface SystemDarkOptions {
  theme: Shell['theme']
  windows: () => readonly ShellWindow[]
  remembered: { read(): boolean | undefined; write(isDark: boolean): void }
  setTimer: (run: () => void, delayMs: number) => void
  platform: NodeJS.Platform
}

const overrideMs = 3_000

export function systemDarkTracker(options: SystemDarkOptions): SystemDarkTracker {
  const { theme, windows, remembered, setTimer, platform } = options
  if (platform !== 'linux') {
    return { isDark: () => theme.dark(), windowArguments: () => [], attach() {}, subscribe: () => () => {} }
  }

  const events = new Events<{ changed: [isDark: boolean] }>()
  // The value each window was last told. Weak keys let closed windows be collected.
  const sent = new WeakMap<ShellWindow, boolean>()
  let written = remembered.read()
  // With true remembered and a theme that says false, `isDark` answers true for up to 3000 ms.
  // With nothing remembered there is no override.
  let override = written === theme.dark() ? undefined : written
  const isDark = () => override ?? theme.dark()
  let notified = isDark()

  const send = (window: ShellWindow) => {
    sent.set(window, isDark())
    if (!window.destroyed) window.page.send(windowEvents.systemDark, isDark())
  }
  const recompute = () => {
    const dark = isDark()
    if (dark !== notified) events.emit('changed', (notified = dark))
    if (dark !== written) remembered.write((written = dark))
    for (const window of windows()) if (sent.get(window) !== dark) send(window)
  }

  theme.onUpdated(() => {
    // Once the theme agrees, the override has to go, or it would mask a change back until the
    // timer fires.
    if (theme.dark() === override) override = undefined
    recompute()
  })
  if (override !== undefined) {
    setTimer(() => {
      override = undefined
      recompute()
    }, overrideMs)
  }

  return {
    isDark,
    windowArguments: () => [`${systemDarkArgument}${Number(isDark())}`],
    attach(window) {
      // Counts the window as told, so `recompute` passes it over until the value changes. Each
      // load sends regardless, since a new document has not received earlier messages.
      sent.set(window, isDark())
      window.page.on('loaded', () => send(window))
    },
    subscribe: (listener) => events.on('changed', listener),
  }
}
