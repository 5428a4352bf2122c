import { listFocusable } from '#ui/components/primitives/layers/focusable.ts'

/** Marks what a person wants first in a pane, such as the text that they go on with. */
export const primaryFocusMark = 'data-pane-primary-focus'

const lastAttemptMs = 1500

interface FocusIntoPaneOptions {
  elementId: string
  /** Waits for the pane's primary target, until the last attempt. */
  preferPrimary: boolean
}

/** Moves the focus into a pane once there is something to focus, unless the person has gone elsewhere. Answers what ends the wait. */
export function focusIntoPane({ elementId, preferPrimary }: FocusIntoPaneOptions): () => void {
  const { activeElement: before } = document
  /** Answers whether there is nothing left to wait for. */
  function attempt(isLast: boolean): boolean {
    const { activeElement } = document
    if (activeElement !== before && activeElement !== document.body) return true
    const pane = document.getElementById(elementId)
    if (!pane) return true
    const primary = pane.querySelector<HTMLElement>(`[${primaryFocusMark}]`)
    const target = primary ?? (isLast || !preferPrimary ? listFocusable(pane)[0] : undefined)
    target?.focus()
    return target !== undefined && target === document.activeElement
  }
  const pane = document.getElementById(elementId)
  if (attempt(false) || !pane) return () => {}

  const watch = new MutationObserver(() => attempt(false) && stop())
  const timer = setTimeout(() => {
    attempt(true)
    stop()
  }, lastAttemptMs)
  function stop() {
    watch.disconnect()
    clearTimeout(timer)
  }
  watch.observe(pane, { childList: true, subtree: true })
  return stop
}
