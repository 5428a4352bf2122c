import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import { findAppShell, findMainRegion, focusRegion, tryFocus } from './shell-focus.ts'

export interface ShellFocusReturn {
  /** Call it with the element that opens the layer. */
  remember(opener?: HTMLElement | null): void
  /** @uncalled */
  forgetOpener(): void
  /**
   * Call it as the layer closes, with its container: the focus is given back if it is in there, or nowhere. Without a
   * container it is given back if it is nowhere and `bodyCounts`.
   */
  owe(container: HTMLElement | null, bodyCounts?: boolean): void
}

/** Gives the focus back to where a layer was opened from, or near it, once the layer has closed. */
export function useFocusReturn(active: boolean): ShellFocusReturn {
  const opener = useRef<HTMLElement | null>(null)
  const main = useRef<HTMLElement | null>(null)
  const isOwed = useRef(false)
  const [, scheduleCheck] = useState(0)

  useLayoutEffect(() => {
    if (!active || !isOwed.current) return
    isOwed.current = false
    const region = main.current?.isConnected ? main.current : findAppShell()
    if (!isFree(main.current)) return
    const layer = findTopLayer()
    if (layer) return void tryFocus(layer)
    if (!tryFocus(opener.current)) focusRegion(region)
  })

  return useMemo(
    () => ({
      remember(element) {
        if (!element) return
        opener.current = element
        main.current = findMainRegion(element)
      },
      forgetOpener() {
        opener.current = null
      },
      owe(container, bodyCounts = false) {
        const isNowhere = document.activeElement === document.body
        isOwed.current = container ? isNowhere || container.contains(document.activeElement) : bodyCounts && isNowhere
        if (isOwed.current) scheduleCheck((count) => count + 1)
      },
    }),
    [],
  )
}

/** Whether nobody has taken the focus to a place of their own. */
function isFree(main: HTMLElement | null): boolean {
  const { activeElement, body } = document
  return !activeElement || activeElement === body || activeElement === main || activeElement === findAppShell()
}

/** Layers that open later stand later in the document. */
function findTopLayer(): HTMLElement | undefined {
  const layers = document.querySelectorAll<HTMLElement>(
    ['dialog', 'alertdialog', 'menu'].map((role) => `[role="${role}"][data-state="open"]`).join(),
  )
  const top = [...layers].at(-1)
  const listBox = top?.dataset.slot === 'switcher-layer' ? top.querySelector<HTMLElement>('[role="listbox"]') : null
  return listBox ?? top
}
