/*
 * Lets the keyboard move the focus within a strip and ask for a tab's rename or menu. Focusing
 * selects nothing. Keys it has no use for return before `preventDefault`, so they keep their usual
 * effect.
 */
import type { KeyboardEvent } from 'react'
import type { StripOrientation } from './strip-overflow.ts'

const tabSelector = '[role="tab"][data-tab-id]'
const steps: Record<StripOrientation, Record<string, number>> = {
  horizontal: { ArrowLeft: -1, ArrowRight: 1 },
  vertical: { ArrowUp: -1, ArrowDown: 1 },
}

interface StripKeyOptions {
  orientation: StripOrientation
  onRename: (tabId: string) => void
  onOpenMenu: (tabId: string) => void
}

/** For `onKeyDown` of a strip. Keys in a tab's name editor stay the editor's. */
export function handleStripKeyDown(event: KeyboardEvent<HTMLElement>, options: StripKeyOptions): void {
  const { target, key, shiftKey } = event
  if (!(target instanceof HTMLElement) || !target.matches(tabSelector)) return
  // Shift is let through, because Shift+F10 opens the menu.
  if (event.altKey || event.ctrlKey || event.metaKey) return
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>(tabSelector)]
  const step = steps[options.orientation][key]
  // Of three tabs, -1 from index 0 gives -1, which `at` reads as the last; +1 from index 2 gives
  // 0.
  const next = step ? (tabs.indexOf(target) + step) % tabs.length : { Home: 0, End: -1 }[key]

  if (next !== undefined) tabs.at(next)?.focus()
  else if (key === 'F2') options.onRename(target.dataset.tabId!)
  else if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) options.onOpenMenu(target.dataset.tabId!)
  else return
  event.preventDefault()
}
