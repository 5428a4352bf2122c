import { sashSelector, type DockAxis } from './sash-metrics.ts'

/** The events with which the layout ends its own drag. */
const dragEndEvents = ['pointerup', 'pointercancel', 'contextmenu']

/**
 * Reports drags of a sash, and moves by key, which are drags to the layout. At `onEnd` the layout has its new sizes.
 */
export function observeSashDrag(root: HTMLElement, onStart: () => void, onEnd: () => void): () => void {
  let drag: AbortController | undefined
  const end = () => {
    drag?.abort()
    drag = undefined
    onEnd()
  }
  const start = ({ target }: Event) => {
    if (drag || !(target instanceof Element) || !target.closest(sashSelector)) return
    drag = new AbortController()
    for (const type of dragEndEvents) root.ownerDocument.addEventListener(type, end, { signal: drag.signal })
    onStart()
  }
  root.addEventListener('pointerdown', start, true)
  return () => {
    root.removeEventListener('pointerdown', start, true)
    drag?.abort()
  }
}

/** The layout has no call that moves a sash. A drag that is played to it gets all that a real one does. */
export function replaySashDrag(sash: Element, axis: DockAxis, pixels: number): void {
  const { left, top, width, height } = sash.getBoundingClientRect()
  const send = (target: EventTarget, type: string, distance: number) =>
    target.dispatchEvent(
      new PointerEvent(type, {
        clientX: left + width / 2 + (axis === 'width' ? distance : 0),
        clientY: top + height / 2 + (axis === 'height' ? distance : 0),
        pointerType: 'mouse',
        pointerId: 1,
        isPrimary: true,
        button: 0,
        buttons: type === 'pointerup' ? 0 : 1,
        bubbles: true,
        cancelable: true,
        composed: true,
      }),
    )
  send(sash, 'pointerdown', 0)
  send(sash.ownerDocument, 'pointermove', pixels)
  send(sash.ownerDocument, 'pointerup', pixels)
}
