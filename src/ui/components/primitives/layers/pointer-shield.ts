import { useState } from 'react'

/** Spread over a popover's content that wants a shield under it. */
export const pointerShieldMarker = { 'data-pointer-shielded': '' }

const shieldAttribute = 'data-orvane-pointer-shield'
const popperWrapper = '[data-radix-popper-content-wrapper]'

/** Whether a press outside of a layer fell on the shield of one above it: that press was for the upper one alone. */
export const isOnPointerShield = (target: EventTarget | null): boolean =>
  target instanceof Element && target.hasAttribute(shieldAttribute)

/**
 * Lays a transparent element under a popover, over the rest of the page. A press outside closes the popover there, and
 * doesn't also press what lies beneath.
 */
export function createPointerShield(content: HTMLElement): HTMLElement | undefined {
  const wrapper = content.closest<HTMLElement>(popperWrapper)
  const shielded = wrapper ?? content
  const { body } = content.ownerDocument
  if (!content.hasAttribute('data-pointer-shielded') || !shielded.parentNode) return undefined
  if (wrapper && wrapper.parentNode !== body) return undefined

  const shield = content.ownerDocument.createElement('div')
  shield.setAttribute(shieldAttribute, '')
  shield.setAttribute('aria-hidden', 'true')
  Object.assign(shield.style, {
    position: 'fixed',
    inset: '0',
    zIndex: getComputedStyle(content).zIndex,
    pointerEvents: 'auto',
  })
  // A finger that has opened a menu lies on the shield when the browser would open its own.
  shield.addEventListener('contextmenu', (event) => event.preventDefault())
  shield.addEventListener('pointerdown', (event) => swallowClickAfterShieldPress(shield, event))
  // The same z-index and earlier in the document: directly under the popover.
  shielded.before(shield)
  return shield
}

export interface PointerShield {
  /** For the `ref` of the popover's content: the shield comes and goes with it. */
  readonly attach: (content: HTMLElement | null) => void
  /** Whether an event outside of the popover is this shield's, or is none of a shield. */
  accepts(target: EventTarget | null): boolean
}

export function usePointerShield(): PointerShield {
  const [holder] = useState(createHolder)
  return holder
}

function createHolder(): PointerShield {
  let shield: HTMLElement | undefined
  return {
    attach(content) {
      shield?.remove()
      shield = content ? createPointerShield(content) : undefined
    },
    accepts: (target) => target === shield || !isOnPointerShield(target),
  }
}

let cancelPendingGuard: (() => void) | undefined

/**
 * A popover may close, and take its shield along, while the button is still down. The rest of that press would then
 * reach what lies under the pointer.
 */
export function swallowClickAfterShieldPress(shield: HTMLElement, { button }: PointerEvent): void {
  cancelPendingGuard?.()
  if (button !== 0) return

  const document = shield.ownerDocument
  const listeners = new AbortController()
  const { signal } = listeners
  let timer: ReturnType<typeof setTimeout> | undefined

  const end = () => {
    clearTimeout(timer)
    listeners.abort()
    if (cancelPendingGuard === end) cancelPendingGuard = undefined
  }
  const swallow = (event: Event) => {
    if (shield.isConnected) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const capture = { capture: true, signal }
  document.addEventListener('mousedown', swallow, capture)
  document.addEventListener(
    'click',
    (event) => {
      swallow(event)
      end()
    },
    capture,
  )
  // The click comes right after the release, if there is one.
  document.addEventListener('pointerup', () => (timer = setTimeout(end)), capture)
  document.addEventListener('pointercancel', end, capture)
  document.addEventListener('pointerdown', end, capture)
  document.defaultView?.addEventListener('blur', end, { signal })
  cancelPendingGuard = end
}
