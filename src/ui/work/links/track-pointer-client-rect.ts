/**
 * Makes an element report the line under the pointer as its bounding box, until the answered function is called. A link
 * that wraps has one box for each line; a tooltip at the box around all of them would stand beside the text.
 */
export function trackPointerClientRect(element: HTMLElement): () => void {
  let line = 0
  const follow = ({ clientX, clientY }: PointerEvent) => {
    const under = [...element.getClientRects()].findIndex(
      ({ left, right, top, bottom }) => clientX >= left && clientX <= right && clientY >= top && clientY <= bottom,
    )
    if (under >= 0) line = under
  }
  element.addEventListener('pointermove', follow)
  element.getBoundingClientRect = () => {
    const lines = element.getClientRects()
    return lines.length > 1
      ? lines[Math.min(line, lines.length - 1)]!
      : Element.prototype.getBoundingClientRect.call(element)
  }
  return () => {
    element.removeEventListener('pointermove', follow)
    // Without the element's own method, the prototype's is called again.
    Reflect.deleteProperty(element, 'getBoundingClientRect')
  }
}
