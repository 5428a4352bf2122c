import { useState } from 'react'

/** For every open layer the elements to give the focus back to, the best one first. */
const originsOfLayers = new WeakMap<Element, readonly HTMLElement[]>()
/**
 * Where the focus goes back to after a dialog that a menu has opened: the menu has closed, and the dialog's code may
 * still be loading.
 */
let handedOn: readonly HTMLElement[] = []

/**
 * The focused element, then the row that hides it as soon as the focus is elsewhere, then those that the layer around it
 * came from: a dialog that a menu item opened outlives the item, and goes back to the button of the menu.
 */
function listFocusOrigins(): readonly HTMLElement[] {
  const { activeElement, body } = document
  if (!(activeElement instanceof HTMLElement) || activeElement === body) return handedOn
  const row = activeElement.closest<HTMLElement>('[data-action-row]')
  const own = row ? [activeElement, row] : [activeElement]
  for (let element: Element | null = activeElement; element; element = element.parentElement) {
    const origins = originsOfLayers.get(element)
    if (origins) return [...own, ...origins]
  }
  return own
}

export interface FocusReturn {
  /** For the `ref` of the layer's content. */
  readonly attach: (content: HTMLElement | null) => void
  /** Stands inside the content: it sees where the focus is before anything in there takes it. */
  readonly memory: React.ReactNode
  /**
   * For `onCloseAutoFocus`. Gives the focus back, unless somebody has it: who pressed another field, or opened a
   * dialog from a menu, keeps it there.
   */
  readonly restore: (event: Event) => void
  /** In place of `restore`, where another layer is about to open. That one gives the focus back. */
  readonly handOn: () => void
}

export function useFocusReturn(): FocusReturn {
  const [focusReturn] = useState(createFocusReturn)
  return focusReturn
}

function createFocusReturn(): FocusReturn {
  let origins: readonly HTMLElement[] = []
  const remember = () => {
    origins = listFocusOrigins()
  }
  return {
    attach(content) {
      if (content) originsOfLayers.set(content, origins)
    },
    memory: <FocusMemory remember={remember} />,
    restore(event) {
      // Without an origin the toolkit's own rule holds: browsers that don't focus a pressed button get there with it.
      if (event.defaultPrevented || origins.length === 0) return
      event.preventDefault()
      if (hasFocus()) return
      for (const element of origins) {
        element.focus({ preventScroll: true })
        if (document.activeElement === element) return
      }
    },
    handOn() {
      if (hasFocus()) return
      handedOn = origins
      document.addEventListener('focusin', () => (handedOn = []), { once: true, capture: true })
    },
  }
}

const hasFocus = () => document.activeElement !== null && document.activeElement !== document.body

function FocusMemory({ remember }: { remember: () => void }) {
  // While it is first drawn, not in an effect: a field with `autoFocus` would have the focus by then.
  useState(remember)
  return null
}
