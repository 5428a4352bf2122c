import { useLayoutEffect } from 'react'

/** Lays the element over its anchor; both stand in the same positioned box. */
function place(element: HTMLElement, anchor: HTMLElement, centred: boolean): void {
  const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = anchor
  const shift = centred ? [offsetWidth - element.offsetWidth, offsetHeight - element.offsetHeight] : [0, 0]
  element.style.left = `${offsetLeft + shift[0]! / 2}px`
  element.style.top = `${offsetTop + shift[1]! / 2}px`
}

/** Motion goes on where an earlier view of the same launch has left it. */
function joinAnimations(element: HTMLElement): void {
  for (const animation of element.getAnimations({ subtree: true })) animation.startTime = 0
}

/** Keeps a decoration where its anchor is, whatever changes size. */
export function useAnchoredPlacement(
  element: HTMLElement | null,
  anchor: HTMLElement | null,
  { centred = false }: { centred?: boolean } = {},
): void {
  useLayoutEffect(() => {
    if (!element || !anchor) return
    const update = () => place(element, anchor, centred)
    const join = () => joinAnimations(element)
    update()
    join()
    const sizes = new ResizeObserver(update)
    // The box around both may leave the anchor its size, and move it.
    for (const each of [element, anchor, anchor.offsetParent]) if (each) sizes.observe(each)
    element.addEventListener('animationstart', join)
    window.addEventListener('resize', update)
    return () => {
      sizes.disconnect()
      element.removeEventListener('animationstart', join)
      window.removeEventListener('resize', update)
    }
  }, [element, anchor, centred])
}
