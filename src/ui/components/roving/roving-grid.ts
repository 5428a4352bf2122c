/*
 * Gives the items of one container a single tab stop per zone, and carries the focus from stop to
 * stop when Tab is pressed. `sync` is the centre: it reads the items from the document, restores a
 * lost focus, rebuilds `model` and writes the `tabindex` values. Focus events, mutations and the
 * group lead to it, while the key handlers work from the model it leaves. During a press of Tab,
 * `transient` narrows the stops to one or none until a timer clears it.
 */
import type { KeyboardEvent as ReactKeyboardEvent } from 'react'
import { isFocusLost } from '../primitives/layers/focused-element.ts'
import type { RovingGroup } from './roving-group.ts'
import {
  collectRovingItems,
  findRestoreTarget,
  positionOf,
  type RovingItem,
  type RovingPosition,
} from './roving-items.ts'
import { handleRovingKey, type RovingKeyOptions } from './roving-keys.ts'

interface GridModel {
  items: readonly RovingItem[]
  /** One for each zone that has items, in the order of the zones. */
  stops: readonly RovingItem[]
  holds: boolean
  /** Where Tab comes in, and where Shift+Tab does. */
  forwardZone: string | undefined
  backwardZone: string | undefined
}

/** Lasts for one press of Tab: the browser's own move then finds this stop alone, or none. */
type Transient = { kind: 'entering'; zone: string } | { kind: 'leaving'; keep: Element | null }

export interface RovingGrid {
  /**
   * The options come with each press, so changed callbacks need no new attachment, which would
   * forget the focus.
   */
  onKeyDown(event: ReactKeyboardEvent, options: RovingKeyOptions): void
  dispose(): void
}

const isTabPress = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent | ReactKeyboardEvent) =>
  key === 'Tab' && !ctrlKey && !metaKey && !altKey

