const focusable = [
  'a[href]',
  'button:not(:disabled)',
  'input:not(:disabled, [type=hidden])',
  'select:not(:disabled)',
  'textarea:not(:disabled)',
  'summary',
  'iframe',
  'audio[controls]',
  'video[controls]',
  '[contenteditable]:not([contenteditable=false])',
  '[tabindex]',
]
  .map((selector) => `${selector}:not([tabindex^='-'])`)
  .join()

/** What Tab reaches inside an element, as far as it is drawn. */
export const listFocusable = (container: Element): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(focusable)].filter(
    (element) => element.offsetParent !== null || element.getClientRects().length > 0,
  )

/** Does what Tab would do, or Shift+Tab, for an element that keeps that key for itself. */
export function focusBeside(element: Element, step: 1 | -1): void {
  const around = listFocusable(element.closest('[role="dialog"]') ?? document.body)
  const others = around.filter((other) => !element.contains(other))
  const isAfter = (other: Element) => element.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING
  const onwards = [...others.filter(isAfter), ...others.filter((other) => !isAfter(other))]
  // What is covered or hidden refuses the focus.
  ;(step === 1 ? onwards : onwards.toReversed()).find((other) => {
    other.focus()
    return other === document.activeElement
  })
}

/** Keeps Tab inside a container: handles one press of it. @uncalled */
export function trapTabFocus(container: HTMLElement, event: Pick<KeyboardEvent, 'shiftKey' | 'preventDefault'>): void {
  const elements = listFocusable(container)
  const first = elements[0]
  const last = elements.at(-1)
  if (!first || !last) return

  const { activeElement } = document
  const isOutside = activeElement === container || !container.contains(activeElement)
  const edge = event.shiftKey ? first : last
  if (!isOutside && activeElement !== edge) return
  event.preventDefault()
  const next = event.shiftKey ? last : first
  next.focus()
}

const steps: Readonly<Record<string, { axis: 'x' | 'y'; step: number }>> = {
  ArrowLeft: { axis: 'x', step: -1 },
  ArrowRight: { axis: 'x', step: 1 },
  ArrowUp: { axis: 'y', step: -1 },
  ArrowDown: { axis: 'y', step: 1 },
}

/** Moves the focus between the controls of a row or a list: handles one press of an arrow key along `axis`. */
export function moveFocusByArrow(
  container: HTMLElement,
  event: Pick<KeyboardEvent, 'key' | 'preventDefault' | 'defaultPrevented'>,
  axis: 'x' | 'y',
): void {
  const move = steps[event.key]
  if (event.defaultPrevented || move?.axis !== axis) return
  const elements = listFocusable(container)
  const current = elements.findIndex((element) => element.contains(document.activeElement))
  const next = current < 0 ? elements[0] : elements[current + move.step]
  if (!next) return
  event.preventDefault()
  next.focus()
}
