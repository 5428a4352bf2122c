import type { KeyboardEvent, MouseEvent } from 'react'
import { focusTextFieldIn, restoreFocusInPane } from '../stacks/restore-focus.ts'
import { openTabContextMenuFromKeyboard, readCloseKey } from './tab-keys.ts'

const tabSelector = '[role="tab"][data-tab-panel-id]'
/** The attribute with a tab's id on its content, which the layout may draw outside of the tab's group. */
export const contentAttribute = 'data-tab-content'

const idOf = (tab: HTMLElement) => tab.dataset.tabPanelId ?? ''
const isSelected = (tab: HTMLElement) => tab.ariaSelected === 'true'

/** How many times a newly shown pane is tried for something to focus. */
const focusAttempts = 20

interface StripKeys {
  mayClose: (id: string) => boolean
  close: (id: string) => void
  /** Whether the focus stays in the strip when the selected tab is closed, or moves into the next tab's content. */
  staysInStrip: boolean
}

/** Handles a key in the capture phase, before the layout does: it would close a tab without asking. */
export function handleStripKey(event: KeyboardEvent<HTMLElement>, keys: StripKeys): void {
  const tab = event.target
  const layout = event.currentTarget
  if (!(tab instanceof HTMLElement) || !tab.matches(tabSelector)) return
  if (openTabContextMenuFromKeyboard(event)) return

  const closeKey = readCloseKey(event)
  if (closeKey) {
    event.preventDefault()
    event.stopPropagation()
    if (closeKey === 'close' && keys.mayClose(idOf(tab))) closeTab(layout, tab, keys)
  } else if ((event.key === 'Enter' || event.key === ' ') && !isSelected(tab)) {
    requestAnimationFrame(() => {
      if (document.activeElement !== tab || !isSelected(tab)) return
      tab.blur()
      focusPaneOf(layout, tab)
    })
  }
}

/** Moves the focus from a clicked tab into its content. On the tab itself, Backspace would close it. */
export function handleStripClick({ target, currentTarget }: MouseEvent<HTMLElement>): void {
  const tab = target instanceof Element ? target.closest<HTMLElement>(tabSelector) : null
  if (tab) focusTextFieldIn(findPaneOf(currentTarget, tab))
}

function closeTab(layout: HTMLElement, tab: HTMLElement, { close, staysInStrip }: StripKeys) {
  const list = tab.closest('[role="tablist"]')
  const tabs = [...(list?.querySelectorAll<HTMLElement>(tabSelector) ?? [])]
  const index = tabs.indexOf(tab)
  const neighbour = tabs[index + 1] ?? tabs[index - 1]
  const leavesStrip = isSelected(tab) && !staysInStrip
  close(idOf(tab))
  requestAnimationFrame(() => {
    if (tab.isConnected) return
    if (!leavesStrip) return neighbour?.isConnected ? neighbour.focus() : undefined
    const next = list?.querySelector<HTMLElement>(`${tabSelector}[aria-selected="true"]`)
    if (next) focusPaneOf(layout, next)
  })
}

const findPaneOf = (layout: HTMLElement, tab: HTMLElement) =>
  layout.querySelector<HTMLElement>(`[${contentAttribute}="${CSS.escape(idOf(tab))}"]`)

function focusPaneOf(layout: HTMLElement, tab: HTMLElement) {
  const pane = findPaneOf(layout, tab)
  if (pane) restoreFocusInPane(pane, null, focusAttempts)
}
