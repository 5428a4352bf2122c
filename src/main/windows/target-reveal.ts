import type { ShownTarget } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { WindowPicker } from './window-picker.ts'

/** A session or a task to be shown. */
export type RevealTarget = ShownTarget

/** What a page says that it shows. */
export type ShownInfo = Pick<RevealTarget, 'sessionId' | 'taskId'>

export interface TargetRevealOptions {
  /** What each window shows, by its id. */
  shown: Map<number, ShownInfo>
  isLoading: (window: ShellWindow) => boolean
  send: (window: ShellWindow, target: RevealTarget) => void
  now: () => number
  /** How long a target waits for its page; later, the person is busy with something else. */
  holdMs: number
  /** The machine that the window's page belongs to. */
  sourceOf: (window: ShellWindow) => string | undefined
  canShow: (window: ShellWindow) => boolean
  windowPicker: WindowPicker
  showsTask: (window: ShellWindow, taskId: string) => boolean
  bringToFront: (window: ShellWindow) => void
}

/** Shows a session or a task in the window that suits it best, also when that window's page is still loading. */
export interface TargetReveal {
  pick(target: RevealTarget, source: string): ShellWindow | undefined
  show(window: ShellWindow, target: RevealTarget): void
  reveal(target: RevealTarget, source: string): ShellWindow | undefined
  reportShown(window: ShellWindow, info: ShownInfo): void
  /** The new document has to say anew what it shows. */
  documentReplaced(window: ShellWindow): void
  loadSettled(window: ShellWindow): void
  forget(windowId: number): void
}

export function targetReveal(options: TargetRevealOptions): TargetReveal {
  const { shown, isLoading, send, now, holdMs, sourceOf, canShow, windowPicker: picker, showsTask } = options
  const held = new Map<number, { target: RevealTarget; until: number }>()

  const isReady = (window: ShellWindow) => shown.has(window.id) && !isLoading(window)
  const deliverHeld = (window: ShellWindow) => {
    const waiting = held.get(window.id)
    if (!waiting || !isReady(window)) return
    held.delete(window.id)
    if (now() <= waiting.until && !window.destroyed) send(window, waiting.target)
  }

  const reveal: TargetReveal = {
    pick({ sessionId, taskId }, source) {
      const isEligible = (window: ShellWindow) =>
        !window.destroyed &&
        sourceOf(window) === source &&
        canShow(window) &&
        (shown.has(window.id) || isLoading(window))
      const pickWhere = (fits: (window: ShellWindow) => boolean) =>
        picker.mostRecentWhere((window) => isEligible(window) && fits(window))
      return (
        (sessionId !== undefined && pickWhere((window) => shown.get(window.id)?.sessionId === sessionId)) ||
        (taskId !== undefined && pickWhere((window) => showsTask(window, taskId))) ||
        pickWhere(() => true)
      )
    },
    show(window, target) {
      options.bringToFront(window)
      if (isReady(window)) {
        held.delete(window.id)
        send(window, target)
      } else held.set(window.id, { target, until: now() + holdMs })
    },
    reveal(target, source) {
      const window = reveal.pick(target, source)
      if (window) reveal.show(window, target)
      return window
    },
    reportShown(window, info) {
      shown.set(window.id, info)
      deliverHeld(window)
    },
    documentReplaced: (window) => void shown.delete(window.id),
    loadSettled: deliverHeld,
    forget(windowId) {
      shown.delete(windowId)
      held.delete(windowId)
    },
  }
  return reveal
}