export function attachRovingGrid(container: HTMLElement, zones: readonly string[], group?: RovingGroup): RovingGrid {
  const handle = { root: container, sync }
  // An element that has left the grid matches no item, so its zone falls back to the default or
  // the first item.
  const lastInZone = new Map<string, Element>()
  const changes = new MutationObserver(sync)
  let model: GridModel | undefined
  let transient: Transient | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let last: { element: Element; position: RovingPosition } | undefined
  let hasFocus = false

  function sync() {
    const items = collectRovingItems(container, zones)
    if (items.length === 0) {
      // `last` and `hasFocus` are kept, so the focus can still be restored when items come back.
      model = undefined
      return
    }
    const gone = items.some(({ element }) => element === last?.element) ? undefined : last
    // The browser takes the focus from a button that became disabled only with its next frame.
    if (gone && hasFocus && (isFocusLost() || document.activeElement === gone.element)) {
      // Focusing runs `onFocusIn` at once, and through it a nested `sync`. The stops are worked
      // out after this line so that they include the item just focused.
      items[findRestoreTarget(items, gone.position)]?.element.focus({ preventScroll: true })
    }
    const stops = zones.flatMap((zone) => {
      const inZone = items.filter((item) => item.zone === zone)
      const remembered = inZone.find(({ element }) => element === lastInZone.get(zone))
      return remembered ?? inZone.find(({ isDefault }) => isDefault) ?? inZone[0] ?? []
    })
    const holds = group?.holds(handle) ?? true
    model = { items, stops, holds, forwardZone: stops[0]?.zone, backwardZone: stops.at(-1)?.zone }
    const tabbable = listTabbable(model, transient)
    for (const item of items) {
      const tabIndex = tabbable.includes(item) ? '0' : '-1'
      if (item.element.getAttribute('tabindex') !== tabIndex) item.element.setAttribute('tabindex', tabIndex)
    }
    // Drops the records of the writes above; otherwise the observer, which watches `tabindex`,
    // would answer them with another sync.
    changes.takeRecords()
  }

  function prepareTab(next: Transient) {
    transient = next
    sync()
    clearTimeout(timer)
    // The timeout runs after the browser has made its own move for this press. A quick second
    // press replaces the timer, so the first can't end the second's state early.
    timer = setTimeout(() => {
      transient = undefined
      sync()
    })
  }

  function prepareEntry(zone: string | undefined) {
    if (zone !== undefined) prepareTab({ kind: 'entering', zone })
  }

  function onTabInside(event: ReactKeyboardEvent) {
    sync()
    if (!model?.holds) return
    const { items, stops, forwardZone } = model
    const item = items.find(({ element }) => element === event.target)
    // The target is no item, for instance the container itself: Tab goes into the first zone, and
    // Shift+Tab leaves with no stop in the way.
    if (!item) return event.shiftKey ? prepareTab({ kind: 'leaving', keep: null }) : prepareEntry(forwardZone)
    // With the stops `main` and `actions`, Tab in `main` gives index 1. Shift+Tab there gives -1,
    // which finds nothing, so the focus leaves the grid.
    const next = stops[stops.findIndex(({ zone }) => zone === item.zone) + (event.shiftKey ? -1 : 1)]
    // The current item alone stays tabbable, so the browser's move from it meets no other item of
    // this grid.
    if (!next) return prepareTab({ kind: 'leaving', keep: item.element })
    event.preventDefault()
    next.element.focus()
  }

  function onKeyAnywhere(event: KeyboardEvent) {
    // Presses inside the container come through `onKeyDown` instead. This one listens in the
    // capture phase, so the stops are narrowed before the browser looks for the next one,
    // whichever zone comes first in the document.
    if (!model?.holds || !isTabPress(event) || event.composedPath().includes(container)) return
    prepareEntry(event.shiftKey ? model.backwardZone : model.forwardZone)
  }

  function onFocusIn({ target }: FocusEvent) {
    hasFocus = true
    const items = collectRovingItems(container, zones)
    const item = items.find(({ element }) => element === target)
    // When the focus is on something other than an item, `last` becomes undefined and a later
    // redraw restores nothing.
    last = item && { element: item.element, position: positionOf(items, item) }
    if (item) lastInZone.set(item.zone, item.element)
    if (group) group.claim(handle)
    else sync()
  }

  function onFocusOut({ target }: FocusEvent) {
    // An item that is being removed loses the focus too, and is gone a moment later.
    queueMicrotask(() => {
      // An element that is still connected and enabled lost the focus because it moved elsewhere.
      // A removed or disabled one leaves `hasFocus` set, which lets `sync` find a replacement.
      const isStillThere = target instanceof Element && target.isConnected && !target.matches(':disabled')
      if (isStillThere && !container.contains(document.activeElement)) hasFocus = false
    })
  }

  const listeners = new AbortController()
  const { signal } = listeners
  container.addEventListener('focusin', onFocusIn, { signal })
  container.addEventListener('focusout', onFocusOut, { signal })
  document.addEventListener('keydown', onKeyAnywhere, { capture: true, signal })
  // `tabindex` is watched too, so a value written from outside is put right again.
  const attributeFilter = ['tabindex', 'disabled', 'hidden', 'inert']
  attributeFilter.push(...['item', 'key', 'zone', 'default'].map((name) => `data-roving-${name}`))
  changes.observe(container, { childList: true, subtree: true, attributeFilter })
  const unregister = group?.register(handle)
  // With a group, registering queues the first sync; alone, the grid has to start it here.
  if (!group) sync()

  return {
    onKeyDown(event, options) {
      // Keys of a menu that an item opened come by here too, though the menu lies elsewhere in the document.
      if (event.defaultPrevented || !(event.target instanceof Element) || !container.contains(event.target)) return
      if (isTabPress(event)) onTabInside(event)
      else handleRovingKey(event, container, model?.items ?? [], options)
    },
    dispose() {
      listeners.abort()
      changes.disconnect()
      clearTimeout(timer)
      unregister?.()
    },
  }
}

function listTabbable({ items, stops, holds }: GridModel, transient: Transient | undefined): readonly RovingItem[] {
  if (!holds) return []
  if (transient?.kind === 'leaving') return items.filter(({ element }) => element === transient.keep)
  return transient ? stops.filter(({ zone }) => zone === transient.zone) : stops
}
