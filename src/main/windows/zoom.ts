import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'

/** The browser's own steps, so that its wheel and our keys lead to the same sizes. */
const zoomSteps = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3]

const normalise = (factor: number) =>
  Number.isFinite(factor)
    ? zoomSteps.reduce((best, step) => (Math.abs(step - factor) < Math.abs(best - factor) ? step : best))
    : 1

/** One zoom for all windows. */
export interface ZoomController {
  get(): number
  webPreferences(): { zoomMode: 'isolated'; zoomFactor: number }
  /** Takes the stored factor, at the start. */
  seed(factor: number): void
  set(factor: number): void
  stepIn(): void
  stepOut(): void
  reset(): void
  /** @uncalled */
  isReasserting(): boolean
  apply(window: ShellWindow): void
  applyAll(): void
  /** Makes the page lay itself out anew, though its factor seems right. */
  forceReapply(window: ShellWindow): void
  /** @uncalled */
  forceReapplyAll(): void
  attachWindow(window: ShellWindow, options: { reapplyOnResize: boolean }): void
  scheduleResizeReapply(window: ShellWindow): void
}

export interface ZoomOptions {
  windows: () => readonly ShellWindow[]
  persist: (factor: number) => void
  /** Whether a window has no bar that would have to know the factor. */
  isChromeless: (window: ShellWindow) => boolean
  onApplied: (window: ShellWindow, factor: number) => void
}

/** The window manager draws the title bar, so a window has no chrome of ours that would have to follow the zoom. */
export function zoomController({ windows, persist, isChromeless, onApplied }: ZoomOptions): ZoomController {
  const resized = new Set<ShellWindow>()
  let shared = 1
  let isReasserting = false

  const announce = (window: ShellWindow) => {
    window.page.send(windowEvents.zoom, shared)
    onApplied(window, shared)
  }

  const zoom: ZoomController = {
    get: () => shared,
    webPreferences: () => ({ zoomMode: 'isolated', zoomFactor: shared }),
    seed: (factor) => void (shared = normalise(factor)),
    set(factor) {
      shared = normalise(factor)
      persist(shared)
      zoom.applyAll()
    },
    stepIn: () => zoom.set(zoomSteps.find((step) => step > shared) ?? shared),
    stepOut: () => zoom.set(zoomSteps.findLast((step) => step < shared) ?? shared),
    reset: () => zoom.set(1),
    isReasserting: () => isReasserting,
    apply(window) {
      if (window.destroyed) return
      window.page.zoom = shared
      if (!isChromeless(window)) announce(window)
    },
    applyAll: () => windows().forEach((window) => zoom.apply(window)),
    forceReapply(window) {
      if (window.destroyed || isChromeless(window)) return
      isReasserting = true
      try {
        window.page.zoom = shared + 0.001
        window.page.zoom = shared
      } finally {
        isReasserting = false
      }
      announce(window)
    },
    forceReapplyAll: () => windows().forEach((window) => zoom.forceReapply(window)),
    attachWindow(window, { reapplyOnResize }) {
      window.page.on('zoomChanged', (factor) => {
        if (isReasserting) return
        if (normalise(factor) !== shared) zoom.set(factor)
        // Between two steps, or beyond the last one.
        else if (factor !== shared) window.page.zoom = shared
      })
      if (reapplyOnResize) window.on('resize', () => zoom.scheduleResizeReapply(window))
    },
    scheduleResizeReapply(window) {
      if (resized.has(window)) return
      resized.add(window)
      setImmediate(() => {
        resized.delete(window)
        zoom.forceReapply(window)
      })
    },
  }
  return zoom
}
